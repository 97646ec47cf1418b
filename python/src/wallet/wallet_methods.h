// The Python methods and properties that every class of accounts has.
#pragma once

#include "python/src/toolkit/lock.h"
#include "python/src/wallet/account_classes.h"

namespace torvex::python {

// Lets other threads go on while a venue takes its time to answer.
template <class Action>
auto unlocked(Action action) {
    const LockReleased released;
    return action();
}

// What the methods do on any account. Each reads its arguments before it touches the account.
namespace on_account {

std::vector<Fill> feed(Wallet& wallet, std::span<const SymbolBar> bars, std::span<const SymbolAtom> atoms = {});
std::vector<Fill> update(Wallet& wallet, Arguments& arguments);
Submission set(Wallet& wallet, Arguments& arguments);
Submission set_position(Wallet& wallet, Arguments& arguments);
Submission close(Wallet& wallet, Arguments& arguments);
Submission set_stop(Wallet& wallet, Arguments& arguments);
Submission set_take_profit(Wallet& wallet, Arguments& arguments);
Submission set_limit(Wallet& wallet, Arguments& arguments);
void cancel(Wallet& wallet, Arguments& arguments);
void cancel_limit(Wallet& wallet, Arguments& arguments);
void cancel_protective(Wallet& wallet, Arguments& arguments);
std::vector<Fill> poll_fills(Wallet& wallet, Arguments& arguments);
void restore_state(Wallet& wallet, Arguments& arguments);

double position(const Wallet& wallet, Arguments& arguments);
std::optional<double> price(const Wallet& wallet, Arguments& arguments);
std::optional<double> leverage(const Wallet& wallet, Arguments& arguments);
std::string snapshot_state(const Wallet& wallet, Arguments& arguments);

}  // namespace on_account

// The same as functions of one class.
template <class W, auto function>
auto change(W& wallet, Arguments& arguments) {
    return function(wallet, arguments);
}
template <class W, auto function>
auto ask(const W& wallet, Arguments& arguments) {
    return function(wallet, arguments);
}
template <class W, auto figure>
auto read(const W& wallet) {
    return std::invoke(figure, static_cast<const Wallet&>(wallet));
}

// The methods, after those that the class has alone.
template <class W>
std::vector<Callable> wallet_methods(std::vector<Callable> own) {
    using namespace on_account;
    own.insert(
        own.end(),
        {
            method<"update", "symbol, bar", change<W, update>>(
                "Feed one bar: an `Atom`, a `Candle` or a price. Gives the orders that filled on it.\n\n"
                "Symbols that quote together belong in one `advance`, where there is one: an account pays interest\n"
                "for each call."),
            method<"set", "symbol, side, size", change<W, set>>(
                "Target a position of `size` on this side, at the next open. It says what is held then, whatever is held\n"
                "now: with 5 units, `set(\"A\", \"sell\", 2)` ends at -2, and `set_position(\"A\", 3)` sells 2. Only\n"
                "`Size.funds_frac` adds to what the side holds. A number alone is units: `Size.value_frac(0.5)` is half the\n"
                "account."),
            method<"set_position", "symbol, target", change<W, set_position>>(
                "Target a position in signed units, at the next open."),
            method<"close", "symbol", change<W, close>>("Target no position."),
            method<"set_stop", "symbol, trigger, size=None", change<W, set_stop>>(
                "Rest a stop for the position, or for the part that `size` says."),
            method<"set_take_profit", "symbol, trigger, size=None", change<W, set_take_profit>>(
                "Rest a take-profit for the position, or for the part that `size` says."),
            method<"set_limit", "symbol, side, size, limit", change<W, set_limit>>(
                "Target a position of `size` on this side, once it trades at `limit` or better."),
            method<"cancel", "id", change<W, cancel>>(
                "Drop the working order with this id. An unknown id does nothing."),
            method<"cancel_limit", "symbol", change<W, cancel_limit>>("Drop the symbol's limit order."),
            method<"cancel_protective", "symbol", change<W, cancel_protective>>(
                "Drop the symbol's stop and take-profit."),
            method<"poll_fills", "", change<W, poll_fills>>("The fills that no bar reported: none on paper."),
            method<"snapshot_state", "", ask<W, snapshot_state>>(
                "The account as JSON text, with its working orders and without settings, costs, logs and keys."),
            method<"restore_state", "state", change<W, restore_state>>(
                "Continue from the text of `snapshot_state`. A refused text changes nothing."),
            method<"position", "symbol", ask<W, position>>(
                "The units held, negative for a short. Of a real account it is what was read last: 0 until\n"
                "`refresh_account()` or a run has read it."),
            method<"price", "symbol", ask<W, price>>("The last close that was fed, or None."),
            method<"leverage", "symbol", ask<W, leverage>>(
                "The exposure allowed, as a multiple of equity; None where the account does not say."),
        });
    return own;
}

template <class W>
std::vector<Property> wallet_properties(std::vector<Property> own) {
    own.insert(
        own.end(),
        {
            property<read<W, &Wallet::funds>>("funds", "The cash; negative where some is borrowed."),
            property<read<W, &Wallet::equity>>(
                "equity",
                "The cash and every position at its last close. Of a real account it is what was read\n"
                "last: 0 until `refresh_account()` or a run has read it."),
            property<read<W, &Wallet::can_short>>("can_short", "Whether a position can be negative."),
            property<read<W, &Wallet::quote_ccy>>("quote_ccy", "The name of the cash, or None."),
            property<read<W, &Wallet::data_sources>>(
                "data_sources", "Whose data the account's symbols are named after; empty where any will do."),
        });
    return own;
}

}  // namespace torvex::python
