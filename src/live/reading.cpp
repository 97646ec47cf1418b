// The account and its orders, as they stand at one moment.
#include <algorithm>
#include <set>

#include "live/order_flow.h"

namespace torvex {
namespace {

using namespace std::chrono_literals;
using Sense = LiveError::Sense;

constexpr std::int64_t kYoung = 1'000;        // a reading of this age still serves
constexpr std::int64_t kLateBalance = 5'000;  // how long a balance may lack what has traded
constexpr std::int64_t kDoubt = 30'000;       // how long something has to be missing until it is taken for gone
constexpr double kNoticed = 0.001;            // as a share of a position: no rounding misses so much
constexpr int kReadings = 6;
constexpr int kLooks = 3;  // at a row that can't be read

// How far back the first look at the account's fills goes, and how much later than the next a fill may be listed.
constexpr std::int64_t kFirstLook = 3'600'000, kOverlap = 600'000;

}  // namespace

bool OrderFlow::is_current() const {
    const std::int64_t age = venue_->now() - read_at_;
    return read_at_ != 0 && age >= 0 && age < kYoung;
}

// The venue goes on trading between two answers. So they belong together only if nothing was learned after the
// first.
Answer<void> OrderFlow::read() {
    forget_reading();
    for (int reading = 0; reading < kReadings; ++reading) {
        const std::uint64_t news = news_;
        Answer<VenueAccount> account = fetch_account();
        if (!account) return std::unexpected(account.error());
        if (state.run && !account->has_money)
            return decode_error("the venue tells nothing of the account's money", Sense::unclear);
        account->leverage.merge(account_.leverage);  // the venue tells that of positions alone
        account_ = std::move(*account);
        if (const Status own = check_owner(state); !own) return refused(own.error().text());
        if (!account_.owner.empty()) state.owner = account_.owner;
        if (Answer<void> recovered = recover(); !recovered) return recovered;
        if (const Answer<void> told = take_transfers(); !told) return told;
        // An order tells under which ids it has traded, so the fills are read before it is asked.
        Answer<std::vector<VenueFill>> fills = fetch_unseen_fills();
        if (!fills) return std::unexpected(fills.error());
        const Answer<void> followed = follow();
        if (!followed && followed.error().sense != Sense::refused) return followed;
        if (const Answer<void> sought = seek_company(*fills); !sought) return sought;
        if (take_fills(std::move(*fills))) ++news_;
        if (news != news_) continue;
        if (doubt_holdings()) {  // and ask once more
            venue_->wait(1000ms);
            continue;
        }
        if (!followed) log.add(followed.error());  // of one order: the others go on
        is_read_ = true;
        read_at_ = venue_->now();
        // All orders until now are known, so the next process need not look for them.
        state.last_stamp = std::max(state.last_stamp, read_at_);
        return {};
    }
    return decode_error("the account trades too much to be read", Sense::unclear);
}

// What an answer lacks, though nobody has sold it, counts as it was until a later call finds it missing, too: venues give
// wrong and late answers. So does a swap that nobody has bought: it was closed a moment ago, and what it is worth would be
// the run's for good, as if its user had sold it. Tells whether something of that is only now found.
bool OrderFlow::doubt_holdings() {
    const bool is_spot = venue_->traits().is_spot, doubts_gains = !is_spot && knows_held_;
    if (doubts_gains) {
        for (const auto& [asset, told] : account_.holdings) state.held.by_asset.try_emplace(asset, 0.0);
    }
    // What some units have more than others on the same side.
    const auto beyond = [](double units, double others) {
        return std::copysign(
            std::fmax(std::fabs(units) - std::fmax(std::copysign(1.0, units) * others, 0.0), 0.0), units);
    };
    bool is_news = false;
    double settled = 0.0;  // what the venue has paid the user of a run for swaps that it has closed
    for (const auto& [asset, units] : state.held.by_asset) {
        // Coins can be taken away. That is nothing to a run, as long as they are its user's.
        const double own = state.run ? own_of(asset) : units;
        const double known = is_spot ? std::clamp(units, std::fmin(own, 0.0), std::fmax(own, 0.0)) : units;
        VenueHolding& told = account_.holdings[asset];
        const double lost = beyond(known, told.units), gained = doubts_gains ? beyond(told.units, known) : 0.0;
        const bool lacks_some = std::fabs(lost) > kNoticed * std::fabs(known);
        if (!lacks_some && std::fabs(gained) <= kNoticed * std::fabs(told.units)) {
            state.missing.by_id.erase(asset);
            continue;
        }
        const auto [since, is_new] = state.missing.by_id.emplace(asset, venue_->now());
        is_news |= is_new;
        const double price = price_of(Symbol(asset));
        if (venue_->now() - since->second >= kDoubt) {
            settled += (lost - beyond(own, told.units) - gained) * price;
            continue;
        }
        const double difference = known - std::exchange(told.units, known);
        if (lacks_some) told.missing = difference;
        if (!is_spot) account_.cash -= difference * price;
    }
    if (is_news) return true;
    if (state.run && !is_spot) state.run->others_cash += settled;
    state.held.by_asset.clear();
    for (const auto& [asset, holding] : account_.holdings) state.held.by_asset[asset] = holding.units;
    knows_held_ = true;
    return false;
}

// The money on an account of swaps is the run's, but for what its user brings meanwhile. He takes that first.
Answer<void> OrderFlow::take_transfers() {
    if (!state.run) return {};
    const Answer<std::vector<Transfer>> transfers = venue_->fetch_transfers(state.last_stamp - kOverlap);
    if (!transfers) return std::unexpected(transfers.error());
    LiveRun& run = *state.run;
    const std::optional<std::uint64_t> seen = run.last_transfer;
    for (const Transfer& transfer : *transfers) {
        run.last_transfer = std::max(run.last_transfer.value_or(0), transfer.number);
        if (!seen || transfer.number <= *seen) continue;
        const double his = std::fmax(transfer.amount, -run.brought);
        run.brought += his;
        run.others_cash += his;
        ++news_;  // the account may have been read before
    }
    if (!seen && !run.last_transfer) run.last_transfer = 0;  // there were none before
    return {};
}

// What a run owns, with what it was not told of yet.
double OrderFlow::own_of(const std::string& asset) const {
    double own = 0.0;
    for (const Units& held : state.run->own.held()) {
        if (venue_->asset_of(held.symbol) == asset) own += held.units;
    }
    for (const LiveOrder& order : state.orders) {
        if (is_own(order) && venue_->asset_of(order.symbol) == asset)
            own += toward(order.side, order.untold().units);
    }
    return own;
}

// Balances are told late. They are asked for until they show what has just traded, or must have shown it.
Answer<VenueAccount> OrderFlow::fetch_account() {
    for (;;) {
        Answer<VenueAccount> told = venue_->fetch_account();
        if (!told) return told;
        const auto is_missing = [&](const auto& traded) {
            const auto& [asset, time] = traded;
            const double units = account_.holdings[asset].units;
            return venue_->now() - time < kLateBalance && !is_flat(told->holdings[asset].units - units, units);
        };
        if (std::ranges::none_of(traded_at_, is_missing)) {
            traded_at_.clear();
            return told;
        }
        venue_->wait(1000ms);
    }
}

Answer<std::vector<VenueFill>> OrderFlow::fetch_unseen_fills() {
    const std::int64_t since = state.seen.since.value_or(venue_->now() - kFirstLook);
    std::vector<VenueFill> unseen;
    std::set<std::string> pages, ids;  // a list can lead back to itself
    for (std::string page; pages.insert(page).second;) {
        Answer<FillPage> read = venue_->fetch_fills(since, page);
        // What can't be read can be so for once. What never can is left out.
        for (int looks = 1; read && !read->unreadable.empty() && looks < kLooks; ++looks)
            read = venue_->fetch_fills(since, page);
        if (!read) return std::unexpected(read.error());
        for (const LiveError& row : read->unreadable) log.add(row);
        bool reaches_back = false, goes_on = read->fills.empty();
        for (VenueFill& fill : read->fills) {
            reaches_back |= fill.time < since;
            goes_on |= ids.insert(fill.fill_id).second;
            if (fill.time >= since && !state.seen.ids.contains(fill.fill_id)) unseen.push_back(std::move(fill));
        }
        page = read->next;
        if (page.empty() || reaches_back || !goes_on) break;
    }
    return unseen;
}

// Tells whether somebody else has traded. What is there at the first look is of no concern.
bool OrderFlow::take_fills(std::vector<VenueFill> fills) {
    SeenFills& seen = state.seen;
    const bool is_first_look = !seen.since;
    const std::size_t before = state.others_fills.size();
    std::int64_t since = seen.since.value_or(venue_->now() - kFirstLook);
    std::ranges::stable_sort(fills, {}, &VenueFill::time);
    for (VenueFill& fill : fills) {
        if (!seen.ids.by_id.emplace(fill.fill_id, fill.time).second) continue;
        since = std::max(since, fill.time - kOverlap);
        if (is_first_look || fill.units <= 0.0 || state.own_ids.contains(fill.order_id)) continue;
        move(fill.symbol, toward(fill.side, fill.units), fill.time);
        if (state.run) state.users_ids.by_id[fill.order_id] = fill.time;
        state.others_fills.push_back(std::move(fill));
    }
    seen.since = since;
    seen.ids.forget_before(since, [](const std::string&) { return false; });
    // The next process looks for orders from the last whole reading on, and has to know those that were told.
    state.own_ids.forget_before(std::min(since, state.last_stamp) - kOverlap, [&](const std::string& id) {
        return std::ranges::find(state.orders, id, &LiveOrder::venue_id) != state.orders.end();
    });
    state.users_ids.forget_before(std::min(since, state.last_stamp) - kOverlap,
                                  [](const std::string&) { return false; });
    return state.others_fills.size() > before;
}

}  // namespace torvex
