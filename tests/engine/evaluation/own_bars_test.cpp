// Whoever reads something reads it on its own bars: a run trades alike, whatever other series its symbols have.
#include "evaluation/run_document.h"
#include "random_documents.h"
#include "schema_of.h"
#include "strategies/rule_facts.h"
#include "wallet/paper.h"

namespace torvex {
namespace {

struct MixedBars {
    std::vector<Snapshot> bars{};
    std::vector<std::size_t> hour_of{};  // for each bar the hour that it is, or that it comes before

    void add(Snapshot bar, std::size_t hour) {
        bars.push_back(std::move(bar));
        hour_of.push_back(hour);
    }
};

// Funding rates at times of their own, in a column that nobody reads.
void add_rates(MixedBars& mixed, Dice& dice, const Snapshot&, std::size_t hour) {
    static const SchemaPtr columns = schema_of({{"funding", OverlayType::Real}});
    while (dice.one_in(3)) {
        Snapshot bar;
        const std::optional<Candle> candle = dice.one_in(2) ? std::nullopt : std::optional(flat(std::nan("")));
        bar.push(dice.one_in(2) ? btc : eth, dice.one_in(2) ? std::optional(StreamId("8h")) : std::nullopt,
                 {candle, OverlayInfo(columns, {dice.real(-1, 1)}), {}});
        mixed.add(std::move(bar), hour);
    }
}

// A minute in which the whole next hour passes.
void add_minutes(MixedBars& mixed, Dice& dice, const Snapshot& next, std::size_t hour) {
    if (hour == 0 || dice.one_in(3)) return;
    Snapshot minute;
    for (const auto& [symbol, stream, atom] : next.entries()) {
        if (atom.has_price()) minute.push(symbol, StreamId("1m"), {atom.candle, {}, atom.time});
    }
    mixed.add(std::move(minute), hour);
}

void add_days(MixedBars& mixed, Dice&, const Snapshot&, std::size_t hour) {
    constexpr std::size_t hours = 6;
    if (hour > 0 && hour % hours == 0) mixed.add(day_of(std::span(mixed.bars).last(hours)), hour);
}

// What a run made of each hour.
std::vector<std::string> told(const Result<RunReport>& report, const std::vector<std::size_t>& hour_of) {
    if (!report) return {report.error().text()};
    std::vector<std::string> hours(hour_of.back() + 1);
    for (const auto& [bar, fill] : report->fills) {
        hours[hour_of[bar]] +=
            torvex::fill("{} {} at {}; ", fill.signed_units(), fill.symbol.str(), fill.price);
    }
    for (std::size_t bar = 0; bar < hour_of.size(); ++bar) {
        const bool is_last = bar + 1 == hour_of.size() || hour_of[bar + 1] != hour_of[bar];
        if (is_last) hours[hour_of[bar]] += torvex::fill("{}", report->equity_curve[bar]);
    }
    return hours;
}

class OwnBars : public testing::Test {
protected:
    using Add = void(MixedBars&, Dice&, const Snapshot& next, std::size_t hour);

    void trade_alike_beside(Add* add, RandomDocument (*random_document)(Dice&), auto is_concerned) {
        std::size_t fills = 0, wrong = 0;
        for (std::uint64_t seed = 0; seed < 2000 && wrong < 5; ++seed) {
            Dice dice(seed);
            const RandomDocument random = random_document(dice);
            MixedBars hours, mixed;
            for (const Snapshot& bar : random_market(dice, 120)) {
                const std::size_t hour = hours.bars.size();
                add(mixed, dice, bar, hour);
                for (MixedBars* bars : {&hours, &mixed}) bars->add(bar, hour);
            }
            std::uint8_t reads = 0;
            const auto run = [&](const MixedBars& taken) {
                PaperWallet account = wallet_with(1000.0);
                SnapshotSource source(taken.bars);
                const auto note = [&](const Strategy& strategy) {
                    each_rule(strategy, [&](const RuleFacts& rule) { reads |= rule.shape.reads_more; });
                };
                const Result<RunReport> report =
                    run_document(random.document, Market(taken.bars), account, source, {.on_start = note});
                if (report) fills += report->fills.size();
                return told(report, taken.hour_of);
            };
            const std::vector<std::string> alone = run(hours);
            if (is_concerned(random, reads)) continue;
            const std::vector<std::string> beside = run(mixed);
            if (alone == beside) continue;
            ++wrong;
            const auto [there, here] = std::ranges::mismatch(alone, beside);
            ADD_FAILURE() << "seed " << seed << ", hour " << there - alone.begin() << "\n"
                          << random.text << "\n"
                          << (here == beside.end() ? "nothing" : *here) << "\nin place of\n"
                          << (there == alone.end() ? "nothing" : *there);
        }
        EXPECT_GT(fills, 50'000u);
    }
};

TEST_F(OwnBars, AreNotThoseOfRates) {
    // What reads columns, or the time of a series that it names, has something to read on such rows.
    trade_alike_beside(add_rates, random_document, [](const RandomDocument& random, std::uint8_t reads) {
        return reads & kReadsColumns || (reads & kReadsTime && random.text.contains("pick"));
    });
}

TEST_F(OwnBars, AreNotThoseOfAShorterCadence) {
    // What pairs and baskets wait with is sized anew on each bar of theirs.
    trade_alike_beside(add_minutes, random_document_of_hours, [](const RandomDocument& random, std::uint8_t) {
        return random.text.contains("left") || random.text.contains("selection");
    });
}

// Nobody trades at a price that is over, nor does it set off a stop.
TEST_F(OwnBars, AreNotThoseOfALongerCadence) {
    trade_alike_beside(add_days, random_document_of_hours, [](auto&&...) { return false; });
    trade_alike_beside(add_days, random_document, [](auto&&...) { return false; });
}

}  // namespace
}  // namespace torvex
