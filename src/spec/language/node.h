// A part of a document as it was read: an expression, or a record such as a case of `!match`. It never changes,
// and documents, their copies and all threads share it.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "base/json.h"
#include "spec/language/tag.h"

namespace torvex {

using NodePtr = std::shared_ptr<const Node>;

class Node {
public:
    // What a field holds: a number, a text or a literal, an expression, or a list of expressions or records.
    // Absent fields hold null.
    using Value = std::variant<Json, NodePtr, std::vector<NodePtr>>;

    // One value for each field of the tag's form. `is_open` where one of them stands for a placeholder.
    Node(const Tag& tag, std::vector<Value> values, bool is_open = false);

    // Where a placeholder stands for everything behind the tag. Such a node has no values, and is never built.
    static Node without_body(const Tag& tag) { return Node(tag, {}, true); }

    const Tag& tag() const { return tag_; }
    bool is_open() const { return is_open_; }
    const std::vector<Value>& values() const { return values_; }

    // What a field holds, by its name.
    const Json& scalar(std::string_view field) const { return std::get<Json>(value(field)); }
    const NodePtr& part(std::string_view field) const { return std::get<NodePtr>(value(field)); }
    const std::vector<NodePtr>& parts(std::string_view field) const {
        return std::get<std::vector<NodePtr>>(value(field));
    }

    // What the expression gives, where that can be told before it is built.
    std::optional<PayloadType> type() const { return type_; }

private:
    const Value& value(std::string_view field) const;

    const Tag& tag_;
    std::vector<Value> values_;
    bool is_open_;
    std::optional<PayloadType> type_;
};

// --- types --------------------------------------------------------------------------------------------------

// Refuses a node with an expression in a place that does not take what it gives. The parts of the expression
// are not looked at: they were checked when they were read.
Status check_parts(const Node& node);

// Refuses an expression that does not give a type, where that can be told.
Status expect_output(const Node& expression, PayloadType required);

// The places of a tag that take expressions, and the types that each admits: none where it takes any. Empty for
// a name that is no tag of an expression. One "!" before the name does not count.
struct SlotDemand {
    std::string_view slot;
    std::span<const PayloadType> types;
};
std::vector<SlotDemand> slot_demands(std::string_view tag);

}  // namespace torvex
