#include "python/src/toolkit/json.h"
#include "python/src/wallet/account_classes.h"

namespace torvex::python {
namespace {

constexpr const char* kAdvice =
    "a commission of 0.1 % is `{\"commission\": {\"percentage\": {\"rate\": 0.001}}}`, and "
    "`help(TradingCostsConfig)` names all models";

CostConfig read_dict(PyObject* dict, std::string_view place) {
    CostConfig config;
    // A rate that is not finite becomes a text, which no rate reads: left out, it would trade for free.
    const Json written = py_to_json(dict, [](double real) { return save(real); });
    const Json document = value_or_raise(normalize_cost_dict(written));
    if (const Status status = load(document, config, Reading::document); !status) {
        raise_with_notes(error_class(ErrorClass::SpecError), fill("{}: {}", place, status.error().text()),
                         {kAdvice});
    }
    return config;
}

CostConfig make(Arguments& arguments) {
    PyObject* mapping = arguments.take_object();
    return mapping == Py_None ? CostConfig() : read_dict(mapping, "invalid TradingCostsConfig");
}

std::string write(const CostConfig& config) {
    std::size_t overrides = 0;
    bool has_default = false;
    const auto count = [&](const auto& leg) {
        overrides += leg.by_symbol.size() + leg.by_interval.size() + leg.scoped.size();
        has_default |= leg.default_model.has_value();
    };
    count(config.commission);
    count(config.spread);
    count(config.slippage);
    count(config.carry);
    if (overrides == 0 && !has_default) return "TradingCostsConfig(<zero-cost>)";
    return fill("TradingCostsConfig(scoped={}, defaults={})", overrides, has_default ? "true" : "false");
}

}  // namespace

CostConfig coerce_cost_config(PyObject* value) {
    if (value == Py_None) return {};
    if (is_instance<CostConfig>(value)) return *Shared<CostConfig>(value);
    return read_dict(value, "invalid `costs=` dict");
}

template <>
const ClassRow& class_row<CostConfig>() {
    static const ClassRow row = {
        .name = "TradingCostsConfig",
        .doc =
            "What trading costs, read once and used for any number of wallets and runs.\n\n"
            "The dict has up to four legs: `commission`, `spread`, `slippage` and `carry`. A leg is one model,\n"
            "or a dict of the `default` model and those for some symbols and bar intervals:\n\n"
            "    TradingCostsConfig({\n"
            "        \"commission\": {\"percentage\": {\"rate\": 0.001}},\n"
            "        \"spread\": {\"default\": {\"bps\": {\"bps\": 2}},\n"
            "                   \"by_symbol\": {\"BTC\": \"none\"}},\n"
            "    })\n\n"
            "These are the models and their fields, beside \"none\". Rates are fractions:\n\n"
            "- commission: percentage {rate}, fixed {amount}, per_unit {rate}, composite {parts}, max {lhs, rhs}\n"
            "- spread, of which a trade pays half: bps {bps}, absolute {amount}\n"
            "- slippage: bps {bps}, volume_participation {coefficient, exponent}. Stops and take-profits slip 1.5 times\n"
            "  as far, or as a `stop_multiplier` says, and limits not at all.\n"
            "- carry: annual {rate, long, short}, funding {column}, both {all of these}. Funding rates are read from the\n"
            "  bars' overlay column \"funding_rate\", unless `column` names another.",
        .constructor = constructor<"mapping=None", make>(),
        .slots = {repr<write>()},
    };
    return row;
}

}  // namespace torvex::python
