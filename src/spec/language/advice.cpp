#include "spec/language/advice.h"

#include "base/nearest.h"
#include "base/text.h"

namespace torvex {
namespace {

// What authors try first, mostly as a word of a longer name, and what they find then. No name is near. Some are meant so in one
// place alone, which is known by a name that it takes.
struct FirstTry {
    std::string_view word, advice, among = {};
};
constexpr FirstTry kFirstTries[] = {
    {"crossover", "`!crosses_above {lhs: …, rhs: …}` is the bar on which one rises above the other"},
    {"crossunder", "`!crosses_below {lhs: …, rhs: …}` is the bar on which one falls below the other"},
    {"highest",
     "`!lag {source: !rolling_max {source: high, period: 20}}` is the highest of the 20 bars before"},
    {"lowest", "`!lag {source: !rolling_min {source: low, period: 20}}` is the lowest of the 20 bars before"},
    {"mean", "`!sma {period: 20}` is the mean of 20 closes"},
    {"moving_average", "`!sma {period: 20}` is the mean of 20 closes, and `!ema` weighs the newest more"},
    {"shift", "`!lag {source: …}` is the value one bar back"},
    {"previous", "`!lag {source: …}` is the value one bar back"},
    {"pct_change", "`!roc {source: …}` is the change over one bar in percent"},
    {"momentum", "`!roc {period: 20}` is the change over 20 bars in percent"},
    {"bollinger", "the Bollinger bands are `!bb_upper`, `!bb_middle` and `!bb_lower`"},
    {"bbands", "the Bollinger bands are `!bb_upper`, `!bb_middle` and `!bb_lower`"},
    {"always", "`true` holds on every bar"},
    {"source", "`!not` takes its signal at once: `!not {gt: {lhs: …, rhs: …}}`", "not"},
    {"left", "a pair has two symbols: `left: A` and `right: B`", "long"},
    {"right", "a pair has two symbols: `left: A` and `right: B`", "long"},
    {"symbol", "`root: BTC` names the symbol that is traded", "long"},
    {"symbol", "`!close {source: !pick {symbol: BTC}}` is the close of another symbol", "source"},
    {"window", "`period` is the number of bars", "period"},
    {"length", "`period` is the number of bars", "period"},
    {"entry", "a side begins with `enter` and ends with `exit`", "enter"},
    {"trailing", "`stop_loss: !mul {lhs: !max {lhs: peak, rhs: high}, rhs: 0.95}` trails the price by 5 %",
     "stop_loss"},
    {"enter", "rules stand under `long:` or `short:`", "long"},
    {"exit", "rules stand under `long:` or `short:`", "long"},
    {"stop_loss", "levels stand under `long:` or `short:`", "long"},
    {"take_profit", "levels stand under `long:` or `short:`", "long"}};

// The tags that connect two, and those that do the same with any number.
struct ListForm {
    std::string_view of_two, of_any;
};
constexpr ListForm kListForms[] = {{"and", "all"}, {"or", "any"}};

// Operators as programs write them, and the tags that do the same. The loosest are first.
struct Infix {
    std::string_view sign, tag;
};
constexpr Infix kInfixes[] = {{" or ", "or"}, {" | ", "or"},  {" and ", "and"}, {" & ", "and"}, {">=", "ge"},
                              {"<=", "le"},   {"==", "eq"},   {"!=", "ne"},     {">", "gt"},    {"<", "lt"},
                              {" + ", "add"}, {" - ", "sub"}, {" * ", "mul"},   {" / ", "div"}};

// With the fields that it cannot do without: "!sma {period: …}".
std::string with_fields(const Tag& tag) {
    std::vector<std::string> fields;
    for (const WrittenField& field : tag.form.fields()) {
        if (field.omitted.meaning == Omitted::required) fields.push_back(fill("{}: …", field.name));
    }
    if (fields.empty() && !tag.form.fields().empty())
        fields.push_back(fill("{}: …", tag.form.fields()[0].name));
    return fill("!{} {", tag.name) + joined(fields, ", ") + "}";
}

// The tag that is written like a call: "sma(close, 40)".
const Tag* called_tag(std::string_view text) {
    return text.ends_with(')') ? find_expression_tag(text.substr(0, text.find('('))) : nullptr;
}

// One side of an operator, as far as it can be told how to write it.
std::string operand(std::string_view text) {
    text = trimmed(text);
    if (const Tag* tag = called_tag(text)) return with_fields(*tag);
    const bool is_word = !text.empty() && text.find_first_of(" ()[]<>=") == text.npos;
    return is_word ? std::string(text) : "…";
}

}  // namespace

std::string advice_on_unknown(std::string_view name, std::span<const std::string_view> known) {
    const std::string words = fill("_{}_", name);
    const auto is_tried = [&](const FirstTry& row) {
        return words.contains(fill("_{}_", row.word)) &&
               (row.among.empty() || std::ranges::count(known, row.among) > 0);
    };
    const auto* tried = std::ranges::find_if(kFirstTries, is_tried);
    return tried == std::end(kFirstTries) ? nearest_names(name, known) : std::string(tried->advice);
}

std::string advice_on_text(std::string_view text) {
    for (const auto& [sign, tag] : kInfixes) {
        const std::size_t at = text.find(sign);
        if (at == text.npos) continue;
        return fill("operators are tags, too: `!{} {lhs: {}, rhs: {}}`", tag, operand(text.substr(0, at)),
                    operand(text.substr(at + sign.size())));
    }
    if (text.ends_with('%')) return "a percentage is written as a fraction: 5 % is 0.05";
    if (const Tag* tag = called_tag(text)) return spelled_out(*tag);
    const Tag* first = find_expression_tag(text.substr(0, text.find(' ')));
    if (first && first->form.shape != Form::map) return fill("a tag begins with `!`: `!{}`", text);
    std::vector<std::string_view> names;
    std::ranges::transform(expression_tags(), std::back_inserter(names), &Tag::name);
    return advice_on_unknown(text.substr(0, text.find('(')), names);
}

std::string spelled_out(const Tag& tag) {
    const std::string named = fill("its fields are named: `{}`", with_fields(tag));
    const auto* folded = std::ranges::find(kListForms, tag.name, &ListForm::of_two);
    return folded == std::end(kListForms) ? named : fill("{}. `!{} […]` takes a list", named, folded->of_any);
}

}  // namespace torvex
