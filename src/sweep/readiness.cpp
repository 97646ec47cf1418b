#include "sweep/readiness.h"

#include <mutex>
#include <unordered_set>

namespace torvex {
namespace {

// The first bar of a market, and with it the first of each symbol that comes later.
Snapshot opening_of(const Market& market) {
    Snapshot opening;
    std::unordered_set<Symbol> met;
    for (const Snapshot& bar : market.bars()) {
        if (met.empty()) opening = bar;
        bar.each_symbol([&](const Symbol& symbol, const Atom& atom) {
            if (met.insert(symbol).second && !opening.atom_of(symbol)) opening.push(symbol, {}, atom);
        });
        if (met.size() == market.series().size()) break;
    }
    return opening;
}

}  // namespace

SearchResult<Waiting> check_values(const Trials& trials, const std::atomic<bool>& stop) {
    const Market& market = trials.members.front().market;
    const Snapshot opening = opening_of(market);
    const std::uint64_t bars = market.bars().size();
    std::vector<Trials::Pair> pairs;
    for (const std::size_t point : trials.grid.samples()) pairs.push_back({point, 0});
    for (std::size_t member = 1; member < trials.members.size(); ++member) pairs.push_back({0, member});
    Waiting waiting;
    std::mutex mutex;
    const auto build = [&](const Trials::Pair& pair) -> Status {
        const Result<Readiness> built = trials.readiness(pair, opening);
        if (!built) return std::unexpected(built.error());
        if (pair.member > 0) return {};
        const std::uint64_t waits = std::min(built->stable_bars(), bars) - std::min(built->warm_up_bars, bars);
        const std::lock_guard lock(mutex);
        waiting.shortest = std::min(waiting.shortest, waits);
        waiting.longest = std::max(waiting.longest, waits);
        return {};
    };
    const auto pair_at = [&](std::size_t i) { return pairs[i]; };
    if (SearchStatus status = trials.each(pairs.size(), pair_at, build, stop); !status) {
        return std::unexpected(std::move(status.error()));
    }
    return waiting;
}

SearchResult<std::uint64_t> readiness_of(const Trials& trials, const std::atomic<bool>& stop) {
    std::vector<Snapshot> openings;
    for (const PanelMember& member : trials.members) openings.push_back(opening_of(member.market));
    std::atomic<std::uint64_t> most = 0;
    const auto count = [&](const Trials::Pair& pair) -> Status {
        const Result<Readiness> built = trials.readiness(pair, openings[pair.member]);
        if (!built) return std::unexpected(built.error());
        const std::uint64_t bars = built->stable_bars();
        for (std::uint64_t known = most; known < bars && !most.compare_exchange_weak(known, bars);) {
        }
        return {};
    };
    if (SearchStatus status = trials.each(count, stop); !status) {
        return std::unexpected(std::move(status.error()));
    }
    return most;
}

}  // namespace torvex
