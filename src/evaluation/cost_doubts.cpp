/*
 * Looks for costs that would charge something else than the caller probably meant, and words a
 * sentence for each case. odd_costs puts a begun run before five finders, which read the costs of
 * its wallet and find nothing without one. doubts_about_costs and doubts_about_intervals judge the
 * configured costs against the series of markets instead. A finder tells at most one doubt, about
 * the first case it meets, so that one mistake repeated over many symbols is told once.
 */
#include "evaluation/cost_doubts.h"

#include <algorithm>

#include "base/text.h"
#include "evaluation/outcome_doubts.h"

namespace torvex {
namespace {

using Names = std::vector<std::string>;
// The separator closes one pair of backquotes and opens the next: two names become `GOLD`, `OIL`.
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
        // A symbol that the strategy leaves alone may lack costs, since nothing is charged on it
        // anyway.
        const bool is_free = run.strategy.trades(carried.symbol) && !costs.find(carried.symbol);
        if (is_free) free.push_back(carried.symbol.str());
    }
    // Either list alone can be meant. Together they suggest a name that was written differently in
    // the costs and in the bars.
    if (without_bars.empty() || free.empty()) return {};
    return {
        fill("the wallet has costs for {}, which the bars never carry, and none for {}: that trades for free",
             listed(without_bars), listed(free))};
}

// What a purchase of one unit slips, on a bar with so much volume.
double slip_of(const SlippageModel& slippage, double price, double volume) {
    // Open, high, low and close are the same, so the bar has no range, and for a given model and
    // price just the volume can change the result.
    const Candle bar{price, price, price, price, volume};
    return slippage.adjust(price, 1.0, Side::buy, OrderKind::market, bar) - price;
}
bool goes_by_volume(const SlippageModel& slippage) {
    // The volumes lie a million times apart. A model that ignores volume computes the same number
    // twice, so the exact comparison needs no tolerance.
    return slip_of(slippage, 1.0, 1.0) != slip_of(slippage, 1.0, 1e6);
}

// One percent of each trade is dear already.
Doubts commission_in_percent(const BegunRun& run) {
    if (!run.wallet) return {};
    constexpr double traded = 1e6, dear = 0.05;
    for (const auto& [symbol, model] : run.wallet->costs()) {
        // The large amount makes a fixed fee vanish: 10 on 1e6 is a share of 0.00001. A rate of
        // 0.1 stays 0.1 and is told as 10 %.
        const double share = model.commission.commission(traded, 1.0) / traded;
        if (share < dear) continue;
        return {fill("a commission takes {} % of each trade in {}: its rate is a fraction, and 0.1 % is 0.001",
                     100.0 * share, symbol.str())};
    }
    return {};
}

// A basis point is a hundredth of a percent, and no market has a spread of a hundredth of that. An amount in money is another
// share of each price.
Doubts hardly_any_costs(const BegunRun& run) {
    if (!run.wallet) return {};
    constexpr double least = 1e-6;
    const auto find = [](const char* name, const Symbol& symbol, auto cost_at) -> Doubts {
        const double share = cost_at(1.0);
        // A share of the price costs 1024 times as much at 1024 times the price. A fixed amount of
        // 1e-6 does not: it is a share of 1e-6 at a price of 1, but of about 1e-9 at 1024, and
        // raises no doubt. Dividing by a power of two adds no rounding of its own.
        const bool is_share = std::fabs(cost_at(1024.0) / 1024.0 - share) <= 1e-6 * share;
        // As shares, 5 basis points are 5e-4 and pass, while 0.0005 of them are 5e-8 and are told.
        // A cost of exactly zero is taken as meant.
        if (!(0.0 < share && share <= least) || !is_share) return {};
        // The namespace is needed: the std::string argument brings std::fill into the lookup, and
        // that fits two character pointers better.
        return {torvex::fill(
            "the {} of {} is next to nothing: `bps` counts hundredths of a percent, and 0.05 % is 5", name,
            symbol.str())};
    };
    for (const auto& [symbol, costs] : run.wallet->costs()) {
        // half_spread is what one side pays, and the message speaks of the whole spread.
        const auto spread = [&](double price) { return 2.0 * costs.spread.half_spread(price); };
        const auto slippage = [&](double price) { return slip_of(costs.slippage, price, 1.0); };
        Doubts told = find("spread", symbol, spread);
        // Slippage by volume would be measured here on a made-up volume of 1, which tells nothing
        // about the real bars.
        if (told.empty() && !goes_by_volume(costs.slippage)) told = find("slippage", symbol, slippage);
        if (!told.empty()) return told;
    }
    return {};
}

Doubts untimed_costs(const BegunRun& run) {
    // With the length of a bar given in the settings, yearly rates can be charged without any
    // times.
    if (!run.wallet || run.wallet->settings().bar_year_fraction) return {};
    const bool has_annual_rates = std::ranges::any_of(run.wallet->costs(), [](const auto& entry) {
        const CarryModel& carry = entry.second.carry;
        // A composite counts as having a yearly rate without a look at its parts.
        return std::holds_alternative<AnnualRate>(carry) || std::holds_alternative<CompositeCarry>(carry);
    });
    if (!has_annual_rates && run.wallet->settings().margin_rate == 0.0) return {};
    if (carried_beside_prices(run.market.bars()) & kReadsTime) return {};
    return {
        "the wallet charges by the year for what is held or borrowed, and the bars have no times: it charges nothing. "
        "The dates of a frame are not read. An `Atom` can have its time, and `PaperWallet(10_000.0, bar_freq=\"1d\")` knows how long each bar is"};
}

// A volume of NaN fails the comparison and counts as none.
bool has_volume(const Atom& atom) { return atom.candle && atom.candle->volume > 0.0; }
bool has_rate(const Atom& atom, std::string_view column) {
    const OverlayValue* cell = atom.overlays ? atom.overlays->get_by_key(column) : nullptr;
    const double* rate = cell ? std::get_if<double>(cell) : nullptr;
    // A rate of 0.0 counts, since the bar does tell it. A missing column, a cell of another type,
    // NaN and infinity do not.
    return rate && std::isfinite(*rate);
}

// One matching entry ends the search, whichever stream of the symbol it belongs to. Without a
// match all bars are walked.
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
    // A frame is judged at any length, other bars from 20 on: 19 bars without a rate prove nothing
    // yet.
    if (!run.wallet || (!run.of_frame && run.market.bars().size() < some)) return {};
    for (const auto& [symbol, stream] : run.market.series()) {
        const TradingCosts* costs = run.wallet->costs().find(symbol);
        if (!costs || !run.strategy.trades(symbol)) continue;
        const std::optional<std::string_view> column = costs->carry.column();
        // A carry that names no column asks nothing of the bars and is passed over.
        if (column && !has_any_bar(run, symbol, [&](const Atom& atom) { return has_rate(atom, *column); })) {
            return {fill(
                "the funding of {} is read from the column `{}`, and its bars have none: nobody pays it. An `Atom` can "
                "have it, which documents and portfolios take",
                symbol.str(), *column)};
        }
        // A frame already knows whether it has volumes, which spares the walk through its bars.
        const bool is_told = run.of_frame ? run.of_frame->have_volume : has_any_bar(run, symbol, has_volume);
        if (!is_told && goes_by_volume(costs->slippage))
            return {fill("the slippage of {} goes by volume, and its bars have none: there is no slippage",
                         symbol.str())};
    }
    return {};
}

// Each kind of model begins with the one that costs nothing.
template <class Model>
bool is_free(const std::optional<Model>& model) {
    // This rests on the order of the alternatives in each model: one put in front of the free one
    // would itself be taken for free.
    return !model || model->index() == 0;
}

// Whether a symbol has costs on bars of some intervals, and none where theirs is not known.
template <class Model>
bool is_by_interval(const LegConfig<Model>& leg, const std::string& symbol) {
    const bool has_intervals =
        !leg.by_interval.empty() || std::ranges::count(leg.scoped, symbol, &ScopedEntry<Model>::symbol) > 0;
    // Costs that are bound to an interval can't be found for bars without one; a default or an
    // entry for the symbol alone can. So a rate for GOLD at 1h and nothing else gives true for
    // GOLD. An entry for the symbol counts even where its model is free, as that was chosen.
    return has_intervals && is_free(leg.default_model) && !leg.by_symbol.contains(symbol);
}

// The legs hold models of different types, so no loop can run over them; `look` has to be generic
// and is compiled for each. A new kind of cost must be added here to be looked at by the finders
// below.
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
        // The check of `doubts` comes first because this runs once for each leg, and the first leg
        // at fault speaks for all. One symbol that the series do carry is enough to show that the
        // names are right.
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
    // A rate of 0.1 % gives 0.001 and 0.01, exactly ten times as much but for rounding, which the
    // tolerance absorbs. A fixed fee of 1 gives 1 both times, 9 away from tenfold.
    const double small = costs.commission.commission(1.0, 1.0), large = costs.commission.commission(10.0, 10.0);
    return std::fabs(large - 10.0 * small) > 1e-9 * large || goes_by_volume(costs.slippage);
}

// Few ask for the account that a search has unless it is told otherwise.
Doubts small_amounts(const AccountSettings& account, const Market& market) {
    // Cash that differs from the default was chosen by the caller, and his choice is not
    // questioned.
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
    // The doubts are told in this order. The finders share one signature, without which the list
    // would have no common type.
    for (const auto find :
         {misnamed_costs, commission_in_percent, hardly_any_costs, untimed_costs, untold_costs}) {
        std::ranges::move(find(run), std::back_inserter(doubts));
    }
    return doubts;
}

Doubts doubts_about_intervals(const CostConfig& costs, std::span<const Market::Series> series,
                              std::string_view advice) {
    Doubts doubts;
    each_leg(costs, [&](const char* name, const auto& leg) {
        const auto costs_nothing = [&](const Market::Series& bars) {
            // A series with a known interval is left out, even if no cost is set for that
            // interval.
            return !bars.stream && is_by_interval(leg, bars.symbol.str());
        };
        const auto free = std::ranges::find_if(series, costs_nothing);
        // As in unnamed_series, one sentence is enough for all legs.
        if (free == series.end() || !doubts.empty()) return;
        doubts.push_back(fill(
            "the {} of {} is set for some intervals of bars alone, and that of its own is not known: none is charged. {}",
            name, free->symbol.str(), advice));
    });
    return doubts;
}

Doubts doubts_about_costs(const AccountSettings& account, std::span<const Market* const> markets) {
    std::vector<Market::Series> series;
    // The series of all markets are put together first, because a cost is well named if any one of
    // them carries its symbol.
    for (const Market* market : markets) std::ranges::copy(market->series(), std::back_inserter(series));
    // Only the first market is asked about amounts, so the list must not be empty.
    Doubts doubts = small_amounts(account, *markets.front());
    std::ranges::move(unnamed_series(account.costs, series), std::back_inserter(doubts));
    std::ranges::move(
        doubts_about_intervals(account.costs, series, "Bars tell it as `{(\"GOLD\", \"1h\"): candle}`"),
        std::back_inserter(doubts));
    return doubts;
}

}  // namespace torvex
