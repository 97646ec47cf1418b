#include "python/src/classes/market.h"
#include "python/src/wallet/account_classes.h"

namespace torvex::python {

Candle coerce_bar(PyObject* value) {
    if (is_instance<Candle>(value)) return *Shared<Candle>(value);
    const auto price = From<double>::convert(value);
    return {price, price, price, price, 0.0};
}

void GivenBars::add(const Symbol& symbol, PyObject* value) {
    if (!is_instance<Atom>(value)) return bars.push_back({symbol, coerce_bar(value)});
    const Atom& atom = atoms.emplace_back(symbol, *Shared<Atom>(value)).second;
    if (atom.has_price()) bars.push_back({symbol, *atom.candle});
}

Side parse_side(std::string_view text) {
    const std::string word = lower_case(text);
    if (word == "buy" || word == "long") return Side::buy;
    if (word == "sell" || word == "short") return Side::sell;
    raise(PyExc_ValueError, "side must be 'buy' or 'sell'");
}

OrderKind parse_kind(std::string_view text) {
    using enum OrderKind;
    const std::string word = lower_case(text);
    for (const OrderKind kind : {market, stop, take_profit, limit, liquidation}) {
        if (word == torvex::text(kind)) return kind;
    }
    raise(PyExc_ValueError, "kind must be 'market', 'stop', 'take_profit', 'limit' or 'liquidation'");
}

Size amount_of(const Size& size) {
    if (size.number < 0.0)
        raise(PyExc_ValueError, fill("a size is never negative, got {}: the side says which way", size.number));
    return size;
}

Size coerce_size(PyObject* value) {
    if (is_instance<Size>(value)) return amount_of(*Shared<Size>(value));
    if (const auto units = converted<double>(value)) return amount_of(Size::units(*units));
    raise(PyExc_TypeError, "size must be a number of units or a Size");
}

}  // namespace torvex::python
