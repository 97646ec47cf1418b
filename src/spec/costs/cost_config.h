// Which trading costs apply where, as a document says it: for each kind of cost a default model, and others for
// one symbol, for one bar interval, or for one symbol at one interval.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "wallet/costs/trading_costs.h"

namespace torvex {

template <class Model>
struct ScopedEntry {
    std::string symbol, freq;
    Model model;

    static constexpr const char* name = "struct ScopedEntry";
    static constexpr auto fields() {
        return std::tuple{state("symbol", &ScopedEntry::symbol), state("freq", &ScopedEntry::freq),
                          state("model", &ScopedEntry::model)};
    }
};

template <class Model>
struct LegConfig {
    std::optional<Model> default_model;
    std::map<std::string, Model, std::less<>> by_symbol, by_interval;
    std::vector<ScopedEntry<Model>> scoped;  // the last that matches holds

    static constexpr const char* name = "struct LegConfig";
    static constexpr auto fields() {
        return std::tuple{
            defaulted("default", &LegConfig::default_model), defaulted("by_symbol", &LegConfig::by_symbol),
            defaulted("by_interval", &LegConfig::by_interval), defaulted("scoped", &LegConfig::scoped)};
    }

    Model resolve(std::string_view symbol, std::optional<std::string_view> interval) const;
};

struct CostConfig {
    LegConfig<CommissionModel> commission;
    LegConfig<SpreadModel> spread;
    LegConfig<SlippageModel> slippage;
    LegConfig<CarryModel> carry;
    Json meta;  // the author's own notes

    static constexpr const char* name = "struct CostConfig";
    static constexpr auto fields() {
        return std::tuple{defaulted("commission", &CostConfig::commission),
                          defaulted("spread", &CostConfig::spread),
                          defaulted("slippage", &CostConfig::slippage), defaulted("carry", &CostConfig::carry),
                          defaulted("meta", &CostConfig::meta)};
    }

    // The costs of a symbol, on bars of the interval where one is given. Both are texts here: 60m is not 1h.
    TradingCosts resolve(std::string_view symbol, std::optional<std::string_view> interval = {}) const;
};

// The document that a dictionary stands for. In a dictionary a leg may be a single model, which is its default:
// {"commission": {"fixed": {"amount": 1}}}.
Result<Json> normalize_cost_dict(const Json& dictionary);

}  // namespace torvex
