// The words in which every account is spoken to: what to trade and how much, what was filled, what was refused.
#pragma once

#include <cmath>

#include "base/fields.h"
#include "snapshot/symbol.h"
#include "wallet/order_kind.h"

namespace torvex {

constexpr Side other(Side side) { return side == Side::buy ? Side::sell : Side::buy; }

// An amount as a change of the position: up for a buy, down for a sell.
constexpr double toward(Side side, double amount) { return side == Side::buy ? amount : -amount; }

// How much an order is for. Only the magnitude of the number counts: the side of the order gives the direction.
// A size is turned into units when the order fills, against the account as it stands then.
struct Size {
    enum class Kind : std::uint8_t {
        units,
        funds_fraction,     // of the available cash
        value_fraction,     // of the account's equity: 1 is all-in, and turns a position round cleanly
        position_fraction,  // of what is held of the symbol
    };
    Kind kind;
    double number;

    static Size units(double number) { return {Kind::units, number}; }
    static Size funds_fraction(double number) { return {Kind::funds_fraction, number}; }
    static Size value_fraction(double number) { return {Kind::value_fraction, number}; }
    static Size position_fraction(double number) { return {Kind::position_fraction, number}; }

    bool is_share_of_account() const { return kind == Kind::funds_fraction || kind == Kind::value_fraction; }
    bool operator==(const Size&) const = default;
};

// Every submission to a wallet takes the wallet's next id, whether it is accepted or refused.
struct OrderId {
    std::uint64_t number = 0;

    OrderId take() { return {number++}; }
    auto operator<=>(const OrderId&) const = default;

    Json save() const { return number; }
    Status load(const Json& saved) { return load_count(saved, number, "u64"); }
};

// An order that traded less than this share of its size was materially cut to fit the account.
inline constexpr double kMateriallyFitted = 0.99;

// One executed fill.
struct Fill {
    Symbol symbol;
    Side side;
    double units;  // always positive
    double price;  // for each unit, after spread and slippage
    OrderKind kind;
    OrderId id;
    double commission;
    double requested_units;  // what would have traded had the order not been fitted to the account

    double signed_units() const { return toward(side, units); }
    double fill_ratio() const { return requested_units > 0.0 ? units / requested_units : 1.0; }
    bool is_materially_fitted() const { return fill_ratio() < kMateriallyFitted; }
};

enum class WalletError : std::uint8_t {
    no_price,
    non_positive_price,
    non_finite_quantity,
    price_outside_candle,
    insufficient_funds,
    exposure_limit,
    unsupported,
    venue_failure,
};

struct Rejection {
    OrderId id;
    Symbol symbol;
    WalletError error;
    OrderKind kind;  // market for everything that is refused when it is submitted
};

// What is held of a symbol, or is to be held: positive long, negative short.
struct Units {
    Symbol symbol;
    double units;
};

std::string_view text(OrderKind kind);
std::string_view text(WalletError error);

// The saved forms: "Buy", {"ValueFraction": 0.5}.
Json save(Side side);
Json save(const Size& size);
Status load(const Json& saved, Side& side, Reading = Reading::state);
Status load(const Json& saved, Size& size, Reading = Reading::state);

}  // namespace torvex
