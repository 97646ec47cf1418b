#include "python/src/wallet/wallet_methods.h"

namespace torvex::python::on_account {
namespace {

template <Submission (Wallet::*submit)(const Symbol&, double, Size)>
Submission set_leg(Wallet& wallet, Arguments& arguments) {
    const auto symbol = arguments.take<Symbol>();
    const auto trigger = arguments.take<double>();
    const auto size = arguments.take<std::optional<Size>>();
    return (wallet.*submit)(symbol, trigger, size.value_or(Size::position_fraction(1.0)));
}

}  // namespace

std::vector<Fill> update(Wallet& wallet, Arguments& arguments) {
    const auto symbol = arguments.take<Symbol>();
    return wallet.update(symbol, coerce_bar(arguments.take_object()));
}

Submission set(Wallet& wallet, Arguments& arguments) {
    const auto symbol = arguments.take<Symbol>();
    const Side side = parse_side(arguments.take<std::string_view>());
    return wallet.set(symbol, side, coerce_size(arguments.take_object()));
}
Submission set_position(Wallet& wallet, Arguments& arguments) {
    const auto symbol = arguments.take<Symbol>();
    return wallet.set_position({symbol, arguments.take<double>()});
}
Submission close(Wallet& wallet, Arguments& arguments) { return wallet.close(arguments.take<Symbol>()); }
Submission set_stop(Wallet& wallet, Arguments& arguments) {
    return set_leg<&Wallet::set_stop>(wallet, arguments);
}
Submission set_take_profit(Wallet& wallet, Arguments& arguments) {
    return set_leg<&Wallet::set_take_profit>(wallet, arguments);
}
Submission set_limit(Wallet& wallet, Arguments& arguments) {
    const auto symbol = arguments.take<Symbol>();
    const auto side_text = arguments.take<std::string_view>();
    PyObject* size = arguments.take_object();
    const auto limit = arguments.take<double>();
    const Side side = parse_side(side_text);
    return wallet.set_limit(symbol, side, coerce_size(size), limit);
}

Refusable cancel(Wallet& wallet, Arguments& arguments) {
    return wallet.cancel({arguments.take<std::uint64_t>()});
}
Refusable cancel_limit(Wallet& wallet, Arguments& arguments) {
    return wallet.cancel_limit(arguments.take<Symbol>());
}
Refusable cancel_protective(Wallet& wallet, Arguments& arguments) {
    return wallet.cancel_protective(arguments.take<Symbol>());
}

std::vector<Fill> poll_fills(Wallet& wallet, Arguments&) { return wallet.poll_fills(); }

double position(const Wallet& wallet, Arguments& arguments) {
    return wallet.position(arguments.take<Symbol>()).units;
}
std::optional<double> price(const Wallet& wallet, Arguments& arguments) {
    return wallet.price(arguments.take<Symbol>());
}
std::optional<double> leverage(const Wallet& wallet, Arguments& arguments) {
    return wallet.leverage(arguments.take<Symbol>());
}

}  // namespace torvex::python::on_account
