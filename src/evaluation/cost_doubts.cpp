#include "evaluation/cost_doubts.h"

#include <algorithm>

#include "base/text.h"
#include "evaluation/outcome_doubts.h"

namespace torvex {
namespace {

using Names = std::vector<std::string>;
std::string listed(const Names& symbols) { return "`" + joined(symbols, "`, `") + "`"; }

// A wallet can have costs for more symbols than a run has. It is odd where the run trades some that they leave out.
Doubts misnamed_costs(const BegunRun& run) {
    if (!run.wallet) return {};
    const SymbolTable<TradingCosts>& costs = run.wallet->costs();
    const std::span<const Market::Series> series = run.market.series();
    Names without_bars, free;
    for (const auto& [symbol, model] : costs) {
        if (!std::ranges::count(series, symbol, &Market::Series::symbol)) without_bars.push_back(symbol.str());
    }
    for (const Market::Series& carried : series) {
        const bool is_free = run.strategy.trades(carried.symbol) && !costs.find(carried.symbol);
        if (is_free) free.push_back(carried.symbol.str());
    }
    if (without_bars.empty() || free.empty()) return {};
    return {
        fill("the wallet has costs for {}, which the bars never carry, and none for {}: that trades for free",
             listed(without_bars), listed(free))};
}

// One percent of each trade is dear already.
Doubts commission_in_percent(const BegunRun& run) {
    if (!run.wallet) return {};
    constexpr double traded = 1e6, dear = 0.05;
    for (const auto& [symbol, model] : run.wallet->costs()) {
        const double share = model.commission.commission(traded, 1.0) / traded;
        if (share < dear) continue;
        return {fill("a commission takes {} % of each trade in {}: its rate is a fraction, and 0.1 % is 0.001",
                     100.0 * share, symbol.str())};
    }
    return {};
}

Doubts untimed_costs(const BegunRun& run) {
    if (!run.wallet || run.wallet->settings().bar_year_fraction) return {};
    const bool has_annual_rates = std::ranges::any_of(run.wallet->costs(), [](const auto& entry) {
        const CarryModel& carry = entry.second.carry;
        return std::holds_alternative<AnnualRate>(carry) || std::holds_alternative<CompositeCarry>(carry);
    });
    if (!has_annual_rates && run.wallet->settings().margin_rate == 0.0) return {};
    if (carried_beside_prices(run.market.bars()) & kReadsTime) return {};
    return {
        "the wallet charges by the year for what is held or borrowed, and the bars have no times: it charges nothing. "
        "The dates of a frame are not read. An `Atom` can have its time, and `PaperWallet(10_000.0, bar_freq=\"1d\")` knows how long each bar is"};
}

bool has_volume(const Atom& atom) { return atom.candle && atom.candle->volume > 0.0; }
bool has_rate(const Atom& atom, std::string_view column) {
    const OverlayValue* cell = atom.overlays ? atom.overlays->get_by_key(column) : nullptr;
    const double* rate = cell ? std::get_if<double>(cell) : nullptr;
    return rate && std::isfinite(*rate);
}

bool has_any_bar(const BegunRun& run, const Symbol& symbol, auto is_it) {
    return std::ranges::any_of(run.market.bars(), [&](const Snapshot& bar) {
        return std::ranges::any_of(bar.entries(), [&](const Snapshot::Entry& entry) {
            return entry.symbol == symbol && is_it(entry.atom);
        });
    });
}

// Some costs are read from the bars, and are nothing where no bar tells them.
Doubts untold_costs(const BegunRun& run) {
    constexpr std::size_t some = 20;  // a rate may come but now and then
    if (!run.wallet || (!run.of_frame && run.market.bars().size() < some)) return {};
    for (const auto& [symbol, stream] : run.market.series()) {
        const TradingCosts* costs = run.wallet->costs().find(symbol);
        if (!costs || !run.strategy.trades(symbol)) continue;
        const std::optional<std::string_view> column = costs->carry.column();
        if (column && !has_any_bar(run, symbol, [&](const Atom& atom) { return has_rate(atom, *column); })) {
            return {fill(
                "the funding of {} is read from the column `{}`, and its bars have none: nobody pays it. An `Atom` can "
                "have it, which documents and portfolios take",
                symbol.str(), *column)};
        }
        const bool goes_by_volume = std::holds_alternative<VolumeParticipationSlippage>(costs->slippage);
        const bool is_told = run.of_frame ? run.of_frame->have_volume : has_any_bar(run, symbol, has_volume);
        if (goes_by_volume && !is_told)
            return {fill("the slippage of {} goes by volume, and its bars have none: there is no slippage",
                         symbol.str())};
    }
    return {};
}

// Whether a symbol has costs on bars of some intervals, and none where theirs is not known.
template <class Model>
bool is_by_interval(const LegConfig<Model>& leg, const std::string& symbol) {
    const bool has_intervals =
        !leg.by_interval.empty() || std::ranges::count(leg.scoped, symbol, &ScopedEntry<Model>::symbol) > 0;
    return has_intervals && !leg.default_model && !leg.by_symbol.contains(symbol);
}

void each_leg(const CostConfig& costs, auto look) {
    look("commission", costs.commission);
    look("spread", costs.spread);
    look("slippage", costs.slippage);
    look("carry", costs.carry);
}

// Costs for symbols alone, none of which is among those that are traded.
Doubts unnamed_series(const CostConfig& costs, std::span<const Market::Series> series) {
    Doubts doubts;
    each_leg(costs, [&](const char* name, const auto& leg) {
        const auto is_named = [&](const Market::Series& bars) {
            return leg.by_symbol.contains(bars.symbol.str());
        };
        const bool has_others = leg.default_model || !leg.by_interval.empty() || !leg.scoped.empty();
        if (!doubts.empty() || has_others || leg.by_symbol.empty() || std::ranges::any_of(series, is_named))
            return;
        doubts.push_back(torvex::fill(
            "the {} is set for `{}`, which the bars never carry, and for nothing else: none is charged", name,
            leg.by_symbol.begin()->first));
    });
    return doubts;
}

// Whether a trade of ten times the size costs another share of it.
bool know_amounts(const TradingCosts& costs) {
    const double small = costs.commission.commission(1.0, 1.0), large = costs.commission.commission(10.0, 10.0);
    return std::fabs(large - 10.0 * small) > 1e-9 * large ||
           std::holds_alternative<VolumeParticipationSlippage>(costs.slippage);
}

// Few ask for the account that a search has unless it is told otherwise.
Doubts small_amounts(const AccountSettings& account, const Market& market) {
    if (account.cash != AccountSettings().cash) return {};
    const SymbolTable<TradingCosts> costs = account.costs_on(market);
    if (std::ranges::none_of(costs, know_amounts, [](const auto& of) { return of.second; })) return {};
    return {fill(
        "the runs begin with {} of cash, and `costs` know amounts: a fixed fee is dear there, and slippage by volume next "
        "to nothing. `cash=10_000.0` begins with more",
        account.cash)};
}

}  // namespace

Doubts odd_costs(const BegunRun& run) {
    Doubts doubts;
    for (const auto find : {misnamed_costs, commission_in_percent, untimed_costs, untold_costs}) {
        std::ranges::move(find(run), std::back_inserter(doubts));
    }
    return doubts;
}

Doubts doubts_about_intervals(const CostConfig& costs, std::span<const Market::Series> series,
                              std::string_view advice) {
    Doubts doubts;
    each_leg(costs, [&](const char* name, const auto& leg) {
        const auto is_free = [&](const Market::Series& bars) {
            return !bars.stream && is_by_interval(leg, bars.symbol.str());
        };
        const auto free = std::ranges::find_if(series, is_free);
        if (free == series.end() || !doubts.empty()) return;
        doubts.push_back(fill(
            "the {} of {} is set for some intervals of bars alone, and that of its own is not known: none is charged. {}",
            name, free->symbol.str(), advice));
    });
    return doubts;
}

Doubts doubts_about_costs(const AccountSettings& account, std::span<const Market* const> markets) {
    std::vector<Market::Series> series;
    for (const Market* market : markets) std::ranges::copy(market->series(), std::back_inserter(series));
    Doubts doubts = small_amounts(account, *markets.front());
    std::ranges::move(unnamed_series(account.costs, series), std::back_inserter(doubts));
    std::ranges::move(
        doubts_about_intervals(account.costs, series, "Bars tell it as `{(\"GOLD\", \"1h\"): candle}`"),
        std::back_inserter(doubts));
    return doubts;
}

}  // namespace torvex
