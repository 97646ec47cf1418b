// The rows of the table that the whole language is made of: what an author may write under each tag, what that
// gives and how it is built. Reading, checking, building and describing documents all go by these rows.
#pragma once

#include <algorithm>
#include <array>
#include <initializer_list>

#include "spec/language/field.h"

namespace torvex {

// What may stand behind a tag: named fields, nothing, a single value, or a list.
struct Form {
    static constexpr std::size_t most_fields = 6;
    enum Shape : std::uint8_t { map, unit, newtype, seq };

    constexpr Form(std::initializer_list<WrittenField> named) : Form(map, named) {}
    constexpr Form(Shape shape, std::initializer_list<WrittenField> listed = {}, std::string_view doc = {},
                   std::string_view scope = {})
        : shape(shape), count(listed.size()), doc(doc), scope(scope) {
        std::ranges::copy(listed, room.begin());
    }

    // The single value of a newtype or a seq is a field too; its name is that of its slot.
    constexpr std::span<const WrittenField> fields() const { return std::span(room).first(count); }

    Shape shape;
    std::uint8_t count;
    std::array<WrittenField, most_fields> room{};
    std::string_view doc, scope;
};

// --- makers -------------------------------------------------------------------------------------------------

class Builder;
class Node;

// What builds the chain of a node, and which fields each of its parameters may be given, in their order (made.h).
struct Maker {
    Result<AnyChain> (*build)(const Node& node, Builder& builder) = nullptr;
    std::span<bool (*const)(const WrittenField&)> parameters = {};
    bool builds = false;  // whether it is one: with sanitizers a function can't be compared while compiling
};

// For each parameter the field that it is given: the first one that suits it and is not taken yet.
using Places = std::array<std::uint8_t, Form::most_fields>;

// Where a row and its maker disagree, this does not compile.
consteval Places places_of(std::span<const WrittenField> fields,
                           std::span<bool (*const)(const WrittenField&)> parameters) {
    Places places{};
    std::array<bool, Form::most_fields> is_taken{};
    for (std::size_t parameter = 0; parameter < parameters.size(); ++parameter) {
        std::size_t field = 0;
        while (field < fields.size() && (is_taken[field] || !parameters[parameter](fields[field]))) ++field;
        if (field == fields.size()) throw "the row lacks a field for a parameter of its maker";
        is_taken[field] = true;
        places[parameter] = field;
    }
    // Whoever builds a strategy sees to the series that it trades, and to nobody's notes.
    for (std::size_t field = 0; field < fields.size(); ++field) {
        const bool is_for_makers =
            fields[field].type != FieldType::root && fields[field].type != FieldType::other;
        if (is_for_makers && !is_taken[field]) throw "the row has a field that its maker does not take";
    }
    return places;
}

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
    policy,
    document,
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

struct Tag {
    // What is only described, and not an expression by itself, has no maker.
    consteval Tag(std::string_view name, Maker maker, Kind kind, std::string_view category, Yields yields,
                  Form form, std::string_view doc, std::string_view since = "0.46",
                  const Form* other_form = nullptr, bool touches_host = false)
        : name(name),
          maker(maker),
          places(maker.builds ? places_of(form.fields(), maker.parameters) : Places()),
          kind(kind),
          category(category),
          yields(yields),
          form(form),
          doc(doc),
          since(since),
          other_form(other_form),
          touches_host(touches_host) {}

    std::string_view name;
    Maker maker;
    Places places;
    Kind kind;
    std::string_view category;
    Yields yields;
    Form form;
    std::string_view doc;
    std::string_view since;  // the first release that had it
    const Form* other_form;
    bool touches_host;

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
