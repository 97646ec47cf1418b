// Reads the expressions and the records of a document's value, by the table of tags.
#pragma once

#include "spec/document/holes.h"
#include "spec/document/kind.h"
#include "spec/language/node.h"

namespace torvex {

class Reader {
public:
    // A check passes the holes, to find out what their places demand. Otherwise every value has to be there.
    explicit Reader(Holes* holes = nullptr) : holes_(holes) {}

    // In any spelling: !ema {period: 10}, close, 70, monthly.
    Result<NodePtr> expression(const Json& value) const;

    // One that gives a type, as far as that can be told before it is built.
    Result<NodePtr> expression(const Json& value, PayloadType required) const;

    // The fields of a record. Its expressions give what their places demand.
    Result<RecordPtr> record(const RecordRow& row, const Json& value) const;

    // A whole strategy, as documents of its kind write it.
    Result<RecordPtr> strategy(const Json& value, DocumentKind kind) const;

    // What is written like an expression, and is none: a rule of selection, a universe, a policy.
    Result<NodePtr> rule(const Json& value, Kind kind) const;

    // What a field holds, which may be left out.
    Result<FieldValue> value(const WrittenField& field, const Json& written) const;

    // A constant: a number, a text, a boolean or a list of numbers.
    Result<Json> literal(const Json& written) const;

    // The series that a document trades, in its full form.
    Result<Json> root(const Json& value) const;

private:
    Result<NodePtr> in_any_spelling(const Json& value) const;
    Result<NodePtr> tagged(std::string_view name, const Json& body) const;
    Result<NodePtr> wrapper(const Tag& tag, const Json& body) const;
    Result<NodePtr> with_body(const Tag& tag, const Json& body) const;
    Result<RecordPtr> record(const RecordRow& row, const Json& value, std::string_view expected) const;
    Result<RecordPtr> listed(const RecordRow& row, const Json::List& items) const;
    template <class Part>
    Result<std::shared_ptr<const Part>> with_fields(const auto& row, std::span<const WrittenField> fields,
                                                    const Json& body, std::string_view expected) const;
    std::string variant(std::string_view choice, std::string_view name) const;
    Result<FieldValue> present(const WrittenField& field, const Json& written) const;
    std::optional<HoleMark> open(const Json& value, Demand demand) const;

    Holes* holes_;
};

}  // namespace torvex
