// A part of a document as it was read: an expression, or a record such as a case of `!match`. It never changes,
// and documents, their copies and all threads share it.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "base/json.h"
#include "spec/language/tag.h"

namespace torvex {

class Node;
class Record;
using NodePtr = std::shared_ptr<const Node>;
using RecordPtr = std::shared_ptr<const Record>;

// What a field holds: a value as it was written, or what was read from it. Absent fields hold null.
using FieldValue = std::variant<Json, NodePtr, std::vector<NodePtr>, RecordPtr, std::vector<RecordPtr>>;

// What an author wrote, field by field.
class Written {
public:
    // One value for each field, or none at all where a placeholder stands for the whole. `is_open` where one
    // stands for some of it.
    Written(std::span<const WrittenField> fields, std::vector<FieldValue> values, bool is_open)
        : fields_(fields), values_(std::move(values)), is_open_(is_open) {}

    std::span<const WrittenField> fields() const { return fields_; }
    const std::vector<FieldValue>& values() const { return values_; }
    bool is_open() const { return is_open_; }

    // Whether there is such a field, and it holds anything.
    bool is_written(std::string_view field) const;

    // What a field holds, by its name. Expressions and records that are absent are null.
    const Json& scalar(std::string_view field) const { return std::get<Json>(value(field)); }
    const NodePtr& node(std::string_view field) const { return pointer<NodePtr>(value(field)); }
    const RecordPtr& record(std::string_view field) const { return pointer<RecordPtr>(value(field)); }
    const std::vector<RecordPtr>& records(std::string_view field) const {
        return pointer<std::vector<RecordPtr>>(value(field));
    }

    template <class Pointer>
    static const Pointer& pointer(const FieldValue& value) {
        static const Pointer absent;
        const Pointer* held = std::get_if<Pointer>(&value);
        return held ? *held : absent;
    }

private:
    const FieldValue& value(std::string_view field) const;

    std::span<const WrittenField> fields_;
    std::vector<FieldValue> values_;
    bool is_open_;
};

class Node : public Written {
public:
    Node(const Tag& tag, std::vector<FieldValue> values, bool is_open = false)
        : Node(tag, tag.form, std::move(values), is_open) {}
    Node(const Tag& tag, const Form& form, std::vector<FieldValue> values, bool is_open = false);

    const Tag& tag() const { return tag_; }
    const Form& form() const { return form_; }  // the one of the tag's that the author chose

    // Adds a text that only equal expressions have.
    void write(std::string& text) const;

    // What the expression gives, where that can be told before it is built.
    std::optional<PayloadType> type() const { return type_; }

private:
    const Tag& tag_;
    const Form& form_;
    std::optional<PayloadType> type_;
};

class Record : public Written {
public:
    Record(const RecordRow& row, std::vector<FieldValue> values, bool is_open = false)
        : Written(row.fields, std::move(values), is_open), row_(row) {}

    const RecordRow& row() const { return row_; }

private:
    const RecordRow& row_;
};

// --- types --------------------------------------------------------------------------------------------------

// Refuses a node with an expression in a place that does not take what it gives. The parts of the expression
// are not looked at: they were checked when they were read.
Status check_parts(const Node& node);

// Refuses an expression that does not give a type, where that can be told.
Status expect_output(const Node& expression, PayloadType required);

// Of an expression that was built, and does not give what it should: adds what its author may have meant.
Refusal noting_unknown_tag(Refusal refusal, const Node& expression);

// The places of a tag that take expressions, and the types that each admits: none where it takes any. Empty for
// a name that is no tag of an expression. One "!" before the name does not count.
struct SlotDemand {
    std::string_view slot;
    std::span<const PayloadType> types;
};
std::vector<SlotDemand> slot_demands(std::string_view tag);

}  // namespace torvex
