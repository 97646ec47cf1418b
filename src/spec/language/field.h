// The fields that authors write, behind a tag or in a record, and what may stand in each of them.
#pragma once

#include <span>

#include "runtime/any_chain.h"

namespace torvex {

// What a field holds. How each type is read, checked and described is a row in field_types.cpp.
enum class FieldType : std::uint8_t {
    node,        // an expression
    typed_node,  // one that has to give what its slot takes, wherever that can be told before it is built
    node_list,
    record,  // fields of their own: those of a side, for example
    record_list,
    strategy,
    children,  // the strategies of a portfolio: records, one at least
    child_strategy,
    weights,    // of the children: a template
    selection,  // a rule of that kind, which is written like an expression; and so are the next two
    universe,
    policy,
    literal,  // a number, a text, a boolean or a list of numbers
    positive_uint,
    uint,
    number,
    boolean,
    str,
    label,  // a text for people
    symbol,
    frequency,
    number_list,
    symbol_list,
    root,   // the series that a document trades
    other,  // any value, which nothing here looks into
};

// What an expression has to give in a place.
enum class Slot : std::uint8_t {
    none,  // nothing is built there: `source: !portfolio_book` names a book
    real,
    boolean,
    atom,
    candle,
    real_or_str,
    bool_or_real,
    any,  // it is passed on, whatever it is
};

inline constexpr PayloadType kSlotTypes[]{PayloadType::Atom, PayloadType::Candle, PayloadType::Bool,
                                          PayloadType::Real, PayloadType::Str};

// The types that fit: none where any does.
constexpr std::span<const PayloadType> admitted(Slot slot) {
    constexpr std::span types(kSlotTypes);
    switch (slot) {
        case Slot::atom:
            return types.subspan(0, 1);
        case Slot::candle:
            return types.subspan(1, 1);
        case Slot::boolean:
            return types.subspan(2, 1);
        case Slot::bool_or_real:
            return types.subspan(2, 2);
        case Slot::real:
            return types.subspan(3, 1);
        case Slot::real_or_str:
            return types.subspan(3, 2);
        default:
            return {};
    }
}

// What becomes of a field that the author leaves out.
struct Omitted {
    enum Meaning : std::uint8_t {
        absent,
        required,
        expression,
        integer,
        real,
        truth,
        sole_series,  // the only one with a price. Unlike what may be absent, it is not written as null
    };

    constexpr Omitted(Meaning meaning = absent) : meaning(meaning) {}
    constexpr Omitted(const char* tag) : meaning(expression), tag(tag) {}  // "!close"
    constexpr Omitted(unsigned value) : meaning(integer), value(value) {}
    constexpr Omitted(double value) : meaning(real), value(value) {}
    constexpr Omitted(bool value) : meaning(truth), value(value) {}

    Meaning meaning;
    std::string_view tag;
    double value = 0.0;
};

struct RecordRow;

struct WrittenField {
    std::string_view name;
    FieldType type;
    Omitted omitted;
    std::string_view doc;
    Slot slot = Slot::none;
    const RecordRow* record = nullptr;  // of a record, or of each in a list

    // A template is kept as it was written, and read once more for each symbol or child that it is built for.
    bool is_template = false;

    constexpr WrittenField giving(Slot other) const { return {name, type, omitted, doc, other, record}; }
};

// Fields without a tag, whose place alone says what they are: a side of a strategy, a case of `!match`, a whole
// strategy.
struct RecordRow {
    std::string_view name;  // in messages: "SideSpec"
    std::span<const WrittenField> fields;
    std::string_view definition = {};  // in the schemas: "side"
    bool takes_list = false;           // may also be written as a list of its fields, in their order
};

}  // namespace torvex
