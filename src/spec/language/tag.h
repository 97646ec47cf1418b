// The rows of the table that the whole language is made of: what an author may write under each tag, what that
// gives and how it is built. Reading, checking, building and describing documents all go by these rows.
//
// An expression such as `!ema {period: 20}` is a tag with its fields. So is every record within a document,
// such as a case of `!match`, though the name of a record is never written.
#pragma once

#include <algorithm>
#include <array>
#include <initializer_list>
#include <span>

#include "runtime/any_chain.h"

namespace torvex {

// --- fields -----------------------------------------------------------------------------------------------

enum class FieldType : std::uint8_t {
    node,  // an expression
    node_list,
    match_cases,
    strategy,
    selection,
    literal,  // a number, a text, a boolean or a list of numbers
    positive_uint,
    uint,
    number,
    str,
    symbol,
    frequency,
    number_list,
    symbol_list,
    other,   // any value, which nothing here looks into
    root,    // the series that a document trades
    record,  // fields of their own: those of a side, for example
};
std::string_view type_word(FieldType type);  // as it is called here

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
std::span<const PayloadType> admitted(Slot slot);  // empty for any

// What becomes of a field that the author leaves out.
struct Omitted {
    enum Meaning : std::uint8_t { absent, required, expression, integer, real };

    constexpr Omitted(Meaning meaning = absent) : meaning(meaning) {}
    constexpr Omitted(const char* tag) : meaning(expression), tag(tag) {}  // "!close"
    constexpr Omitted(unsigned value) : meaning(integer), value(value) {}
    constexpr Omitted(double value) : meaning(real), value(value) {}

    Meaning meaning;
    std::string_view tag;
    double value = 0.0;
};

struct Tag;

struct TagField {
    std::string_view name;
    FieldType type;
    Omitted omitted;
    std::string_view doc;
    Slot slot = Slot::none;
    const Tag* record = nullptr;  // whose fields a record has

    constexpr TagField giving(Slot other) const { return {name, type, omitted, doc, other, record}; }
};

// What may stand behind a tag: named fields, nothing, a single value, or a list.
struct Form {
    static constexpr std::size_t most_fields = 6;
    enum Shape : std::uint8_t { map, unit, newtype, seq };

    constexpr Form(std::initializer_list<TagField> named) : Form(map, named) {}
    constexpr Form(Shape shape, std::initializer_list<TagField> listed = {}, std::string_view doc = {},
                   std::string_view scope = {})
        : shape(shape), count(listed.size()), doc(doc), scope(scope) {
        std::ranges::copy(listed, room.begin());
    }

    // The single value of a newtype or a seq is a field too; its name is that of its slot.
    std::span<const TagField> fields() const { return std::span(room).first(count); }

    Shape shape;
    std::uint8_t count;
    std::array<TagField, most_fields> room{};
    std::string_view doc, scope;
};

// --- tags -------------------------------------------------------------------------------------------------

enum class Kind : std::uint8_t {
    source,
    indicator,
    function,
    operation,
    predicate,
    selection,
    universe,
    weighting,
    document,
    record,
    preset,  // a whole strategy, which needs a body
};
std::string_view kind_name(Kind kind);

// What an expression gives.
struct Yields {
    enum Rule : std::uint8_t {
        always,      // the type below
        literal,     // what its literal is
        passed_on,   // what the expression in its slot for any type gives
        when_built,  // told by the columns of the run's data, or nothing at all
    };
    Rule rule;
    PayloadType type;
    std::string_view described;  // in the grammar, which is less exact for some
};

class Builder;
class Node;
using Build = Result<AnyChain>(const Node& node, Builder& builder);

struct Tag {
    std::string_view name;
    Build* build;
    Kind kind;
    std::string_view category;
    Yields yields;
    Form form;
    std::string_view doc;
    std::string_view since = "0.46";  // the first release that had it
    const Form* other_form = nullptr;
    bool touches_host = false;

    // It refuses fields that don't suit each other, and so perhaps what stands in for a placeholder in a check.
    // Any other refusal holds whatever the value will be.
    bool weighs_fields = false;

    constexpr Tag weighing_its_fields() const {
        Tag tag = *this;
        tag.weighs_fields = true;
        return tag;
    }
};

// The tags of expressions, in their order for good: messages and descriptions list them so.
std::span<const Tag* const> expression_tags();
const Tag* find_expression_tag(std::string_view name);

}  // namespace torvex
