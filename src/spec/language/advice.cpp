#include "spec/language/advice.h"

#include "base/nearest.h"
#include "base/text.h"

namespace torvex {
namespace {

// What authors try first, mostly as a word of a longer name, and what they find then. No name is near.
struct FirstTry {
    std::string_view word, advice;
};
constexpr FirstTry kFirstTries[] = {
    {"crossover", "`!crosses_above {lhs: …, rhs: …}` is the bar on which one rises above the other"},
    {"crossunder", "`!crosses_below {lhs: …, rhs: …}` is the bar on which one falls below the other"},
    {"bollinger", "the Bollinger bands are `!bb_upper`, `!bb_middle` and `!bb_lower`"},
    {"source", "`!not` takes its signal at once: `!not {gt: {lhs: …, rhs: …}}`"},
    {"left", "a pair has two symbols: `left: A` and `right: B`"},
    {"right", "a pair has two symbols: `left: A` and `right: B`"}};

// The tags that connect two, and those that do the same with any number.
struct ListForm {
    std::string_view of_two, of_any;
};
constexpr ListForm kListForms[] = {{"and", "all"}, {"or", "any"}};

}  // namespace

std::string advice_on_unknown(std::string_view name, std::span<const std::string_view> known) {
    const std::string words = fill("_{}_", name);
    const auto is_tried = [&](const FirstTry& row) { return words.contains(fill("_{}_", row.word)); };
    const auto* tried = std::ranges::find_if(kFirstTries, is_tried);
    return tried == std::end(kFirstTries) ? nearest_names(name, known) : std::string(tried->advice);
}

std::string spelled_out(const Tag& tag) {
    std::vector<std::string> fields;
    for (const WrittenField& field : tag.form.fields()) {
        if (field.omitted.meaning == Omitted::required) fields.push_back(fill("{}: …", field.name));
    }
    if (fields.empty() && !tag.form.fields().empty())
        fields.push_back(fill("{}: …", tag.form.fields()[0].name));
    const std::string named = fill("its fields are named: `!{} {", tag.name) + joined(fields, ", ") + "}`";
    const auto* folded = std::ranges::find(kListForms, tag.name, &ListForm::of_two);
    return folded == std::end(kListForms) ? named : fill("{}. `!{} […]` takes a list", named, folded->of_any);
}

}  // namespace torvex
