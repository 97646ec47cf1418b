/*
 * Picks the cost models for a symbol and an interval, and brings the short form of a cost
 * dictionary into the full one. Each of the four legs is resolved by itself, so one may come from
 * a symbol's entry and another from its default.
 */
#include "spec/costs/cost_config.h"

#include <algorithm>
#include <ranges>

namespace torvex {
namespace {

bool names_model(std::string_view key) {
    const auto is_form_of = [&](const auto& model) { return std::ranges::count(form_tags(model), key) > 0; };
    return is_form_of(CommissionModel()) || is_form_of(SpreadModel()) || is_form_of(SlippageModel()) ||
           is_form_of(CarryModel());
}

}  // namespace

template <class Model>
Model LegConfig<Model>::resolve(std::string_view symbol, std::optional<std::string_view> interval) const {
    for (const ScopedEntry<Model>& entry : scoped | std::views::reverse) {
        // Read from the back, so the last match holds. Without an interval none matches, as an
        // absent one equals no text. After these the symbol goes before the interval, and the
        // default comes last.
        if (entry.symbol == symbol && entry.freq == interval) return entry.model;
    }
    if (const auto own = by_symbol.find(symbol); own != by_symbol.end()) return own->second;
    if (interval) {
        if (const auto own = by_interval.find(*interval); own != by_interval.end()) return own->second;
    }
    return default_model.value_or(Model());
}

TradingCosts CostConfig::resolve(std::string_view symbol, std::optional<std::string_view> interval) const {
    return {commission.resolve(symbol, interval), spread.resolve(symbol, interval),
            slippage.resolve(symbol, interval), carry.resolve(symbol, interval)};
}

Result<Json> normalize_cost_dict(const Json& dictionary) {
    if (!dictionary.object()) {
        return refuse("TradingCostsConfig expects a dict mapping (e.g. {'commission': {'percentage': ...}})");
    }
    Json::Object legs;
    for (const auto& [key, leg] : *dictionary.object()) {
        if (key != "commission" && key != "spread" && key != "slippage" && key != "carry") {
            return refuse(
                fill("TradingCostsConfig: unknown leg `{}` (expected commission/spread/slippage/carry)", key));
        }
        const Json::Object* members = leg.object();
        // One member is not enough, as {"default": ...} has one too: its key must name a model.
        // {"fixed": ...} then becomes {"default": {"fixed": ...}}.
        const bool is_model = members && members->size() == 1 && names_model(members->begin()->first);
        legs.emplace(key, is_model ? Json(Json::Object{{"default", leg}}) : leg);
    }
    return legs;
}

}  // namespace torvex
