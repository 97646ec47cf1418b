#include "sweep/readiness.h"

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

SearchStatus check_values(const Trials& trials, const std::atomic<bool>& stop) {
    std::vector<Trials::Pair> pairs;
    for (const std::size_t point : trials.grid.samples()) pairs.push_back({point, 0});
    for (std::size_t member = 1; member < trials.members.size(); ++member) pairs.push_back({0, member});
    const auto build = [&](const Trials::Pair& pair) -> Status {
        const std::span<const Snapshot> bars = trials.members[pair.member].market.bars();
        const auto built = trials.stable_bars(pair, bars.empty() ? Snapshot() : bars.front());
        return built ? Status() : std::unexpected(built.error());
    };
    return trials.each(
        pairs.size(), [&](std::size_t i) { return pairs[i]; }, build, stop);
}

SearchResult<std::uint64_t> readiness_of(const Trials& trials, const std::atomic<bool>& stop) {
    std::vector<Snapshot> openings;
    for (const PanelMember& member : trials.members) openings.push_back(opening_of(member.market));
    std::atomic<std::uint64_t> most = 0;
    const auto count = [&](const Trials::Pair& pair) -> Status {
        const Result<std::uint64_t> bars = trials.stable_bars(pair, openings[pair.member]);
        if (!bars) return std::unexpected(bars.error());
        for (std::uint64_t known = most; known < *bars && !most.compare_exchange_weak(known, *bars);) {
        }
        return {};
    };
    if (SearchStatus status = trials.each(count, stop); !status) {
        return std::unexpected(std::move(status.error()));
    }
    return most;
}

}  // namespace torvex
