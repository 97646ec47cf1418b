#include "evaluation/own_account.h"
#include "random_documents.h"
#include "schema_of.h"
#include "spec/document_text.h"
#include "wallet/paper.h"

namespace torvex {
namespace {

// With costs, limits, and holdings and orders of its user.
PaperWallet random_account(Dice& dice) {
    PaperWallet account =
        wallet_with(1000.0, {.leverage = dice.one_in(3) ? 2.0 : 1.0,
                             .margin_rate = dice.one_in(2) ? 0.1 : 0.0,
                             .maintenance_margin = dice.one_in(3) ? std::optional(0.2) : std::nullopt});
    if (dice.one_in(2)) {
        account.set_costs_for(btc, {.commission = PercentageCommission{0.001},
                                    .spread = FixedAbsoluteSpread{0.02},
                                    .carry = AnnualRate{0.05, {}, {}}});
    }
    if (dice.one_in(3)) {
        hold(account, btc, dice.real(-3, 3), 100);
        hold(account, eth, dice.real(-30, 30), 10);
        account.set_stop(btc, dice.real(90, 110), Size::position_fraction(0.5));
        account.set_limit(eth, Side::buy, Size::units(5), 9.5);
    }
    return account;
}

// Everything that a run has left, with bars counted from the first part on.
struct Told {
    std::vector<std::string> lines;
    std::uint64_t bars = 0;
    std::string state;

    void add(const ResumableRun::Part& part) {
        const RunReport& report = part.report;
        std::size_t fill = 0, rejection = 0;
        for (std::uint64_t bar = 0; bar < report.equity_curve.size(); ++bar) {
            std::string line = torvex::fill("{}: {}", bars++, report.equity_curve[bar]);
            for (; fill < report.fills.size() && report.fills[fill].bar == bar; ++fill) {
                const Fill& filled = report.fills[fill].fill;
                line += torvex::fill("; {} {} {} at {} for {}", filled.id.number, text(filled.kind),
                                     filled.signed_units(), filled.price, filled.commission);
            }
            for (; rejection < report.rejections.size() && report.rejections[rejection].bar == bar;
                 ++rejection) {
                const Rejection& rejected = report.rejections[rejection].rejection;
                line += torvex::fill("; {} {}", rejected.id.number, text(rejected.error));
            }
            lines.push_back(std::move(line));
        }
        state = part.state.write();
    }
};

// One part of a run, on an account that is given.
template <class Source = SnapshotSource>
Result<ResumableRun::Part> run_part(const StrategyDocument& document, std::span<const Snapshot> bars,
                                    PaperWallet& account, const RunState* resumed,
                                    const Closeout& closeout = {}, bool trades = true) {
    const Market market(bars);
    Result<ResumableRun> run = ResumableRun::create(blueprint_of(document), market, resumed);
    if (!run) return std::unexpected(run.error());
    Source source(bars);
    return std::move(*run).drive(account, source, {.trades = trades, .closeout = closeout});
}

TEST(ResumableRun, TradesLikeTheWholeRunHoweverItIsCut) {
    std::size_t fills = 0, wrong = 0;
    for (std::uint64_t seed = 0; seed < 2000 && wrong < 10; ++seed) {
        Dice dice(seed);
        const RandomDocument random = random_document(dice);
        constexpr decltype(&random_market) markets[] = {even_market, random_market, market_with_days};
        const std::vector<Snapshot> bars = dice.one_of(markets)(dice, 120);
        const PaperWallet opened = random_account(dice);

        PaperWallet account = opened;
        Told whole, parts;
        const Result<ResumableRun::Part> unbroken = run_part(random.document, bars, account, nullptr);
        ASSERT_TRUE(unbroken) << random.text << unbroken.error().text();
        whole.add(*unbroken);
        fills += unbroken->report.fills.size();

        std::optional<RunState> state;
        for (std::size_t from = 0, count; from < bars.size(); from += count) {
            count = std::min(1 + dice.below(dice.one_in(2) ? 2 : 50), bars.size() - from);
            account = opened;
            const auto part = run_part(random.document, std::span(bars).subspan(from, count), account,
                                       state ? &*state : nullptr);
            if (!part) {
                parts.lines.push_back(part.error().text());
                break;
            }
            parts.add(*part);
            state = *RunState::read(part->state.write());
            if (part->report.ruin_bar) break;
        }
        const auto [here, there] = std::ranges::mismatch(whole.lines, parts.lines);
        const bool is_ruined = unbroken->report.ruin_bar.has_value();
        if (there != parts.lines.end() || (!is_ruined && parts.state != whole.state)) {
            ++wrong;
            ADD_FAILURE() << "seed " << seed << "\n"
                          << random.text << "\n"
                          << (there == parts.lines.end() ? parts.state : *there) << "\nin place of\n"
                          << (there == parts.lines.end() ? whole.state : *here);
        }
    }
    EXPECT_GT(fills, 10'000u);
}

// Bars as a real account gives them: of each nothing is known before it comes.
class OneByOne final : public BarSource {
public:
    explicit OneByOne(std::span<const Snapshot> bars) : bars_(bars) {}
    BarsAhead next() override {
        const BarsAhead bars = bars_.next();
        return bars.empty() ? bars : bars.now();
    }
    std::size_t size() const override { return bars_.size(); }

private:
    SnapshotSource bars_;
};

TEST(ResumableRun, TradesAlikeWhateverIsKnownOfTheBarsAhead) {
    std::size_t fills = 0;
    for (std::uint64_t seed = 0; seed < 2000; ++seed) {
        Dice dice(seed);
        const RandomDocument random = random_document(dice);
        const std::vector<Snapshot> bars = even_market(dice, 300);
        const Closeout closeout{.flattens = dice.one_in(4), .rebalances = dice.one_in(4)};
        PaperWallet account = random_account(dice), other = account;
        Told ahead, one_by_one;
        ahead.add(*run_part(random.document, bars, account, nullptr, closeout));
        one_by_one.add(*run_part<OneByOne>(random.document, bars, other, nullptr, closeout));
        ASSERT_EQ(ahead.lines, one_by_one.lines) << "seed " << seed << "\n" << random.text;
        ASSERT_EQ(ahead.state, one_by_one.state) << "seed " << seed << "\n" << random.text;
        fills += account.orders().size();
    }
    EXPECT_GT(fills, 10'000u);
}

// Whether a strategy also trades symbols that it does not name.
bool takes_what_comes(const Json& strategy) {
    if (const Json::List* children = strategy["children"].list()) {
        return std::ranges::any_of(*children,
                                   [](const Json& child) { return takes_what_comes(child["strategy"]); });
    }
    const auto has = [&](std::string_view field) { return is_written(strategy, field); };
    const bool is_preset =
        strategy.object()->size() == 1 && is_written(strategy.object()->begin()->second, "root");
    return !has("universe") && !has("root") && !has("left") && !is_preset;
}

TEST(ResumableRun, TradesTheSameBesideBarsOfOtherSymbols) {
    const auto orders = [](const Told& told, const std::vector<bool>& is_own) {
        std::vector<std::string> lines;
        for (std::size_t bar = 0; bar < told.lines.size(); ++bar) {
            if (is_own[bar]) lines.push_back(told.lines[bar].substr(told.lines[bar].find(':')));
        }
        return lines;
    };
    std::size_t fills = 0, wrong = 0;
    for (std::uint64_t seed = 0; seed < 2000 && wrong < 10; ++seed) {
        Dice dice(seed);
        const RandomDocument random = random_document(dice);
        if (takes_what_comes(*parse_json(random.text))) continue;
        const std::vector<Snapshot> own = random_market(dice, 120);
        std::vector<Snapshot> bars;
        std::vector<bool> is_own;
        for (std::size_t i = 0; i < own.size(); ++i) {
            while (i > 0 && dice.one_in(4)) {
                bars.push_back(Snapshot());
                bars.back().push(Symbol("SOL"), StreamId("1h"), {flat(dice.real(9, 11)), {}, {}});
                is_own.push_back(false);
            }
            bars.push_back(own[i]);
            is_own.push_back(true);
        }
        const auto run = [&](std::span<const Snapshot> taken) {
            Told told;
            const auto part = run_on_own_account(random.document, taken, {.cash = 1000.0});
            if (!part) return told.lines.push_back(part.error().text()), told;
            told.add(*part);
            fills += part->report.fills.size();
            return told;
        };
        const std::vector<std::string> wanted = orders(run(own), std::vector(own.size(), true)),
                                       got = orders(run(bars), is_own);
        const auto [there, here] = std::ranges::mismatch(wanted, got);
        if (here == got.end() && there == wanted.end()) continue;
        ++wrong;
        ADD_FAILURE() << "seed " << seed << "\n"
                      << random.text << "\n"
                      << (here == got.end() ? "nothing" : *here) << "\nin place of\n"
                      << (there == wanted.end() ? "nothing" : *there) << "\non bar " << here - got.begin();
    }
    EXPECT_GT(fills, 10'000u);
}

// A part without bars tells nothing of capital that the last bar has moved, and leaves it to the next.
std::optional<RunState> without_moved_capital(std::optional<RunState> state) {
    if (!state || !state->strategy["inner"].object()) return state;
    Json::Object strategy = *state->strategy.object(), clearing = *strategy["inner"].object();
    clearing.erase("moved");
    strategy["inner"] = std::move(clearing);
    state->strategy = std::move(strategy);
    return state;
}

// What a run is asked for after some of its bars belongs to it, however these are cut. It is the same with the last of
// them as after it, but for a rebalance, whose orders fill on the next bar or at once.
TEST(ResumableRun, GoesOnFromItsInstructionsHoweverItIsCut) {
    std::size_t followed = 0;
    for (std::uint64_t seed = 0; seed < 300; ++seed) {
        Dice dice(seed);
        const RandomDocument random = random_document(dice);
        const std::vector<Snapshot> bars = random_market(dice, 120);
        const PaperWallet opened = random_account(dice);
        const auto next = [&](const std::optional<RunState>& state, std::size_t from, std::size_t to,
                              const Closeout& closeout = {}) -> std::optional<RunState> {
            PaperWallet account = opened;
            const auto part = run_part(random.document, std::span(bars).subspan(from, to - from), account,
                                       state ? &*state : nullptr, closeout);
            if (!part || part->report.ruin_bar) return {};
            return *RunState::read(part->state.write());
        };
        std::optional<RunState> state;
        for (std::size_t from = 0, to; from < bars.size(); from = to, ++followed) {
            to = std::min(from + 2 + dice.below(40), bars.size());
            Closeout closeout{.flattens = dice.one_in(3)};
            if (!closeout.flattens) {
                closeout.rebalances = dice.one_in(2);
                closeout.targets = {{dice.one_in(2) ? btc : eth, dice.real(-3, 3)}};
            }
            const auto whole = next(state, from, to, closeout);
            if (!whole) break;
            const std::size_t cut = to - 1;
            const auto before = cut > from ? next(state, from, cut) : state;
            ASSERT_EQ(next(before, cut, to, closeout), whole) << "seed " << seed << "\n" << random.text;
            if (!closeout.rebalances) {
                const auto after = next(next(state, from, to), to, to, closeout);
                ASSERT_EQ(without_moved_capital(after), without_moved_capital(whole)) << "seed " << seed << "\n"
                                                                                      << random.text;
            }
            state = whole;
        }
    }
    EXPECT_GT(followed, 1000u);
}

// A provider can leave out a column for a day: an exit must not wait for it.
TEST(ResumableRun, GoesOnWithoutAColumnThatEarlierPartsHad) {
    const auto bar_with = [](double price, const SchemaPtr& columns) {
        std::vector<Snapshot> bars(1);
        const std::vector<OverlayCell> cells(columns->size(), 0.1);
        bars.front().push(btc, {}, {flat(price), OverlayInfo(columns, cells), {}});
        return bars;
    };
    const SchemaPtr both = schema_of({{"rate", OverlayType::Real}, {"calm", OverlayType::Real}}),
                    one = schema_of({{"calm", OverlayType::Real}});
    const StrategyDocument trend = *StrategyDocument::read(
        document(
            "{root: BTC, long: {enter: !gt {lhs: !get {key: rate}, rhs: 0}, exit: !lt {lhs: close, rhs: 90}}}"),
        DocumentKind::single, {});
    std::optional<RunState> state;
    std::string orders;
    for (const auto& [price, columns] : {std::pair(100.0, both), {100.0, both}, {80.0, one}, {80.0, one}}) {
        const OwnAccountRun run{.cash = 1000, .resumed = state ? &*state : nullptr};
        const auto part = run_on_own_account(trend, bar_with(price, columns), run);
        ASSERT_TRUE(part) << part.error().text();
        for (const BarFill& fill : part->report.fills) orders += told({fill.fill}) + "; ";
        state = part->state;
    }
    EXPECT_EQ(orders, "buy 10 BTC at 100, market 0; sell 10 BTC at 80, market 1; ");
}

// The document reads a column, its size a price, and its stop what was paid: all of that goes on without a bar.
TEST(ResumableRun, TakesInstructionsBetweenTwoBars) {
    const SchemaPtr schema = schema_of({{"rate", OverlayType::Real}});
    const auto bars_at = [&](std::initializer_list<double> prices) {
        std::vector<Snapshot> bars;
        for (const double price : prices)
            bars.emplace_back().push(btc, {}, {flat(price), OverlayInfo(schema, {0.1}), {}});
        return bars;
    };
    const StrategyDocument trend = *StrategyDocument::read(
        document(
            "{root: BTC, long: {enter: !gt {lhs: !get {key: rate}, rhs: 0}, stop_loss: !mul {lhs: entry, rhs: 0.9}}, "
            "sizing: !div {lhs: 50, rhs: close}}"),
        DocumentKind::single, {});
    PaperWallet account(1000);
    hold(account, btc, 1, 100);  // the user's own
    std::optional<RunState> state;
    const auto next = [&](const std::vector<Snapshot>& bars, const Closeout& closeout = {}) {
        const auto part = run_part(trend, bars, account, state ? &*state : nullptr, closeout);
        if (!part) return part.error().text();
        state = part->state;
        std::vector<Fill> fills;
        for (const BarFill& fill : part->report.fills) fills.push_back(fill.fill);
        return told(fills);
    };
    EXPECT_EQ(next(bars_at({100, 100, 100})), "buy 4.5 BTC at 100, market 1");
    const std::map<Symbol, double> held{{btc, 8.0}};
    EXPECT_TRUE(next({}, {.targets = held}).starts_with("buy 3.5 BTC at 100, "));
    EXPECT_EQ(next({}, {.targets = held}), "");  // a target, and no order to buy more
    EXPECT_TRUE(next({}, {.rebalances = true}).starts_with("sell 3.5 BTC at 100, "));
    EXPECT_TRUE(next({}, {.targets = held}).starts_with("buy 3.5 BTC at 100, "));
    EXPECT_TRUE(next(bars_at({85})).starts_with("sell 8 BTC at 85, stop "));
    EXPECT_EQ(account.position(btc).units, 1);
    // The strategy would enter anew, but what is held at a target goes straight there.
    const Closeout both{.rebalances = true, .targets = {{btc, 2.0}}};
    const std::string bought = next({}, both);
    EXPECT_TRUE(bought.starts_with("buy 2 BTC at 85, ")) << bought;
    EXPECT_EQ(next({}, both), "");
}

// The same as to warm up on an account, and to go on with its state.
TEST(OwnAccount, TradesAsOneThatIsGiven) {
    std::size_t fills = 0;
    for (std::uint64_t seed = 0; seed < 60; ++seed) {
        Dice dice(seed);
        const RandomDocument random = random_document(dice);
        const std::vector<Snapshot> bars = random_market(dice, 120);
        const TradingCosts costs{.commission = PercentageCommission{0.001}};
        PaperWallet account = wallet_with(1000.0);
        account.set_costs_for(btc, costs);
        const auto given = [&](std::span<const Snapshot> part, const RunState* resumed,
                               const Closeout& closeout, bool trades = true) {
            auto run = run_part(random.document, part, account, resumed, closeout, trades);
            EXPECT_TRUE(run) << random.text << run.error().text();
            return std::move(*run);
        };
        const auto before = given(std::span(bars).first(40), nullptr, {}).state;
        const std::span<const Snapshot> all = std::span(bars).subspan(40, dice.below(80));
        const std::size_t warm_up = dice.one_in(3) ? 0 : dice.below(100),
                          warmed = std::min(warm_up, all.size());
        Closeout closeout{.flattens = dice.one_in(3)};
        if (!closeout.flattens) closeout = {.rebalances = dice.one_in(2), .targets = {{btc, 1.5}}};

        Told one, other;
        const RunState state = warmed > 0 ? given(all.first(warmed), &before, {}, false).state : before;
        one.add(given(all.subspan(warmed), &state, closeout));
        const OwnAccountRun run{.cash = 5.0,  // the state has the run's own
                                .costs = {{btc, {}}, {btc, costs}},
                                .warm_up = warm_up,
                                .resumed = &before,
                                .closeout = closeout};
        const auto found = run_on_own_account(random.document, all, run);
        ASSERT_TRUE(found) << random.text << found.error().text();
        other.add(*found);
        ASSERT_EQ(one.lines, other.lines) << random.text;
        ASSERT_EQ(one.state, other.state) << random.text;
        EXPECT_EQ(found->state.bars_seen, 40 + all.size());
        fills += found->report.fills.size();
    }
    EXPECT_GT(fills, 60);
}

TEST(OwnAccount, TakesBarsThatLackWhatIsTraded) {
    const StrategyDocument holds =
        *StrategyDocument::read(document("!buy_and_hold {root: BTC}"), DocumentKind::single, {});
    const auto none = run_on_own_account(holds, {}, {.cash = 1000.0});
    ASSERT_TRUE(none) << none.error().text();
    EXPECT_EQ(none->report.initial_equity, 1000.0);
    EXPECT_EQ(none->state.bars_seen, 0);
    std::vector<Snapshot> others(3);
    for (Snapshot& bar : others) bar.push(eth, {}, {flat(10), {}, {}});
    for (const std::size_t warm_up : {0, 2}) {
        const auto run = run_on_own_account(holds, others, {.cash = 1000.0, .warm_up = warm_up});
        ASSERT_TRUE(run) << run.error().text();
        EXPECT_EQ(run->report.equity_curve.size(), 3 - warm_up);
    }
}

TEST(OwnAccount, IsRuinedOnItsFirstBarWhereNothingIsLeft) {
    const StrategyDocument holds =
        *StrategyDocument::read(document("!buy_and_hold {root: BTC}"), DocumentKind::single, {});
    std::vector<Snapshot> bars(4);
    for (Snapshot& bar : bars) bar.push(btc, {}, {flat(10), {}, {}});
    const auto first = run_on_own_account(holds, bars, {.cash = 0.0, .warm_up = 1});
    ASSERT_TRUE(first) << first.error().text();
    const auto next = run_on_own_account(holds, bars, {.cash = 1000.0, .resumed = &first->state});
    ASSERT_TRUE(next) << next.error().text();
    for (const RunReport& report : {first->report, next->report}) {
        EXPECT_EQ(report.ruin_bar, 0);
        EXPECT_EQ(report.equity_curve.back(), 0.0);
        EXPECT_TRUE(report.fills.empty());
    }
    EXPECT_EQ(next->state.bars_seen, 8);
}

}  // namespace
}  // namespace torvex
