// Trade, and the functions over fills and trades.
#include "metrics/trades.h"

#include "python/src/metrics/metric_classes.h"
#include "python/src/report/report_classes.h"
#include "python/src/wallet/account_classes.h"

namespace torvex::python {
namespace {

std::string_view side(const Trade& trade) { return side_name(trade.side); }
std::string write(const Trade& trade) {
    return fill(
        "Trade(entry_bar={}, exit_bar={}, side='{}', units={}, entry_price={}, exit_price={}, pnl={}, "
        "return_ratio={})",
        trade.entry_bar, trade.exit_bar, side(trade), trade.units, trade.entry_price, trade.exit_price,
        trade.pnl, trade.return_ratio);
}
Ref reduce(const Trade& trade) {
    return rebuilt_in("torvex.metrics", "_rebuild_trade", trade.entry_bar, trade.exit_bar, side(trade),
                      trade.units, trade.entry_price, trade.exit_price, trade.pnl, trade.return_ratio);
}
Trade rebuild(Arguments& arguments) {
    Trade trade;
    trade.entry_bar = arguments.take<std::uint64_t>();
    trade.exit_bar = arguments.take<std::uint64_t>();
    const auto side = arguments.take<std::string_view>();
    trade.units = arguments.take<double>();
    trade.entry_price = arguments.take<double>();
    trade.exit_price = arguments.take<double>();
    trade.pnl = arguments.take<double>();
    trade.return_ratio = arguments.take<double>();
    trade.side = parse_side(side);
    return trade;
}

std::vector<Trade> reconstruct_trades(Arguments& arguments) {
    return Blotter(arguments.take<std::vector<BarFill>>()).trades;
}
double exposure_ratio(Arguments& arguments) {
    const auto fills = arguments.take<std::vector<BarFill>>();
    const auto bars = arguments.take<std::uint64_t>();
    return share_of(static_cast<double>(Blotter(fills, bars).exposed_bars), bars);
}

template <auto number>
auto of_trades(Arguments& arguments) {
    return (Trades(arguments.take<std::vector<Trade>>()).*number)();
}

}  // namespace

template <>
const ClassRow& class_row<Trade>() {
    static const ClassRow row = {
        .name = "Trade",
        .doc =
            "A closed round trip: a position, or a part of one, from its opening to the fill that closed it.\n"
            "`reconstruct_trades` finds them among fills.",
        .methods = {method<"__reduce__", "", reduce>("How pickle rebuilds the trade.")},
        .properties =
            {property<&Trade::entry_bar>("entry_bar", "Bar index at which the leg was opened."),
             property<&Trade::exit_bar>("exit_bar", "Bar index at which the leg was closed."),
             property<side>("side", "\"buy\" for a long trade, \"sell\" for a short one."),
             property<&Trade::units>("units", "The magnitude of the closed leg, in instrument units."),
             property<&Trade::entry_price>("entry_price", "Volume-weighted average price of the opening leg."),
             property<&Trade::exit_price>("exit_price", "Fill price of the closing leg."),
             property<&Trade::pnl>("pnl", "Realized PnL in reference (quote) currency."),
             property<&Trade::return_ratio>(
                 "return_ratio", "PnL as a fraction of the entry notional (`pnl / (entry_price * units)`)."),
             property<&Trade::bars_held>("bars_held",
                                         "Bar count from entry to exit — `exit_bar - entry_bar`.")},
        .slots = {repr<write>()},
        .module = "torvex.metrics",
        .advice = "`metrics.reconstruct_trades` finds the trades among fills",
    };
    return row;
}

Functions trade_functions() {
    return {
        function<"_rebuild_trade",
                 "entry_bar, exit_bar, side, units, entry_price, exit_price, pnl, return_ratio", rebuild>(
            "How pickle rebuilds a `Trade`."),
        function<"reconstruct_trades", "fills", reconstruct_trades>(
            "The `Trade`s that the fills closed, in the order of closing. Each symbol has one position, whose entry\n"
            "price is the mean of what its units cost; a part that is sold leaves the rest as it was. Commissions\n"
            "are not counted."),
        function<"exposure_ratio", "fills, total_bars", exposure_ratio>(
            "The share of bars on which a position was open in any symbol, as a fraction of `total_bars`. 0.0 for\n"
            "no bars."),
        function<"total_trades", "trades", of_trades<&Trades::total>>("How many trades there are."),
        function<"winning_trades", "trades", of_trades<&Trades::wins>>("How many trades made money."),
        function<"losing_trades", "trades", of_trades<&Trades::losses>>("How many trades lost money."),
        function<"flat_trades", "trades", of_trades<&Trades::flat>>("How many trades made exactly nothing."),
        function<"long_trades", "trades", of_trades<&Trades::longs>>("How many trades were long."),
        function<"short_trades", "trades", of_trades<&Trades::shorts>>("How many trades were short."),
        function<"max_consecutive_wins", "trades", of_trades<&Trades::consecutive_wins>>(
            "The most trades in a row that made money. A flat trade ends a row."),
        function<"max_consecutive_losses", "trades", of_trades<&Trades::consecutive_losses>>(
            "The most trades in a row that lost money. A flat trade ends a row."),
        function<"win_rate", "trades", of_trades<&Trades::win_rate>>(
            "The share of trades that made money, as a fraction of all. None for no trades."),
        function<"profit_factor", "trades", of_trades<&Trades::profit_factor>>(
            "What the winning trades made, over what the losing ones lost. None where none lost."),
        function<"payoff_ratio", "trades", of_trades<&Trades::payoff_ratio>>(
            "The average win over the average loss, without its sign. None where there is either none."),
        function<"expectancy", "trades", of_trades<&Trades::expectancy>>(
            "The mean PnL of a trade, in quote currency. None for no trades."),
        function<"kelly_fraction", "trades", of_trades<&Trades::kelly_fraction>>(
            "The share of the account that grows it fastest when it is staked on each trade: p - (1 - p) / b, with\n"
            "`win_rate` p and `payoff_ratio` b. Negative where a stake loses on average. None where b is."),
        function<"average_win", "trades", of_trades<&Trades::average_win>>(
            "The mean PnL of the winning trades, in quote currency. None where none won."),
        function<"average_loss", "trades", of_trades<&Trades::average_loss>>(
            "The mean PnL of the losing trades, in quote currency: a negative number. None where none lost."),
        function<"largest_win", "trades", of_trades<&Trades::largest_win>>(
            "The largest PnL, in quote currency. None where no trade won."),
        function<"largest_loss", "trades", of_trades<&Trades::largest_loss>>(
            "The most negative PnL, in quote currency. None where no trade lost."),
        function<"average_trade_return", "trades", of_trades<&Trades::average_return>>(
            "The mean `return_ratio` of the trades, as a fraction. None for no trades."),
        function<"average_bars_held", "trades", of_trades<&Trades::average_bars>>(
            "The mean number of bars from entry to exit. None for no trades."),
        function<"min_bars_held", "trades", of_trades<&Trades::min_bars>>(
            "The fewest bars from entry to exit. None for no trades."),
        function<"max_bars_held", "trades", of_trades<&Trades::max_bars>>(
            "The most bars from entry to exit. None for no trades."),
    };
}

}  // namespace torvex::python
