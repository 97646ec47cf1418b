#include "spec/language/reader.h"

#include "base/records.h"
#include "base/text.h"
#include "spec/document/rewrite.h"
#include "spec/document/root.h"
#include "spec/language/values.h"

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

NodePtr node(const Tag& tag, std::vector<Node::Value> values, bool is_open = false) {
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
                           body.is_null() ? "{}" : body.write()));
    }
    if (*legs == 0) return refuse("!equal_weight: leg count must be strictly positive");
    return constant(1.0 / static_cast<double>(*legs));
}

std::unexpected<Refusal> within_tag(std::string_view name, auto&& failed) {
    return within(fill("!{} > ", name), std::move(failed));
}

// What a check expects behind a tag: "struct variant NodeSpecRaw::BbUpper".
std::string variant_of(const Tag& tag) {
    const std::string_view name = tag.name;
    std::string variant;
    for (std::size_t i = 0; i < name.size(); ++i) {
        const bool begins_word = i == 0 || name[i - 1] == '_';
        if (name[i] != '_') variant += begins_word ? static_cast<char>(std::toupper(name[i])) : name[i];
    }
    if (name == "stddev") variant = "StdDev";
    if (name == "zscore") variant = "ZScore";
    const std::string_view choice = tag.kind == Kind::preset ? "StrategyPreset" : "NodeSpecRaw";
    return fill("struct variant {}::{}", choice, variant);
}

std::unexpected<Refusal> refuse_unknown(std::string_view what, std::string_view name, const auto& known,
                                        auto name_of) {
    std::vector<std::string_view> names;
    std::ranges::transform(known, std::back_inserter(names), name_of);
    return refuse(unknown_name(what, name, names));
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
    if (const std::string* word = value.text()) {
        const bool is_tag = find_expression_tag(*word) || find_schedule(*word) || *word == "equal_weight";
        return is_tag ? tagged(*word, {}) : constant(value);
    }
    if (const auto* tag = sole_member(value)) return tagged(tag->first, tag->second);
    const Result<Json> literal = read_literal(filled_in(value));
    if (!literal) return refuse_type(value, "a tagged value");
    return constant(*literal);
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
    if (inner) return node(tag, {std::move(*inner)});
    if (is_keyed) return inner;
    if (tag.form.shape == Form::map) inner = with_body(tag, body);  // names the field that it wants
    return within_tag(tag.name, std::move(inner));
}

Result<NodePtr> Reader::with_body(const Tag& tag, const Json& written) const {
    const Json body = written.is_null() ? Json::Object() : written;
    const bool has_fields = tag.form.shape == Form::map || tag.form.shape == Form::unit;
    if (has_fields && open(body, Demand::table)) return node(tag, {}, true);
    switch (tag.form.shape) {
        case Form::map:
            return with_fields(tag, body, fields_of(tag));
        case Form::unit:
            if (!body.object() || !body.object()->empty()) return refuse_type(body, "unit");
            return node(tag, {});
        default: {
            const TagField& field = tag.form.fields()[0];
            Result<Node::Value> read = value(tag, field, body);
            if (!read) return std::unexpected(read.error());
            return node(tag, {std::move(*read)}, holes_ && hole_in(body));
        }
    }
}

// What messages call the fields behind a tag.
std::string Reader::fields_of(const Tag& tag) const { return holes_ ? variant_of(tag) : "struct variant"; }

// --- records ----------------------------------------------------------------------------------------------

Result<NodePtr> Reader::preset(const Tag& row, const Json& body) const {
    if (body.is_null()) return refuse_type(body, fields_of(row));
    return with_body(row, body);
}

Result<NodePtr> Reader::record(const Tag& row, const Json& value) const {
    if (open(value, Demand::table)) return node(row, {}, true);
    return with_fields(row, value.is_null() ? Json::Object() : value, fill("struct {}", row.name));
}

// Tells the first fault in the order of the keys, and only then what is missing, in the order of the fields.
Result<NodePtr> Reader::with_fields(const Tag& tag, const Json& body, std::string_view expected) const {
    if (!body.object()) return refuse_type(body, expected);
    const auto fields = tag.form.fields();
    std::vector<Node::Value> values(fields.size());
    bool has_stand_in = false;
    for (const auto& [key, written] : *body.object()) {
        const auto field = std::ranges::find(fields, key, &TagField::name);
        if (field == fields.end()) return refuse_unknown("field", key, fields, &TagField::name);
        Result<Node::Value> read = value(tag, *field, written);
        if (!read) return std::unexpected(read.error());
        values[field - fields.begin()] = std::move(*read);
        has_stand_in |= holes_ && hole_in(written);
    }
    for (std::size_t i = 0; i < fields.size(); ++i) {
        if (body.object()->contains(fields[i].name)) continue;
        Result<Node::Value> omitted = left_out(fields[i]);
        if (!omitted) return std::unexpected(omitted.error());
        values[i] = std::move(*omitted);
    }
    return node(tag, std::move(values), has_stand_in);
}

Result<Node::Value> Reader::value(const Tag& tag, const TagField& field, const Json& written) const {
    if (field.type == FieldType::root) return root(written);
    if (written.is_null() && field.omitted.meaning == Omitted::absent) return absent(field);
    if (field.type == FieldType::other) return written;
    if (field.type == FieldType::record) return record(*field.record, written);
    if (field.type == FieldType::node) {
        const bool is_typed = tag.kind == Kind::record && field.slot != Slot::none;
        return is_typed ? expression(written, admitted(field.slot)[0]) : expression(written);
    }
    if (open(written, demanded_by(field))) return stand_in(field, written);
    if (field.type == FieldType::strategy) return strategy(written, detect_embedded_kind(written));
    if (field.type != FieldType::node_list && field.type != FieldType::match_cases)
        return read_scalar(field, filled_in(written));

    std::vector<NodePtr> parts;
    if (written.is_null()) return parts;
    if (!written.list()) return refuse_type(written, "a sequence");
    for (const Json& item : *written.list()) {
        Result<NodePtr> part =
            field.type == FieldType::node_list ? expression(item) : record(*field.record, item);
        if (!part) return std::unexpected(part.error());
        parts.push_back(std::move(*part));
    }
    return parts;
}

// Whether a placeholder without a value stands here, of which the place demands something.
std::optional<HoleMark> Reader::open(const Json& value, Demand demand) const {
    if (!holes_) return {};
    std::optional<HoleMark> hole = hole_in(value);
    if (hole) holes_->demand(*hole, demand);
    return hole;
}

// A list of numbers, of which some may be open.
Json Reader::filled_in(const Json& written) const {
    if (!holes_ || !written.list()) return written;
    Json::List items = *written.list();
    for (Json& item : items) {
        if (open(item, Demand::number)) item = 1.0;
    }
    return items;
}

// --- roots ------------------------------------------------------------------------------------------------

Result<Json> Reader::root(const Json& value) const {
    const Json written = desugared_root(value);
    const Result<NodePtr> series = expression(written);
    if (!series) return std::unexpected(series.error());
    if (holes_ && contains_hole(written)) {
        (void)open(written, Demand::symbol);
        holes_->leave_root_open();
        return written;
    }
    const std::optional<PayloadType> type = (*series)->type();
    if (!type || *type == PayloadType::Atom) return written;
    return refuse(fill(
        "`root:` must name a series, but this expression yields {} — a root is the bar every `source:`-omitted "
        "leaf reads",
        type_name(*type)));
}

}  // namespace torvex
