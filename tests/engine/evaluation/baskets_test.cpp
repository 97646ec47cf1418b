// What baskets promise, whatever they select and at whatever size.
#include <set>

#include "dice.h"
#include "evaluation/run_document.h"
#include "spec/document_text.h"
#include "wallet/paper.h"

namespace torvex {
namespace {

// Days on which each of six symbols opens where it has closed. After the first five a part of them may be missing.
std::vector<Snapshot> walks(Dice& dice, std::size_t days, double gaps = 0.0) {
    std::map<Symbol, double> prices;
    for (const char* symbol : {"A", "B", "C", "D", "E", "F"}) prices[Symbol(symbol)] = 100.0;
    std::vector<Snapshot> bars(days);
    for (Snapshot& day : bars) {
        for (auto& [symbol, price] : prices) {
            const double open = price, close = price = open * dice.real(0.92, 1.085);
            const double high = std::max(open, close) * dice.real(1, 1.03),
                         low = std::min(open, close) * dice.real(0.97, 1);
            if (&day - bars.data() >= 5 && dice.chance(gaps)) continue;
            day.push(symbol, {}, {bar(open, high, low, close), {}, {}});
        }
    }
    return bars;
}

RunReport run(DocumentKind kind, const std::string& text, std::span<const Snapshot> bars,
              PaperSettings settings = {}) {
    PaperWallet account = wallet_with(10'000, settings);
    SnapshotSource source(bars);
    const auto read = StrategyDocument::read(document(text), kind, {});
    if (!read) throw std::invalid_argument(read.error().text());
    return *run_document(*read, Market(bars), account, source);
}

// What the run, or its first child, has traded.
std::vector<BarFill> first_fills(const RunReport& report) {
    if (!report.attribution) return report.fills;
    std::vector<BarFill> fills;
    for (const ChildFill& fill : report.attribution->fills) {
        if (fill.child == 0) fills.push_back({fill.bar, fill.fill});
    }
    return fills;
}

// Whatever it opens on a bar, or turns round, is worth its part of what there is room for.
TEST(Baskets, CutAllTheirOrdersAlike) {
    for (std::uint64_t seed = 0; seed < 300; ++seed) {
        Dice dice(seed);
        const std::size_t longs = 1 + dice.below(3), shorts = dice.below(4);
        const bool balances = dice.one_in(2), is_child = dice.one_in(2);
        const double ceiling = dice.real(0.5, 3);
        std::string text = fill(
            "{selection: !top_bottom {longs: {}, shorts: {}}, score: !roc {period: 3}, sizing: {}, "
            "balance_sides: {}, rebalance_on: !every {}}",
            longs, shorts, dice.real(0.1, 1.0), balances ? "true" : "false", 1 + dice.below(5));
        if (is_child)
            text = fill("{children: [{name: a, strategy: {}}, {name: b, strategy: {root: A}}]}", text);
        SCOPED_TRACE(fill("seed {}, {} times the equity: {}", seed, ceiling, text));

        const RunReport report = run(is_child ? DocumentKind::portfolio : DocumentKind::basket, text,
                                     walks(dice, 100), {.max_gross = ceiling});
        EXPECT_TRUE(report.rejections.empty());
        const double smaller = static_cast<double>(std::min(longs, shorts));
        const auto part = [&](double units) {
            const bool is_scaled = balances && shorts > 0;
            return is_scaled ? smaller / static_cast<double>(units > 0.0 ? longs : shorts) : 1.0;
        };
        std::map<Symbol, double> held;
        std::map<std::uint64_t, std::vector<double>> opened;  // on each bar
        for (const auto& [bar, fill] : first_fills(report)) {
            double& units = held[fill.symbol];
            units += fill.signed_units();
            if (!is_flat(units)) opened[bar].push_back(std::fabs(units) * fill.price / part(units));
        }
        EXPECT_GT(opened.size(), 10u);
        for (const auto& [bar, values] : opened) {
            const auto [least, most] = std::ranges::minmax(values);
            ASSERT_NEAR(least, most, 1e-6 * most) << "bar " << bar;
        }
    }
}

std::string told(const RunReport& report) {
    std::string text;
    for (const auto& [bar, fill] : report.fills) {
        text += torvex::fill("{}: {} {} at {}, {}\n", bar, fill.signed_units(), fill.symbol.str(), fill.price,
                             torvex::text(fill.kind));
    }
    return text;
}

// A basket of all symbols holds what one rule for each of them does that always wants in.
TEST(Baskets, GuardTheirPositionsAsOthersDo) {
    static constexpr const char *sides[] = {"long", "short"},
                                *prices[] = {"entry", "peak", "trough", "close", "high", "!atr {period: 3}"};
    std::size_t are_stopped = 0;
    for (std::uint64_t seed = 0; seed < 300; ++seed) {
        Dice dice(seed);
        const bool is_short = dice.one_in(2);
        const auto level = [&](double from, double to) {
            return torvex::fill("!mul {lhs: {}, rhs: {}}", dice.one_of(prices), dice.real(from, to));
        };
        const std::string below = level(0.8, 1.0), above = level(1.0, 1.2),
                          levels = is_short ? torvex::fill("stop_loss: {}, take_profit: {}", above, below)
                                            : torvex::fill("stop_loss: {}, take_profit: {}", below, above);
        const std::string basket = torvex::fill(
            "{selection: !top_bottom {longs: {}, shorts: {}}, score: close, sizing: 0.1, {}: {{}}}",
            is_short ? 0 : 9, is_short ? 9 : 0, sides[is_short], levels);
        const std::string multi = torvex::fill("{sizing: 0.1, {}: {enter: true, {}}}", sides[is_short], levels);
        const std::vector<Snapshot> bars = walks(dice, 100, dice.one_in(2) ? 0.3 : 0.0);
        const std::string expected = told(run(DocumentKind::multi, multi, bars, {.max_gross = 9}));
        ASSERT_EQ(told(run(DocumentKind::basket, basket, bars, {.max_gross = 9})), expected)
            << seed << " " << basket;
        are_stopped += expected.find("stop") != std::string::npos;
    }
    EXPECT_GT(are_stopped, 200u);
}

// Stocks rest on weekends, and coins don't. What was chosen on a Friday is still the best on Saturday, though it was not bought
// yet.
TEST(Baskets, KeepWhatTheyHaveChosenOverDaysThatLackIt) {
    for (std::uint64_t seed = 0; seed < 300; ++seed) {
        Dice dice(seed);
        std::vector<Snapshot> bars = walks(dice, 60, 0.5);
        for (Snapshot& day : bars) {
            for (Snapshot::Entry& entry : day.own_entries()) {
                const double close = 100.0 * (entry.symbol->str()[0] - 'A' + 1);  // ranks them
                entry.atom.candle = flat(close);
            }
        }
        const std::size_t longs = dice.below(4), shorts = dice.below(4);
        const bool is_child = dice.one_in(2);
        std::string text = fill(
            "{selection: !top_bottom {longs: {}, shorts: {}}, score: close, sizing: 0.2, rebalance_on: !every {}}",
            longs, shorts, 1 + dice.below(5));
        if (is_child)
            text = fill("{children: [{name: a, strategy: {}}, {name: b, strategy: {root: A}}]}", text);
        const std::vector<BarFill> fills =
            first_fills(run(is_child ? DocumentKind::portfolio : DocumentKind::basket, text, bars));
        std::set<Symbol> traded;
        for (const BarFill& fill : fills) traded.insert(fill.fill.symbol);
        ASSERT_EQ(fills.size(), traded.size()) << seed << " " << text;
        ASSERT_EQ(fills.size(), longs + shorts) << seed << " " << text;
    }
}

}  // namespace
}  // namespace torvex
