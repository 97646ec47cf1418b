#include <set>

#include "evaluation/cost_doubts.h"
#include "python/src/classes/market.h"
#include "python/src/wallet/wallet_methods.h"

namespace torvex::python {
namespace {

PaperWallet make(Arguments& arguments) {
    const auto funds = arguments.take<double>();
    PaperSettings settings;
    settings.quote_ccy = arguments.take<std::optional<std::string>>();
    settings.leverage = arguments.take<double>();
    settings.max_gross = arguments.take<std::optional<double>>();
    settings.margin_rate = arguments.take<double>();
    settings.maintenance_margin = arguments.take<std::optional<double>>();
    value_or_raise(settings.check());  // a bad number is reported before a bad cadence
    if (PyObject* cadence = arguments.take_object(); cadence != Py_None) {
        settings.bar_year_fraction = year_fraction(coerce_frequency(cadence));
    }
    return value_or_raise(PaperWallet::create(funds, std::move(settings)));
}

// --- bars -------------------------------------------------------------------------------------------------

std::vector<Fill> advance(PaperWallet& wallet, Arguments& arguments) {
    const auto entries = arguments.take<Entries>();
    GivenBars given;
    while (const Ref entry = next_item(entries.iterator)) {
        given.add(From<Symbol>::convert(PyTuple_GetItem(entry.get(), 0)), PyTuple_GetItem(entry.get(), 1));
    }
    return on_account::feed(wallet, given.bars, given.atoms);
}
void observe(PaperWallet& wallet, Arguments& arguments) {
    const auto symbol = arguments.take<Symbol>();
    wallet.observe(symbol, *arguments.take<Shared<Atom>>());
}

// --- the account ------------------------------------------------------------------------------------------

RefTo<"dict[str, float]"> positions(const PaperWallet& wallet) {
    Ref units_by_symbol = Ref::owned(PyDict_New());
    for (const auto& [symbol, units] : wallet.positions()) {
        checked(PyDict_SetItem(units_by_symbol.get(), to_python(symbol.str()).get(), to_python(units).get()));
    }
    return units_by_symbol;
}
Ref carry_coverage(const PaperWallet& wallet) {
    const CarryCoverage coverage = *wallet.carry_coverage();
    return tuple_of(coverage.wanted, coverage.seen);
}
Refusable adjust_funds(PaperWallet& wallet, Arguments& arguments) {
    return wallet.adjust_funds(arguments.take<double>());
}
template <auto setting>
auto read_setting(const PaperWallet& wallet) {
    return wallet.settings().*setting;
}

// --- costs, saved state and logs --------------------------------------------------------------------------

// Everything is read before the first symbol is given its costs, so that a mistake changes none of them.
void set_costs(PaperWallet& wallet, const std::vector<Symbol>& symbols, Arguments& arguments) {
    const CostConfig config = coerce_cost_config(arguments.take_object());
    std::optional<std::string> interval;
    if (PyObject* freq = arguments.take_object(); freq != Py_None) interval = coerce_stream(freq).str();
    if (!interval) {
        std::vector<Market::Series> series;
        for (const Symbol& symbol : symbols) series.push_back({symbol, {}});
        warn_each(doubts_about_intervals(config, series, "`freq=\"1h\"` tells it"));
    }
    for (const Symbol& symbol : symbols) wallet.set_costs_for(symbol, config.resolve(symbol.str(), interval));
}
void set_costs_for(PaperWallet& wallet, Arguments& arguments) {
    set_costs(wallet, {arguments.take<Symbol>()}, arguments);
}
void set_costs_for_all(PaperWallet& wallet, Arguments& arguments) {
    const auto symbols = arguments.take<std::vector<Symbol>>();
    std::set<Symbol> seen;
    for (const Symbol& symbol : symbols) {
        if (seen.insert(symbol).second) continue;
        raise(PyExc_ValueError,
              fill("set_costs_for_all: symbol {} appears more than once", in_quotes(symbol.str())));
    }
    if (!symbols.empty()) set_costs(wallet, symbols, arguments);
}

std::string write(const PaperWallet& wallet) {
    std::vector<std::string> positions, costs;
    for (const auto& [symbol, units] : wallet.positions())
        positions.push_back(fill("{}: {}", in_quotes(symbol.str()), units));
    for (const auto& [symbol, model] : wallet.costs()) costs.push_back(in_quotes(symbol.str()));
    return fill("PaperWallet(funds={}, positions=", wallet.funds()) + "{" + joined(positions, ", ") +
           fill("}, costs=[{}])", joined(costs, ", "));
}

void set_retention(PaperWallet& wallet, PyObject* entries) {
    wallet.set_retention(argument_as<std::optional<std::uint64_t>>(entries, "entries"));
}

}  // namespace

template <>
const ClassRow& class_row<PaperWallet>() {
    static const ClassRow row = {
        .name = "PaperWallet",
        .doc =
            "A simulated account: cash, positions, working orders and a blotter.\n\n"
            "Feed it each bar first, by `update` or `advance`, and submit only then what follows from that bar. Market orders fill\n"
            "at the open of the next bar; stops, take-profits and limits rest until a bar reaches their level.\n"
            "An order names the position to reach: buying 2 where 2 are held does nothing. One that its bar refuses is gone, and\n"
            "you are warned: units that the next open makes too dear, for example. A share of the account shrinks to fit.\n\n"
            "    wallet = PaperWallet(10_000.0)\n"
            "    wallet.update(\"BTC\", 100.0)\n"
            "    wallet.set(\"BTC\", \"buy\", Size.value_frac(0.5))\n"
            "    filled = wallet.update(\"BTC\", 101.0)\n\n"
            "Trades are free until `set_costs_for` gives them a price.\n\n"
            "`leverage` multiplies orders that are sized as a share of the account, and `max_gross` limits\n"
            "the exposure as a multiple of equity, which is that of `leverage` unless it is given. `margin_rate`\n"
            "is a year's interest on borrowed cash, which needs `bar_freq` where bars carry no time. Below\n"
            "`maintenance_margin`, the ratio of equity to exposure, the account closes everything.\n\n"
            "With `bar_freq=\"1d\"` each bar costs the interest of one day, of which a year has 365.25. A stock has 252 bars a year,\n"
            "so it pays for 252 days; where its bars have times, it pays for weekends as well.",
        .constructor = constructor<"funds, *, quote_ccy=None, leverage=1.0, max_gross=None, margin_rate=0.0, "
                                   "maintenance_margin=None, bar_freq=None",
                                   make>(),
        .methods = wallet_methods<PaperWallet>({
            method<"advance", "bars", advance>(
                "Feed one bar of several symbols, as a dict. Gives the orders that filled on it."),
            method<"observe", "symbol, atom", observe>(
                "Read a symbol's carry rate and time from its atom, before its bar is fed as a candle."),
            method<"adjust_funds", "delta", adjust_funds>(
                "Deposit cash, or withdraw it by a negative `delta`."),
            method<"reset", "", &PaperWallet::reset>(
                "Back to the initial funds, with nothing held or working. Settings and costs stay."),
            method<"orders", "", &PaperWallet::orders>("The filled orders, oldest first."),
            method<"positions", "", positions>("The units held of each symbol, as a new dict."),
            method<"carry_coverage", "", carry_coverage>(
                "On how many bars a carry rate was wanted, and on how many of them there was one."),
            method<"set_costs_for", "symbol, costs, freq=None", set_costs_for>(
                "Charge a symbol's fills by a `TradingCostsConfig` or its dict; None makes them free.\n\n"
                "    wallet.set_costs_for(\"BTC\", {\"commission\": {\"percentage\": {\"rate\": 0.001}}})\n\n"
                "The symbol is that of the bars, letter by letter: costs for \"Gold\" leave \"GOLD\" free. The `repr` of the\n"
                "wallet lists the symbols whose costs were set."),
            method<"set_costs_for_all", "symbols, costs, freq=None", set_costs_for_all>(
                "The same for several symbols: all of them, or none where something is wrong."),
        }),
        .properties = wallet_properties<PaperWallet>({
            absent("buy", "`wallet.set(\"BTC\", \"buy\", 3)` orders 3 units"),
            absent("sell", "`wallet.set(\"BTC\", \"sell\", 3)` orders 3 units"),
            absent("cash", "`funds` is the cash, and `equity` all that the account is worth"),
            property<&PaperWallet::deployment>("deployment", "The constructor's `leverage`."),
            property<read_setting<&PaperSettings::margin_rate>>("margin_rate",
                                                                "A year's interest on borrowed cash."),
            property<read_setting<&PaperSettings::maintenance_margin>>(
                "maintenance_margin", "The ratio of equity to exposure below which all is closed, or None."),
            property<read_setting<&PaperSettings::bar_year_fraction>>(
                "bar_year_fraction", "The part of a year that a bar of `bar_freq` spans, or None."),
            property<&PaperWallet::retention, set_retention>(
                "retention", "How many orders the blotter keeps at least; None keeps them all."),
        }),
        .slots = {repr<write>()},
    };
    return row;
}

}  // namespace torvex::python
