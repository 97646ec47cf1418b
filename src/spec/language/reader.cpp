#include "spec/language/reader.h"

#include <map>

#include "base/lent.h"
#include "base/records.h"
#include "base/text.h"
#include "spec/document/brief.h"
#include "spec/document/placeholders.h"
#include "spec/document/rewrite.h"
#include "spec/document/root.h"
#include "spec/language/advice.h"
#include "spec/language/field_types.h"
#include "spec/language/kinds/kinds.h"
#include "spec/language/tags/families.h"

namespace torvex {
namespace {

// The words for schedules, and the field of the calendar whose change each one means.
struct Schedule {
    std::string_view word, field;
};
constexpr Schedule kSchedules[] = {{"hourly", "hour"},   {"daily", "day"},         {"weekly", "week_of_year"},
                                   {"monthly", "month"}, {"quarterly", "quarter"}, {"annually", "year"}};

const Schedule* find_schedule(std::string_view word) {
    const auto* found = std::ranges::find(kSchedules, word, &Schedule::word);
    return found == std::end(kSchedules) ? nullptr : found;
}

NodePtr node(const Tag& tag, std::vector<FieldValue> values, bool is_open = false) {
    return std::make_shared<const Node>(tag, std::move(values), is_open);
}
NodePtr constant(Json value) {
    static const Tag& tag = *find_expression_tag("value");
    return node(tag, {std::move(value)});
}

// `!equal_weight 4` is the constant 0.25.
Result<NodePtr> equal_weight(const Json& body) {
    const auto* legs = body.unsigned_integer();
    if (!legs) {
        return refuse(fill("!equal_weight: expected a positive integer leg count, got {}",
                           body.is_null() ? "{}" : brief(body)));
    }
    if (*legs == 0) return refuse("!equal_weight: leg count must be strictly positive");
    return constant(1.0 / static_cast<double>(*legs));
}

// What a check expects behind a tag: "struct variant NodeSpecRaw::BbUpper".
std::string variant_of(std::string_view choice, std::string_view name) {
    std::string variant;
    for (std::size_t i = 0; i < name.size(); ++i) {
        const bool begins_word = i == 0 || name[i - 1] == '_';
        if (name[i] != '_') variant += begins_word ? static_cast<char>(std::toupper(name[i])) : name[i];
    }
    if (name == "stddev") variant = "StdDev";
    if (name == "zscore") variant = "ZScore";
    return fill("struct variant {}::{}", choice, variant);
}

std::unexpected<Refusal> refuse_unknown(std::string_view what, std::string_view name, const auto& known,
                                        auto name_of) {
    std::vector<std::string_view> names;
    std::ranges::transform(known, std::back_inserter(names), name_of);
    Refusal refusal(unknown_name(what, name, names));
    const std::string advice = advice_on_unknown(name, names);
    if (!advice.empty()) refusal = std::move(refusal).noting(advice);
    return std::unexpected(std::move(refusal));
}

// --- values that are written out --------------------------------------------------------------------------

// A value with its kind, for messages.
std::string diagnosed(const Json& value) {
    if (value.object()) return "map " + brief(value);
    if (value.list()) return "sequence " + brief(value);
    return value.text() ? "string " + in_quotes(*value.text()) : value.write();
}

// Its numbers become reals.
Result<Json> read_literal(const Json& written) {
    if (written.text() || written.boolean()) return written;
    if (const auto number = number_in(written)) return Json(*number);
    if (!written.list()) {
        return refuse(
            fill("!value takes a number (a constant scalar), a bool (a constant signal), a string (a constant "
                 "string, for !eq / !ne), or a list of numbers (a per-child weight vector), got {}",
                 diagnosed(written)));
    }
    Json::List numbers;
    for (const Json& item : *written.list()) {
        const auto number = number_in(item);
        if (!number) {
            return refuse(
                fill("!value list element {}: expected number, got {}", numbers.size(), diagnosed(item)));
        }
        numbers.push_back(*number);
    }
    return numbers;
}

// The expression that stands for a field which is left out: every document shares it, for good.
const Node& default_expression(std::string_view written) {
    static const auto expressions = [] {
        std::map<std::string_view, NodePtr> expressions;
        const auto add = [&](const Tag& tag) {
            for (const WrittenField& field : tag.form.fields()) {
                if (field.omitted.meaning != Omitted::expression) continue;
                const std::string_view word = field.omitted.tag.substr(1);
                const FieldValue read = *row_of(field.type).read(Reader(), field, word);
                expressions.try_emplace(field.omitted.tag, std::get<NodePtr>(read));
            }
        };
        for (const Tag* tag : expression_tags()) add(*tag);
        for (const Tag& tag : vocabulary_tags()) add(tag);
        return expressions;
    }();
    return *expressions.find(written)->second;
}

// What a field is that the author leaves out: its default, or nothing, or a refusal.
Result<FieldValue> left_out(const WrittenField& field) {
    switch (field.omitted.meaning) {
        case Omitted::required:
            return refuse(fill("missing field `{}`", field.name));
        case Omitted::expression:
            return lent(default_expression(field.omitted.tag));
        case Omitted::integer:
            return Json(static_cast<std::uint64_t>(field.omitted.value));
        case Omitted::real:
            return Json(field.omitted.value);
        case Omitted::truth:
            return Json(field.omitted.value != 0.0);
        default:
            return Json();
    }
}

}  // namespace

// --- expressions ------------------------------------------------------------------------------------------

Result<NodePtr> Reader::expression(const Json& value) const {
    Result<NodePtr> read = in_any_spelling(value);
    if (!read) return read;
    if (Status status = check_parts(**read); !status) return std::unexpected(status.error());
    return read;
}

Result<NodePtr> Reader::expression(const Json& value, PayloadType required) const {
    Result<NodePtr> read = expression(value);
    if (!read) return read;
    if (Status status = expect_output(**read, required); !status) return std::unexpected(status.error());
    return read;
}

Result<NodePtr> Reader::in_any_spelling(const Json& value) const {
    if (open(value, Demand::expression)) return constant(value);
    if (const Json* word = word_in(value)) return constant(*word);
    if (const std::string* word = value.text()) {
        const bool is_tag = find_expression_tag(*word) || find_schedule(*word) || *word == "equal_weight";
        return is_tag ? tagged(*word, {}) : constant(value);
    }
    if (const auto* tag = sole_member(value)) return tagged(tag->first, tag->second);
    const Result<Json> read = literal(value);
    if (!read) return refuse_type(value, "a tagged value");
    return constant(*read);
}

Result<NodePtr> Reader::tagged(std::string_view name, const Json& body) const {
    if (name.starts_with('!') && name.size() > 1) name.remove_prefix(1);
    if (name == "equal_weight") return equal_weight(open(body, Demand::number) ? Json(2) : body);
    if (const Schedule* schedule = find_schedule(name)) {
        return tagged("changed", Json::Object{{"source", schedule->field}});
    }
    const Tag* tag = find_expression_tag(name);
    if (!tag) return within_tag(name, Status(refuse_unknown("variant", name, expression_tags(), &Tag::name)));
    if (tag->other_form) return wrapper(*tag, body);
    Result<NodePtr> read = with_body(*tag, body);
    if (!read) return within_tag(name, std::move(read));
    return read;
}

// What wraps a single expression has it alone behind the tag, or as its `source`.
Result<NodePtr> Reader::wrapper(const Tag& tag, const Json& body) const {
    const auto* keyed = sole_member(body);
    const bool is_keyed = keyed && keyed->first == "source";
    Result<NodePtr> inner = expression(is_keyed ? keyed->second : body.is_null() ? Json::Object() : body);
    if (inner) {
        const bool is_first = is_keyed == (tag.form.shape == Form::map);
        return std::make_shared<const Node>(tag, is_first ? tag.form : *tag.other_form,
                                            std::vector<FieldValue>{std::move(*inner)});
    }
    if (is_keyed) return std::unexpected(std::move(inner.error()).within_key("source").within_key(tag.name));
    if (tag.form.shape == Form::map) {
        // It names the field that it wants, which hides what is wrong in an expression without one.
        const std::string hidden = inner.error().text();
        inner = with_body(tag, body);
        if (!inner && keyed)
            inner = std::unexpected(std::move(inner.error()).noting("what it wraps: " + hidden));
    }
    return within_tag(tag.name, std::move(inner));
}

Result<NodePtr> Reader::with_body(const Tag& tag, const Json& written) const {
    const bool has_fields = tag.form.shape == Form::map || tag.form.shape == Form::unit;
    const Json* word = has_fields ? word_in(written) : nullptr;
    const Json body = word ? *word : written.is_null() ? Json::Object() : written;
    if (has_fields && open(body, Demand::table)) return node(tag, {}, true);
    switch (tag.form.shape) {
        case Form::map: {
            const std::string expected = variant("NodeSpecRaw", tag.name);
            if (body.object()) return with_fields<Node>(tag, tag.form.fields(), body, expected);
            return std::unexpected(refuse_type(body, expected).error().noting(spelled_out(tag)));
        }
        case Form::unit:
            if (!body.object() || !body.object()->empty()) return refuse_type(body, "unit");
            return node(tag, {});
        default: {
            Result<FieldValue> read = value(tag.form.fields()[0], body);
            if (!read) return std::unexpected(read.error());
            return node(tag, {std::move(*read)}, holes_ && hole_in(body));
        }
    }
}

Result<NodePtr> Reader::rule(const Json& value, Kind kind) const {
    const auto* keyed = sole_member(value);
    if (value.object() && !keyed) return refuse(invalid_value(value, "map with a single key"));
    if (!keyed && !value.text()) {
        Refusal refusal(invalid_type(value, "string or map"));
        const bool is_bare = kind == Kind::universe && value.list();
        if (is_bare)
            refusal = std::move(refusal).noting("`universe: !any_of [A, B]` trades these symbols alone");
        return std::unexpected(std::move(refusal));
    }
    const std::string_view name = keyed ? keyed->first : *value.text();
    const Json body = keyed ? keyed->second : Json();

    std::vector<const Tag*> rules;
    for (const Tag& tag : vocabulary_tags()) {
        if (tag.kind == kind) rules.push_back(&tag);
    }
    const auto rule = std::ranges::find(rules, name, &Tag::name);
    if (rule == rules.end()) return refuse_unknown("variant", name, rules, &Tag::name);
    const bool lacks_list = (*rule)->form.shape == Form::seq && body.is_null();
    return lacks_list ? refuse(invalid_type(body, "a sequence")) : with_body(**rule, body);
}

// What messages call the fields behind a tag.
std::string Reader::variant(std::string_view choice, std::string_view name) const {
    return holes_ ? variant_of(choice, name) : "struct variant";
}

// --- records ----------------------------------------------------------------------------------------------

Result<RecordPtr> Reader::strategy(const Json& value, DocumentKind kind) const {
    if (kind == DocumentKind::single && is_preset(value)) {
        const auto& [name, body] = *sole_member(value);
        const auto name_of = [](const StrategyRow& row) { return row.fields.name; };
        const std::string expected = variant("StrategyPreset", name);
        if (body.is_null()) return refuse_type(body, expected);
        Result<RecordPtr> read =
            record(std::ranges::find(preset_rows(), name, name_of)->fields, body, expected);
        if (!read) return within_key(name, std::move(read));
        return read;
    }
    const StrategyRow& row = row_of(kind);
    Result<RecordPtr> read = record(row.fields, value);
    if (!read && value.text())
        return std::unexpected(
            std::move(read.error()).noting("pass the text of a document, not the name of its file"));
    if (!read || !row.check || (*read)->values().empty()) return read;
    if (Status status = row.check(**read); !status) return std::unexpected(std::move(status.error()));
    return read;
}

Result<RecordPtr> Reader::record(const RecordRow& row, const Json& value) const {
    return record(row, value.is_null() ? Json::Object() : value, fill("struct {}", row.name));
}
Result<RecordPtr> Reader::record(const RecordRow& row, const Json& value, std::string_view expected) const {
    if (open(value, Demand::table)) return std::make_shared<const Record>(row, std::vector<FieldValue>(), true);
    if (row.takes_list && value.list()) return listed(row, *value.list());
    return with_fields<Record>(row, row.fields, value, expected);
}

// The last fields may be left out.
Result<RecordPtr> Reader::listed(const RecordRow& row, const Json::List& items) const {
    std::vector<FieldValue> values;
    bool has_stand_in = false;
    for (const WrittenField& field : row.fields) {
        const std::size_t place = values.size();
        const bool is_written = place < items.size();
        Result<FieldValue> read = is_written ? value(field, items[place]) : left_out(field);
        if (!read && is_written) return within_key(fill("[{}]", place), std::move(read));
        if (!read) {
            return refuse(
                invalid_length(place, fill("struct {} with {} elements", row.name, row.fields.size())));
        }
        values.push_back(std::move(*read));
        has_stand_in |= holes_ && is_written && hole_in(items[place]);
    }
    if (items.size() > values.size()) return refuse(invalid_length(items.size(), "fewer elements in array"));
    return std::make_shared<const Record>(row, std::move(values), has_stand_in);
}

// Tells the first fault in the order of the keys, and only then what is missing, in the order of the fields.
template <class Part>
Result<std::shared_ptr<const Part>> Reader::with_fields(const auto& row, std::span<const WrittenField> fields,
                                                        const Json& body, std::string_view expected) const {
    if (!body.object()) return refuse_type(body, expected);
    std::vector<FieldValue> values(fields.size());
    bool has_stand_in = false;
    for (const auto& [key, written] : *body.object()) {
        const auto field = std::ranges::find(fields, key, &WrittenField::name);
        if (field == fields.end()) {
            Result<FieldValue> unknown = refuse_unknown("field", key, fields, &WrittenField::name);
            return within_key(key, std::move(unknown));
        }
        Result<FieldValue> read = value(*field, written);
        if (!read) return within_key(key, std::move(read));
        values[field - fields.begin()] = std::move(*read);
        has_stand_in |= holes_ && hole_in(written);
    }
    for (std::size_t i = 0; i < fields.size(); ++i) {
        if (body.object()->contains(fields[i].name)) continue;
        Result<FieldValue> omitted = left_out(fields[i]);
        if (!omitted) return std::unexpected(std::move(omitted.error()));
        values[i] = std::move(*omitted);
    }
    return std::make_shared<const Part>(row, std::move(values), has_stand_in);
}

Result<FieldValue> Reader::value(const WrittenField& field, const Json& written) const {
    if (written.is_null() && field.omitted.meaning == Omitted::absent) return Json();
    if (!field.is_template) return present(field, written);
    // Only tried here: it is read once more when its slots have values.
    Holes own;
    const Result<FieldValue> read = Reader(holes_ ? holes_ : &own).present(field, open_slots(written));
    if (!read) return read;
    return written;
}

Result<FieldValue> Reader::present(const WrittenField& field, const Json& written) const {
    const FieldTypeRow& type = row_of(field.type);
    const bool is_expression = field.type == FieldType::node || field.type == FieldType::typed_node;
    const Json* word = is_expression ? nullptr : word_in(written);
    if (word) return type.read(*this, field, *word);
    if (!type.demand || !open(written, *type.demand)) return type.read(*this, field, written);
    const bool has_number = field.omitted.meaning == Omitted::integer || field.omitted.meaning == Omitted::real;
    if (has_number) return left_out(field);
    if (type.stand_in.empty()) {
        holes_->leave_root_open();
        return written;
    }
    return type.read(*this, field, *parse_json(type.stand_in));
}

// Whether a placeholder without a value stands here, of which the place demands something.
std::optional<HoleMark> Reader::open(const Json& value, Demand demand) const {
    if (!holes_) return {};
    std::optional<HoleMark> hole = hole_in(value);
    if (hole) holes_->demand(*hole, demand);
    return hole;
}

Result<Json> Reader::literal(const Json& written) const {
    if (!holes_ || !written.list()) return read_literal(written);
    Json::List items = *written.list();
    for (Json& item : items) {
        if (open(item, Demand::number)) item = 1.0;
    }
    return read_literal(items);
}

// --- roots ------------------------------------------------------------------------------------------------

Result<Json> Reader::root(const Json& value) const {
    const Json written = desugared_root(with_plain_words(value));
    const Result<NodePtr> series = expression(written);
    if (!series) return std::unexpected(series.error());
    if (holes_ && contains_hole(written)) {
        (void)open(written, Demand::symbol);
        holes_->leave_root_open();
        return written;
    }
    const std::optional<PayloadType> type = (*series)->type();
    if (!type || *type == PayloadType::Atom) return written;
    Refusal refusal(fill(
        "`root:` must name a series, but this expression yields {} — a root is the bar every `source:`-omitted "
        "leaf reads",
        type_name(*type)));
    const bool is_scalar = !written.object() && !written.list();
    return std::unexpected(is_scalar ? std::move(refusal).noting(kNeedsQuotes) : std::move(refusal));
}

}  // namespace torvex
