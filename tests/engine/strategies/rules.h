// What the tests of strategies share: rules that are written out bar by bar, bars of few words, and an account
// that only writes down what it is asked for.
#pragma once

#include "backtest/drive.h"
#include "strategies/trade_rules.h"
#include "wallet/paper.h"

namespace torvex {

// Gives one value after another, on whatever bars, and the last one from then on.
template <class Out>
class Script final : public Cloned<Script<Out>, Snapshot, Out> {
public:
    explicit Script(std::vector<Maybe<Out>> values, std::uint64_t warm_up = 0)
        : Cloned<Script, Snapshot, Out>(Shape{.series = PickedSeries{}}),
          values_(std::move(values)),
          warm_up_(warm_up) {}

    Maybe<Out> update(const Snapshot&) override {
        ++bar_;
        return value();
    }
    Maybe<Out> value() const override {
        return bar_ ? values_[std::min<std::size_t>(bar_, values_.size()) - 1] : Maybe<Out>();
    }
    Readiness readiness() const override { return {warm_up_, 0}; }
    void reset() override { bar_ = 0; }
    Json save_state() const override { return bar_; }
    Status load_state(const Json& saved) override { return load(saved, bar_); }

private:
    std::vector<Maybe<Out>> values_;
    std::uint64_t warm_up_, bar_ = 0;
};

// "-01": nothing, then false, then true.
inline Signal signal(std::string_view script, std::uint64_t warm_up = 0) {
    std::vector<MaybeBool> values;
    for (const char bar : script) values.push_back(bar == '-' ? std::nullopt : std::optional(bar == '1'));
    return Script<bool>(std::move(values), warm_up);
}
inline Source source(std::vector<MaybeReal> values, std::uint64_t warm_up = 0) {
    return Script<double>(std::move(values), warm_up);
}
inline constexpr MaybeReal none;

// One bar of each symbol that has a price.
struct Quoted {
    Quoted(Symbol symbol, const Candle& bar) : symbol(std::move(symbol)), bar(bar) {}
    Quoted(Symbol symbol, double price) : Quoted(std::move(symbol), flat(price)) {}

    Symbol symbol;
    Candle bar;
};
inline Snapshot quotes(std::initializer_list<Quoted> bars) {
    Snapshot snapshot;
    for (const auto& [symbol, bar] : bars) snapshot.push(symbol, {}, {bar, {}, {}});
    return snapshot;
}
inline std::vector<Snapshot> bars_of(const Symbol& symbol, const std::vector<double>& closes) {
    std::vector<Snapshot> bars;
    for (const double close : closes) bars.push_back(quotes({{symbol, close}}));
    return bars;
}

inline Fill filled(const Symbol& symbol, double units, double price) {
    return {symbol, units < 0 ? Side::sell : Side::buy, std::fabs(units), price, OrderKind::market, {}, 0.0,
            0.0};
}

inline RunReport run(Strategy& strategy, std::span<const Snapshot> bars, Wallet& account) {
    SnapshotSource source(bars);
    return drive(strategy, source, account);
}
// "2: buy 10 BTC at 100, market 0", one for each fill.
inline std::string told(const RunReport& report) {
    std::vector<std::string> lines;
    for (const auto& [bar, order] : report.fills)
        lines.push_back(fill("{}: {}", bar, told(std::vector{order})));
    return joined(lines, "; ");
}

// Answers everything with yes, and carries twice what it owns.
class Notebook final : public Wallet {
public:
    // "buy BTC 0.5; stop BTC 90; cancel BTC", and an empty page from then on.
    std::string read() { return joined(std::exchange(lines_, {}), "; "); }

    Submission set_position(const Units& target) override {
        return note(target.units == 0.0 ? "close" : "hold", target.symbol, target.units);
    }
    Submission set(const Symbol& symbol, Side side, Size size) override {
        EXPECT_EQ(size.kind, Size::Kind::value_fraction);
        return note(side == Side::buy ? "buy" : "sell", symbol, size.number);
    }
    Submission set_stop(const Symbol& symbol, double trigger, Size size) override {
        EXPECT_EQ(size, Size::position_fraction(1.0));
        return note("stop", symbol, trigger);
    }
    Submission set_take_profit(const Symbol& symbol, double trigger, Size size) override {
        EXPECT_EQ(size, Size::position_fraction(1.0));
        return note("target", symbol, trigger);
    }
    Refusable cancel_protective(const Symbol& symbol) override {
        return note("cancel", symbol, 0.0), Refusable();
    }

    double funds() const override { return 0.0; }
    Units position(const Symbol& symbol) const override { return {symbol, 0.0}; }
    std::optional<double> price(const Symbol&) const override { return {}; }
    double equity() const override { return 1.0; }
    std::vector<Fill> advance(std::span<const SymbolBar>) override { return {}; }
    std::vector<Fill> settle_position(const Symbol&, double) override { return {}; }
    std::vector<Fill> flatten() override { return {}; }
    Submission set_limit(const Symbol&, Side, Size, double) override { return {}; }
    Refusable cancel_limit(const Symbol&) override { return {}; }
    std::vector<Units> positions() const override { return {}; }
    bool can_short() const override { return true; }
    std::optional<double> leverage(const Symbol&) const override { return 2.0; }
    std::optional<std::string> quote_ccy() const override { return {}; }
    std::vector<Rejection> take_rejections() override { return {}; }
    Refusable cancel(OrderId) override { return {}; }

private:
    Submission note(std::string_view action, const Symbol& symbol, double number) {
        lines_.push_back(number == 0.0 ? fill("{} {}", action, symbol.str())
                                       : fill("{} {} {}", action, symbol.str(), plain(number)));
        return {};
    }

    std::vector<std::string> lines_;
};

}  // namespace torvex
