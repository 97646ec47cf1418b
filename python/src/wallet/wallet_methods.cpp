#include "python/src/wallet/wallet_methods.h"

#include "python/src/classes/market.h"
#include "python/src/toolkit/interrupt.h"

namespace torvex::python::on_account {
namespace {

bool is_paper(const Wallet& wallet) { return dynamic_cast<const PaperWallet*>(&wallet); }

// What a venue has refused is told with the reason.
Submission explained(const LiveWallet& wallet, std::size_t known_errors, Submission answer) {
    const std::vector<std::string>& errors = wallet.errors();
    if (answer || errors.size() <= known_errors) return answer;
    raise_with_notes(error_class(ErrorClass::WalletError), text(answer.error()), {errors.back()});
}

// Paper answers at once, and would only lose time by it.
auto on(const Wallet& wallet, auto action) {
    const auto* live = dynamic_cast<const LiveWallet*>(&wallet);
    if (!live) return action();
    const std::size_t known_errors = live->errors().size();
    auto result = unlocked(action);
    raise_signals();
    if constexpr (std::is_same_v<decltype(result), Submission>) {
        return explained(*live, known_errors, std::move(result));
    } else {
        return result;
    }
}

// For what may open a position: a program that was told to end sends no such order any more.
auto trade_on(const Wallet& wallet, auto action) {
    if (!is_paper(wallet)) raise_postponed();
    return on(wallet, action);
}

void check(const Refusable& cancelled) {
    if (!cancelled) raise(PyExc_ValueError, text(cancelled.error()));
}

template <Submission (Wallet::*submit)(const Symbol&, double, Size)>
Submission set_leg(Wallet& wallet, Arguments& arguments) {
    const auto symbol = arguments.take<Symbol>();
    const auto trigger = arguments.take<double>();
    const Size size = amount_of(arguments.take<std::optional<Size>>().value_or(Size::position_fraction(1.0)));
    return on(wallet, [&] { return (wallet.*submit)(symbol, trigger, size); });
}

}  // namespace

std::vector<Fill> update(Wallet& wallet, Arguments& arguments) {
    const auto symbol = arguments.take<Symbol>();
    PyObject* const bar = arguments.take_object();
    if (is_instance<Atom>(bar)) {
        GivenBars given;
        given.add(symbol, bar);
        return feed(wallet, given.bars, given.atoms);
    }
    const SymbolBar bars[] = {{symbol, coerce_bar(bar)}};
    return feed(wallet, bars);
}

// On paper nothing else tells of an order that its bar has refused. Who has that raised can feed the bar again.
std::vector<Fill> feed(Wallet& wallet, std::span<const SymbolBar> bars, std::span<const SymbolAtom> atoms) {
    auto* const paper = dynamic_cast<PaperWallet*>(&wallet);
    const auto before =
        paper && paper->has_orders() && are_warnings_raised() ? std::optional(*paper) : std::nullopt;
    for (const auto& [symbol, atom] : atoms) wallet.observe(symbol, atom);
    if (!paper) return on(wallet, [&] { return wallet.advance(bars); });
    wallet.take_rejections();  // which were raised
    std::vector<Fill> filled = wallet.advance(bars);
    try {
        for (const Rejection& refused : wallet.take_rejections()) {
            // What guards a position goes on doing so.
            const char* const rest = is_protective(refused.kind) ? "stays" : "is gone";
            warn(fill("the {} order in {} has not traded, and {}: {}", text(refused.kind),
                      refused.symbol.str(), rest, text(refused.error)));
        }
    } catch (const PythonError&) {
        if (before) *paper = *before;
        throw;
    }
    return filled;
}

Submission set(Wallet& wallet, Arguments& arguments) {
    const auto symbol = arguments.take<Symbol>();
    const Side side = parse_side(arguments.take<std::string_view>());
    const Size size = coerce_size(arguments.take_object());
    return trade_on(wallet, [&] { return wallet.set(symbol, side, size); });
}
Submission set_position(Wallet& wallet, Arguments& arguments) {
    const auto symbol = arguments.take<Symbol>();
    const auto target = arguments.take<double>();
    return trade_on(wallet, [&] { return wallet.set_position({symbol, target}); });
}
Submission close(Wallet& wallet, Arguments& arguments) {
    const auto symbol = arguments.take<Symbol>();
    return on(wallet, [&] { return wallet.close(symbol); });
}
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
    const Size amount = coerce_size(size);
    return trade_on(wallet, [&] { return wallet.set_limit(symbol, side, amount, limit); });
}

void cancel(Wallet& wallet, Arguments& arguments) {
    const OrderId id{arguments.take<std::uint64_t>()};
    check(on(wallet, [&] { return wallet.cancel(id); }));
}
void cancel_limit(Wallet& wallet, Arguments& arguments) {
    const auto symbol = arguments.take<Symbol>();
    check(on(wallet, [&] { return wallet.cancel_limit(symbol); }));
}
void cancel_protective(Wallet& wallet, Arguments& arguments) {
    const auto symbol = arguments.take<Symbol>();
    check(on(wallet, [&] { return wallet.cancel_protective(symbol); }));
}

std::vector<Fill> poll_fills(Wallet& wallet, Arguments&) {
    return on(wallet, [&] { return wallet.poll_fills(); });
}

std::string snapshot_state(const Wallet& wallet, Arguments&) { return wallet.snapshot_state().write(); }
void restore_state(Wallet& wallet, Arguments& arguments) {
    const auto state = parse_json(arguments.take<std::string_view>());
    if (!state) raise(PyExc_ValueError, fill("parsing wallet state: {}", state.error().text()));
    const Status status = wallet.restore_state(*state);
    if (!status) raise(PyExc_ValueError, fill("restoring wallet state: {}", status.error().text()));
    wallet.end_run();  // that the state was saved in: nobody here goes on with it
}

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
