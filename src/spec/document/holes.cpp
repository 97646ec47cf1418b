/*
 * Marks places in a document that have no value yet, and judges what their uses allow. leave_open
 * puts an object with one telling key in such a place and keeps a Finding under its origin and
 * name. The demands gathered there then decide two things: whether enough is known to build, and
 * whether any one value could suit a param everywhere it is used.
 */
#include "spec/document/holes.h"

#include <algorithm>
#include <array>

#include "base/text.h"
#include "spec/document/rewrite.h"

namespace torvex {
namespace {

// The keys of holes, which no author writes.
constexpr std::array<std::string_view, 3> kMarks{"__torvex_param_hole__", "__torvex_undefined_hole__",
                                                 "__torvex_slot_hole__"};

// A string may serve as a symbol or a frequency, but a symbol may not serve as a frequency. No
// declared type fits a list or a table.
bool fits(ParamType declared, Demand demand) {
    switch (declared) {
        case ParamType::boolean:
            return demand == Demand::boolean;
        case ParamType::integer:
        case ParamType::numeric:
            return demand == Demand::number;
        case ParamType::string:
            return demand == Demand::string || demand == Demand::symbol || demand == Demand::frequency;
        case ParamType::symbol:
            return demand == Demand::string || demand == Demand::symbol;
        case ParamType::frequency:
            return demand == Demand::string || demand == Demand::frequency;
    }
    return false;
}

std::optional<std::string> contradiction(const std::string& name, const Holes::Finding& finding) {
    const std::vector<Demand> demanded = finding.demanded();
    if (finding.declared) {
        const auto misfit =
            std::ranges::find_if(demanded, [&](Demand demand) { return !fits(*finding.declared, demand); });
        if (misfit != demanded.end()) {
            return fill("`{}` is declared `{}` but used where a {} is required", name,
                        type_name(*finding.declared), demand_name(*misfit));
        }
    }
    // Uses can clash although each fits the declaration: a string used as a symbol and as a
    // frequency passes above and is caught here.
    if (demanded.size() < 2) return {};
    std::vector<std::string_view> names;
    std::ranges::transform(demanded, std::back_inserter(names), demand_name);
    return fill("`{}` is used as {}", name, joined(names, " and as "));
}

}  // namespace

std::string_view origin_name(Origin origin) { return origin == Origin::param ? "param" : "undefined"; }

std::string_view demand_name(Demand demand) {
    static constexpr std::string_view names[] = {"bool",      "number", "string", "symbol",
                                                 "frequency", "list",   "table",  "expression"};
    return names[static_cast<std::size_t>(demand)];
}

Json hole(Origin origin, std::string_view name) {
    // The place in kMarks is the value of the origin, and hole_in turns it back, so both orders
    // must stay alike.
    return Json::Object{{std::string(kMarks[static_cast<std::size_t>(origin)]), name}};
}

std::optional<HoleMark> hole_in(const Json& value) {
    // A mark beside other members, or with something other than text in it, is ordinary data.
    const auto* tag = sole_member(value);
    if (!tag || !tag->second.text()) return {};
    const auto mark = std::ranges::find(kMarks, tag->first);
    if (mark == kMarks.end()) return {};
    return HoleMark{static_cast<Origin>(mark - kMarks.begin()), *tag->second.text()};
}

bool contains_hole(const Json& value) {
    if (hole_in(value)) return true;
    if (value.list()) return std::ranges::any_of(*value.list(), contains_hole);
    return value.object() && std::ranges::any_of(*value.object(), [](const auto& member) {
               return contains_hole(member.second);
           });
}

std::vector<Demand> Holes::Finding::demanded() const {
    const bool special_text = used.contains(Demand::symbol) || used.contains(Demand::frequency);
    std::vector<Demand> demanded;
    for (const Demand demand : used) {
        // A symbol or a frequency is a string as well, so string and symbol count as symbol alone
        // and do not clash. An expression sets no demand on the type.
        if (demand == Demand::expression || (demand == Demand::string && special_text)) continue;
        demanded.push_back(demand);
    }
    return demanded;
}

Json Holes::leave_open(Origin origin, const std::string& name, std::optional<ParamType> declared) {
    Finding& finding = findings_[{origin, name}];
    // One name shares one finding wherever it stands, and the first declared type is kept.
    if (!finding.declared) finding.declared = declared;
    return hole(origin, name);
}

bool Holes::leave_enough_to_build() const {
    return !has_open_root_ && std::ranges::none_of(findings_, [](const auto& entry) {
        const auto& [hole, finding] = entry;
        // Asks `used` itself, since demanded() leaves expressions out. A param that stands for a
        // plain value, such as a number, does not hinder building; an undefined one does, whatever
        // its use.
        return hole.origin == Origin::undefined || finding.used.contains(Demand::expression) ||
               finding.used.contains(Demand::table);
    });
}

Status Holes::refuse_contradictions() const {
    std::vector<std::string> contradictions;
    for (const auto& [hole, finding] : findings_) {
        if (hole.origin != Origin::param) continue;
        // All of them are gathered before refusing, so that one message names every clash.
        if (auto found = contradiction(hole.name, finding)) contradictions.push_back(std::move(*found));
    }
    if (contradictions.empty()) return {};
    return refuse(
        fill("contradictory placeholder types: {}. No single placeholder value can satisfy the document as "
             "written — correct the declaration, or use a separate placeholder name per position.",
             joined(contradictions, "; ")));
}

}  // namespace torvex
