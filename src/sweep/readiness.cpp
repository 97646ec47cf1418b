/*
 * Begins strategies on the opening of their markets, without running them through the bars, and
 * tells what shows by then: values that are refused, waits, doubts and the bars needed to get
 * ready. Each search takes the openings of all members once, and the work on a pair reads them and
 * adds its finding to a shared result under a mutex. `check_values` and `doubts_about` begin only
 * sampled points through `begin_each`, while `readiness_of` leaves the choice of pairs to the
 * trials. An error is returned in place of a result.
 */
#include "sweep/readiness.h"

#include <map>
#include <mutex>
#include <unordered_set>

#include "evaluation/cost_doubts.h"
#include "strategies/rule_facts.h"

namespace torvex {
namespace {

// The first bar of a market, and with it the first of each symbol that comes later.
Snapshot opening_of(const Market& market) {
    Snapshot opening;
    std::unordered_set<Symbol> met;
    for (const Snapshot& bar : market.bars()) {
        // Bars without any symbol at the start are passed over: the opening is replaced until one
        // has been met.
        if (met.empty()) opening = bar;
        bar.each_symbol([&](const Symbol& symbol, const Atom& atom) {
            // If A trades from the first bar and B from the fourth, the opening is the first bar
            // plus B as it was on the fourth.
            if (met.insert(symbol).second && !opening.atom_of(symbol)) opening.push(symbol, {}, atom);
        });
        // Ends the walk once each series has shown up, which spares the rest of a long market.
        if (met.size() == market.series().size()) break;
    }
    return opening;
}

std::vector<Snapshot> openings_of(const Trials& trials) {
    std::vector<Snapshot> openings;
    for (const PanelMember& member : trials.members) openings.push_back(opening_of(member.market));
    return openings;
}

// Begins some runs, and one on every further member.
SearchStatus begin_each(const Trials& trials, const std::vector<std::size_t>& points,
                        const std::function<Status(const Trials::Pair&, const Strategy&)>& work,
                        const std::atomic<bool>& stop) {
    const std::vector<Snapshot> openings = openings_of(trials);
    std::vector<Trials::Pair> pairs;
    // All sampled points go to the first member, and point 0 to each other one: 3 points and 3
    // members make 5 pairs, not 9.
    for (const std::size_t point : points) pairs.push_back({point, 0});
    for (std::size_t member = 1; member < trials.members.size(); ++member) pairs.push_back({0, member});
    const auto begin = [&](const Trials::Pair& pair) -> Status {
        const auto strategy = trials.begin(pair, openings[pair.member]);
        return strategy ? work(pair, **strategy) : std::unexpected(strategy.error());
    };
    return trials.each(
        pairs.size(), [&](std::size_t i) { return pairs[i]; }, begin, stop);
}

}  // namespace

SearchResult<Waiting> check_values(const Trials& trials, const std::atomic<bool>& stop) {
    const std::uint64_t bars = trials.members.front().market.bars().size();
    Waiting waiting;
    std::mutex mutex;
    const auto note = [&](const Trials::Pair& pair, const Strategy& strategy) -> Status {
        // Further members are begun only to see whether they are refused; their waits are not
        // counted.
        if (pair.member > 0) return {};
        const Readiness built = readiness_of(strategy);
        // Both are cut to the length of the market: 300 bars to be stable and 50 to warm up wait
        // 150 on a market of 200. The difference has no sign, so the stable bars must not be fewer
        // than the warm-up.
        const std::uint64_t waits = std::min(built.stable_bars(), bars) - std::min(built.warm_up_bars, bars);
        const std::lock_guard lock(mutex);
        waiting.shortest = std::min(waiting.shortest, waits);
        waiting.longest = std::max(waiting.longest, waits);
        return {};
    };
    const SearchStatus status = begin_each(trials, trials.grid.samples(), note, stop);
    if (!status) return std::unexpected(status.error());
    return waiting;
}

SearchResult<Doubts> doubts_about(const Trials& trials, const std::atomic<bool>& stop) {
    constexpr std::size_t some = 16;  // values of an axis: what is odd about one is so about its neighbours
    std::map<Trials::Pair, Doubts> all;
    std::mutex mutex;
    const auto note = [&](const Trials::Pair& pair, const Strategy& strategy) -> Status {
        const Market& market = trials.members[pair.member].market;
        const Result<PaperWallet> account = trials.account.open(market);
        if (!account) return std::unexpected(account.error());
        // Worked out before the lock is taken, so that threads wait for each other only to store
        // it.
        Doubts doubts = doubts_about(BegunRun{strategy, market, *account, &*account});
        const std::lock_guard lock(mutex);
        all.emplace(pair, std::move(doubts));
        return {};
    };
    const SearchStatus status = begin_each(trials, trials.grid.samples(some), note, stop);
    if (!status) return std::unexpected(status.error());
    // The map is ordered by pair and the first of equals is taken, so the answer does not depend
    // on which thread was done first.
    Doubts most =
        std::ranges::max_element(all, {}, [](const auto& told) { return told.second.size(); })->second;
    std::vector<const Market*> markets;
    for (const PanelMember& member : trials.members) markets.push_back(&member.market);
    // Added after the choice, once for all markets, so that doubts about costs do not sway which
    // point is told about.
    std::ranges::move(doubts_about_costs(trials.account, markets), std::back_inserter(most));
    return most;
}

SearchResult<std::uint64_t> readiness_of(const Trials& trials, const std::atomic<bool>& stop) {
    const std::vector<Snapshot> openings = openings_of(trials);
    std::uint64_t most = 0;
    std::mutex mutex;
    const auto count = [&](const Trials::Pair& pair) -> Status {
        const auto strategy = trials.begin(pair, openings[pair.member]);
        if (!strategy) return std::unexpected(strategy.error());
        // The strategy is begun and measured outside the lock; only the comparison needs it.
        const std::uint64_t bars = readiness_of(**strategy).stable_bars();
        const std::lock_guard lock(mutex);
        most = std::max(most, bars);
        return {};
    };
    if (SearchStatus status = trials.each(count, stop); !status) {
        return std::unexpected(std::move(status.error()));
    }
    return most;
}

}  // namespace torvex
