#include <cmath>

#include "python/src/wallet/account_classes.h"

namespace torvex::python {
namespace {

// `Requested` says whether the last argument may be None.
template <class Requested>
Fill make(Arguments& arguments) {
    const auto symbol = arguments.take<Symbol>();
    const auto side = arguments.take<std::string_view>();
    const auto units = arguments.take<double>();
    const auto price = arguments.take<double>();
    const auto kind = arguments.take<std::string_view>();
    const auto id = arguments.take<std::uint64_t>();
    const auto commission = arguments.take<double>();
    const std::optional<double> requested = arguments.take<Requested>();
    return {.symbol = symbol,
            .side = parse_side(side),
            .units = units,
            .price = price,
            .kind = parse_kind(kind),
            .id = {id},
            .commission = commission,
            .requested_units = std::fmax(requested.value_or(units), units)};
}

std::string symbol(const Fill& order) { return order.symbol.str(); }
std::string_view side(const Fill& order) { return side_name(order.side); }
std::string_view kind(const Fill& order) { return text(order.kind); }
std::uint64_t id(const Fill& order) { return order.id.number; }

std::string write(const Fill& order) {
    std::string text = fill("Order(symbol='{}', side='{}', units={}, price={}, kind='{}', id={}", symbol(order),
                            side(order), order.units, order.price, kind(order), id(order));
    if (order.commission != 0.0) text += fill(", commission={}", order.commission);
    if (order.requested_units != order.units) text += fill(", requested_units={}", order.requested_units);
    return text + ")";
}
Ref reduce(const Fill& order) {
    return rebuilt_by("_rebuild_order", symbol(order), side(order), order.units, order.price, kind(order),
                      id(order), order.commission, order.requested_units);
}

}  // namespace

Ref rebuild_order(Arguments& arguments) { return to_python(make<double>(arguments)); }

template <>
const ClassRow& class_row<Fill>() {
    static const ClassRow row = {
        .name = "Order",
        .doc =
            "A filled order. Its `units` are positive; `side` says which way it traded.\n\n"
            "Wallets produce orders, and a stored blotter is turned back into them by hand. Only `symbol`,\n"
            "`side`, `units` and `price` are required:\n\n"
            "    order = Order(\"BTC\", \"buy\", 0.5, 64000.0)\n"
            "    trades = metrics.reconstruct_trades([Fill(bar=0, order=order)])",
        .constructor = constructor<"symbol, side, units, price, *, kind=\"market\", id=0, commission=0.0, "
                                   "requested_units=None",
                                   make<std::optional<double>>>(),
        .methods = {method<"__reduce__", "", reduce>("How pickle rebuilds the order.")},
        .properties = {property<symbol>("symbol", "The asset's name."),
                       property<side>("side", "\"buy\" or \"sell\"."),
                       property<&Fill::units>("units", "How many units traded."),
                       property<&Fill::price>("price", "The price of a unit, after spread and slippage."),
                       property<kind>("kind",
                                      "What made it trade: \"market\", \"stop\", \"take_profit\", \"limit\", "
                                      "or \"liquidation\" where the account closed the position itself."),
                       property<id>("id", "The id of the submission that this fill belongs to."),
                       property<&Fill::commission>("commission", "What was paid for the fill."),
                       property<&Fill::requested_units>(
                           "requested_units", "What would have traded had the account been able to carry it."),
                       property<&Fill::fill_ratio>("fill_ratio", "`units` as a share of `requested_units`."),
                       property<&Fill::signed_units>("signed_units", "`units`, negative for a sell."),
                       property<&Fill::is_materially_fitted>(
                           "is_materially_fitted", "Whether `fill_ratio` is below `MATERIALLY_FITTED`.")},
        .slots = {repr<write>()},
    };
    return row;
}

}  // namespace torvex::python
