#include <algorithm>
#include <thread>

#include "chains.h"
#include "indicators/ema.h"
#include "market.h"
#include "runtime/leaves/bar_field.h"
#include "runtime/leaves/pick.h"

namespace torvex::bench {
namespace {

constexpr std::size_t kSnapshots = 20'000;

double sum_of_closes(const std::vector<Snapshot>& snapshots, const Selector& selector) {
    double sum = 0.0;
    for (const Snapshot& snapshot : snapshots) sum += snapshot.find(selector)->candle->close;
    return sum;
}

void narrow_lookup() {
    struct Row {
        std::string name;
        Candle bar;
    };
    const auto snapshots = market(kSnapshots, 5);
    std::vector<std::vector<Row>> by_hand(kSnapshots);
    for (std::size_t bar = 0; bar < kSnapshots; ++bar) {
        for (const auto& entry : snapshots[bar].entries()) {
            by_hand[bar].push_back({entry.symbol->str(), *entry.atom.candle});
        }
    }
    const std::string wanted = asset(3).str();
    compare(
        "a symbol among 5", 2.0, kSnapshots,
        [&] {
            keep(sum_of_closes(snapshots, {Symbol(wanted), {}}));
        },
        [&] {
            double sum = 0.0;
            for (const auto& rows : by_hand) sum += std::ranges::find(rows, wanted, &Row::name)->bar.close;
            keep(sum);
        });
}

// The peer is the same lookup in the narrowest snapshots that have an index.
void wide_lookup() {
    constexpr std::size_t bars = 16, rounds = 1000;
    const auto wide = market(bars, 500), narrow = market(bars, 32);
    const auto run = [](const std::vector<Snapshot>& snapshots) {
        const Selector selector{asset(31), {}};
        for (std::size_t round = 0; round < rounds; ++round) keep(sum_of_closes(snapshots, selector));
    };
    compare(
        "a symbol among 500, against 32", 2.2, bars * rounds, [&] { run(wide); }, [&] { run(narrow); });
}

Chain<Snapshot, double> average_close() {
    return over(Ema(20), over(Field{BarField::close}, Chain<Snapshot, Atom>(Pick::matching({asset(0), {}}))));
}

void run(Chain<Snapshot, double> chain, const std::vector<Snapshot>& snapshots) {
    std::vector<double> outputs(snapshots.size());
    update_slice_flat(*chain, std::span(snapshots), outputs.data());
    keep(outputs);
}

void chain_of_snapshots() {
    const auto snapshots = market(kSnapshots, 1);
    compare(
        "ema(20) of a symbol's close", 2.2, kSnapshots, [&] { run(average_close(), snapshots); },
        [&] {
            std::vector<double> outputs(snapshots.size());
            const Symbol wanted = asset(0);
            const double alpha = 2.0 / 21.0;
            double average = prices()[0], *output = outputs.data();
            for (const Snapshot& snapshot : snapshots) {
                for (const auto& entry : snapshot.entries()) {
                    if (entry.symbol != wanted) continue;
                    average = entry.atom.candle->close * alpha + (1.0 - alpha) * average;
                    break;
                }
                *output++ = average;
            }
            keep(outputs);
        });
}

// Reading shares no reference count, or the threads would wait for each other on every bar. Eight that take at
// most twice the time of one after another on their processors are at least four times as fast.
void many_readers() {
    constexpr std::size_t readers = 8, rounds = 20;
    if (std::thread::hardware_concurrency() < readers) return;
    const auto snapshots = market(kSnapshots, 5);
    const auto read = [&] {
        for (std::size_t round = 0; round < rounds; ++round) run(average_close(), snapshots);
    };
    compare(
        "8 readers at once, against one after another", 2.0, readers * rounds * kSnapshots,
        [&] {
            std::vector<std::jthread> threads;
            for (std::size_t reader = 0; reader < readers; ++reader) threads.emplace_back(read);
        },
        [&] {
            for (std::size_t reader = 0; reader < readers; ++reader) read();
        });
}

const Comparisons snapshots([] {
    narrow_lookup();
    wide_lookup();
    chain_of_snapshots();
    many_readers();
});

}  // namespace
}  // namespace torvex::bench
