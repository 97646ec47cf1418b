// What a check finds out about the placeholders that have no value. Each stands in the document as a hole, and
// every place that reads it demands a kind of value of it.
#pragma once

#include <map>
#include <set>
#include <vector>

#include "spec/document/param_type.h"

namespace torvex {

enum class Origin : std::uint8_t { param, undefined, slot };
enum class Demand : std::uint8_t { boolean, number, string, symbol, frequency, list, table, expression };

std::string_view origin_name(Origin origin);
std::string_view demand_name(Demand demand);

// A hole as it stands in a document's value. An undefined one is named after its place.
Json hole(Origin origin, std::string_view name);

struct HoleMark {
    Origin origin;
    std::string name;
    auto operator<=>(const HoleMark&) const = default;
};
std::optional<HoleMark> hole_in(const Json& value);
bool contains_hole(const Json& value);

class Holes {
public:
    struct Finding {
        std::optional<ParamType> declared;
        std::set<Demand> used;

        // What a value must be: any value can be written as an expression, and symbols and frequencies are
        // texts.
        std::vector<Demand> demanded() const;
    };

    // Gives the hole that stands for an open placeholder. The first type that is declared for a name counts.
    Json leave_open(Origin origin, const std::string& name, std::optional<ParamType> declared = {});
    void demand(const HoleMark& hole, Demand demand) {
        // Nobody who runs the document is asked for what goes into a slot.
        if (hole.origin != Origin::slot) findings_[hole].used.insert(demand);
    }

    // For a series to trade that is not known yet, or not all of it.
    void leave_root_open() { has_open_root_ = true; }

    // By origin, then by name.
    const std::map<HoleMark, Finding>& findings() const { return findings_; }

    // Whether the document says enough to be built with stand-ins for what is open: not where a whole
    // expression is, a series to trade, or something that the author has not decided.
    bool leave_enough_to_build() const;

    // Refuses placeholders that no single value could satisfy.
    Status refuse_contradictions() const;

private:
    std::map<HoleMark, Finding> findings_;
    bool has_open_root_ = false;
};

}  // namespace torvex
