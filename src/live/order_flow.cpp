#include "live/order_flow.h"

#include <algorithm>

namespace torvex {
namespace {

using namespace std::chrono_literals;
using Sense = LiveError::Sense;

constexpr std::int64_t kValidity = 5'000;  // how long an order may be under way to the venue, in milliseconds
constexpr std::int64_t kLate = 3'000;      // how much longer, as far as clocks can be trusted
constexpr std::int64_t kPatience = 15'000;
constexpr std::int64_t kClockError = 60'000;  // what the times in client ids and the venue's may differ by
constexpr std::int64_t kYoung = 1'000;        // a reading of this age still serves
constexpr std::int64_t kLateBalance = 5'000;  // how long a balance may lack what has traded
constexpr std::int64_t kDoubt = 30'000;       // how long something has to be missing until it is taken for gone
constexpr double kSameSize = 0.001;           // what an order of whole lots may differ by from what it closes
constexpr double kNoticed = 0.001;            // the part of a position that can't be missing for a rounding
constexpr int kReadings = 6;

// How far back the first look at the account's fills goes, and how much later than the next a fill may be listed.
constexpr std::int64_t kFirstLook = 3'600'000, kOverlap = 600'000;

// Client ids are a mark, a time and, where the venue has room for them, random digits.
constexpr std::string_view kPrefix = "torvex";
constexpr std::size_t kMarkDigits = 5, kStampDigits = 7, kRandomDigits = 6;
constexpr std::string_view kDigits = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";

std::string written(std::uint64_t number, std::size_t digits) {
    std::string text(digits, kDigits[0]);
    for (; digits > 0; number /= kDigits.size()) text[--digits] = kDigits[number % kDigits.size()];
    return text;
}
std::int64_t stamp_of(std::string_view client_id) {
    std::int64_t stamp = 0;
    for (const char digit : client_id.substr(kPrefix.size() + kMarkDigits, kStampDigits)) {
        stamp =
            stamp * static_cast<std::int64_t>(kDigits.size()) + static_cast<std::int64_t>(kDigits.find(digit));
    }
    return stamp;
}

bool is_open(const LiveOrder& order) { return !order.is_over; }
bool is_guard(const LiveOrder& order) {
    return order.kind == OrderKind::stop || order.kind == OrderKind::take_profit;
}
// Whether it isn't known what will become of an order within a moment.
bool is_unsettled(const LiveOrder& order) { return !order.is_over && (!order.is_known || !order.rests()); }

// What a user's order has traded, as a run sees it: like a trade of anybody else.
VenueFill as_fill(const LiveOrder& order, const Traded& traded, std::int64_t now) {
    return {
        order.venue_id, order.venue_id, now, order.symbol, order.side, traded.units, traded.cost / traded.units,
        traded.fee};
}

}  // namespace

OrderFlow::OrderFlow(std::unique_ptr<VenueBackend> venue) : venue_(std::move(venue)) {
    state.venue = venue_->traits().data_source;
    state.is_demo = venue_->traits().is_demo;
    renew_mark();
}

double OrderFlow::held(const Symbol& symbol) const {
    const auto holding = account_.holdings.find(venue_->asset_of(symbol));
    return holding == account_.holdings.end() ? 0.0 : holding->second.units;
}

double OrderFlow::missing(const Symbol& symbol) const {
    const auto holding = account_.holdings.find(venue_->asset_of(symbol));
    return holding == account_.holdings.end() ? 0.0 : holding->second.missing;
}

double OrderFlow::own(const Symbol& symbol) const {
    if (!state.run) return held(symbol);
    double units = state.run->own.position(symbol);
    for (const LiveOrder& order : state.orders) {
        if (order.symbol == symbol && is_own(order)) units += toward(order.side, order.untold().units);
    }
    return units;
}

double OrderFlow::price_of(const Symbol& symbol) const {
    if (const double* mark = state.marks.find(symbol)) return *mark;
    const auto holding = account_.holdings.find(venue_->asset_of(symbol));
    return holding == account_.holdings.end() ? 0.0 : holding->second.price.value_or(0.0);
}

bool OrderFlow::is_sellable(const Symbol& symbol, double units) const {
    if (is_flat(units)) return false;
    const Answer<InstrumentGrid> grid = venue_->grid(symbol);
    const double price = price_of(symbol), whole = grid ? grid->lots(std::fabs(units)) : 0.0;
    return !grid || !grid->is_too_small(whole, price > 0.0 ? price : std::numeric_limits<double>::infinity());
}

LiveOrder* OrderFlow::find(const std::string& client_id) {
    const auto order = std::ranges::find(state.orders, client_id, &LiveOrder::client_id);
    return order == state.orders.end() ? nullptr : &*order;
}

// --- ids --------------------------------------------------------------------------------------------------

void OrderFlow::renew_mark() {
    state.mark = std::string(kPrefix) + written(venue_->random(), kMarkDigits);
    marks_.push_back(state.mark);
}

// The time makes an id new, whichever process of the same mark it comes from. The random digits do so where two of
// them order at the same moment.
std::string OrderFlow::new_client_id(const std::string& mark) {
    state.last_stamp = std::max(state.last_stamp + 1, venue_->now());
    const std::string id = mark + written(static_cast<std::uint64_t>(state.last_stamp), kStampDigits);
    return id + written(venue_->random(), std::min(venue_->traits().longest_id - id.size(), kRandomDigits));
}

// --- orders -----------------------------------------------------------------------------------------------

Answer<void> OrderFlow::place(const LiveOrder& order) {
    const VenueBackend::Patience patience(*venue_);
    const std::int64_t deadline = venue_->now() + kPatience;
    for (auto pause = 1000ms;; pause *= 2) {
        const Answer<void> sent = send(order);
        if (sent || sent.error().sense == Sense::refused || venue_->now() + pause.count() >= deadline)
            return sent;
        venue_->wait(pause);
    }
}

Answer<void> OrderFlow::send(LiveOrder order) {
    const std::string id = order.client_id =
        new_client_id(order.client_id.empty() ? state.mark : order.client_id);
    order.expiry = venue_->now() + kValidity;
    state.orders.push_back(order);
    read_at_ = 0;

    const Answer<std::string> placed = venue_->place(order);
    if (placed) {
        LiveOrder& known = *find(id);
        known.is_known = true;
        known.venue_id = *placed;
        state.own_ids.by_id[*placed] = venue_->now();
    }
    const bool may_have_arrived = placed || placed.error().sense == Sense::unclear;
    if (may_have_arrived)
        await([&](const LiveOrder& sent) { return sent.client_id == id && is_unsettled(sent); });
    const LiveOrder& sent = *find(id);
    if (may_have_arrived && (sent.is_known || !sent.is_over)) {
        if (!placed) log.add(placed.error());
        return {};
    }
    std::erase_if(state.orders, [&](const LiveOrder& lost) { return lost.client_id == id; });
    return std::unexpected(placed.error());
}

std::int64_t OrderFlow::sent_at(const LiveOrder& order) {
    return order.client_id.starts_with(kPrefix) ? stamp_of(order.client_id) : 0;
}

bool OrderFlow::withdraw(const std::string& client_id) {
    const VenueBackend::Patience patience(*venue_);
    read_at_ = 0;
    const std::int64_t deadline = venue_->now() + kPatience;
    for (auto pause = 100ms;; pause = std::min(2 * pause, 1000ms)) {
        const LiveOrder* order = find(client_id);
        if (!order || order->is_over) return true;
        const Answer<void> asked = order->is_known ? venue_->cancel(*order) : Answer<void>();
        // Whatever came of that, the order itself tells.
        const Answer<void> followed =
            follow([&](const LiveOrder& open) { return open.client_id == client_id; });
        if (followed && find(client_id)->is_over) return true;
        if (venue_->now() >= deadline) {
            if (!asked) log.add(asked.error());
            if (!followed) log.add(followed.error());
            return false;
        }
        venue_->wait(pause);
    }
}

bool OrderFlow::settle(const Symbol& symbol) {
    return await([&](const LiveOrder& order) { return order.symbol == symbol && is_unsettled(order); });
}

bool OrderFlow::settle_all() { return await(is_unsettled); }

bool OrderFlow::await(const std::function<bool(const LiveOrder&)>& is_awaited) {
    const VenueBackend::Patience patience(*venue_);
    const std::int64_t deadline = venue_->now() + kPatience;
    for (auto pause = 100ms;; pause = std::min(2 * pause, 1000ms)) {
        const auto waits = [&](const LiveOrder& order) { return is_open(order) && is_awaited(order); };
        if (std::ranges::none_of(state.orders, waits)) return true;
        const Answer<void> followed = follow(is_awaited);
        if (std::ranges::none_of(state.orders, waits)) return true;
        if (venue_->now() >= deadline) {
            if (!followed) log.add(followed.error());
            return false;
        }
        venue_->wait(pause);
    }
}

Answer<void> OrderFlow::follow(const std::function<bool(const LiveOrder&)>& is_asked_for) {
    std::vector<LiveOrder> asked;
    const auto is_asked = [&](const LiveOrder& order) { return is_open(order) && is_asked_for(order); };
    std::ranges::copy_if(state.orders, std::back_inserter(asked), is_asked);
    if (asked.empty()) return {};
    const Answer<std::vector<Answer<OrderState>>> states = venue_->look_up(asked);
    if (!states) return std::unexpected(states.error());
    Answer<void> told;
    for (std::size_t i = 0; i < asked.size(); ++i) {
        const Answer<OrderState>& state = (*states)[i];
        if (state) {
            learn(*find(asked[i].client_id), *state);
        } else {
            told = std::unexpected(LiveError{
                fill("an order of {} can't be followed: {}", asked[i].symbol.str(), state.error().text),
                Sense::refused});
        }
    }
    return told;
}

void OrderFlow::learn(LiveOrder& order, const OrderState& now) {
    if (now.stage == OrderState::Stage::absent) {
        // A new order can be missing for a moment. An old one was never there, or it is forgotten; but one that
        // was there is looked for twice.
        const bool is_sure = !order.is_known || std::exchange(order.is_missing, true);
        order.is_over = is_sure && venue_->now() > order.expiry + kLate;
        if (!is_sure) ++news_;
        return;
    }
    order.is_known = true;
    order.is_missing = false;
    order.venue_id = now.venue_id;
    state.own_ids.by_id[now.venue_id] = venue_->now();
    for (const std::string& part : now.parts) state.own_ids.by_id[part] = venue_->now();
    if (now.traded.units < order.traded.units) return;  // an answer from before the last one

    const Traded traded = now.traded - order.traded;
    order.traded = now.traded;
    order.is_over = now.stage == OrderState::Stage::over;
    if (traded.units <= 0.0) return;
    ++news_;
    const double spent = toward(order.side, traded.cost) + traded.fee;
    move(order.symbol, toward(order.side, traded.units), venue_->now());
    account_.cash -= spent;
    account_.funds -= spent;
    if (state.run && !order.is_of_run) state.others_fills.push_back(as_fill(order, traded, venue_->now()));
    if (OwnedPart* left = part_of(order)) left->units += toward(order.side, traded.units);
    if (is_guard(order)) spend_guards(order, traded.units);
}

void OrderFlow::move(const Symbol& symbol, double units, std::int64_t time) {
    const std::string asset = venue_->asset_of(symbol);
    account_.holdings[asset].units += units;
    state.held.by_asset[asset] += units;
    traded_at_[asset] = std::max(traded_at_[asset], time);
}

OwnedPart* OrderFlow::part_of(const LiveOrder& order) {
    const bool is_of_run = state.run && order.is_of_run;
    OwnedPart* found = nullptr;
    for (OwnedPart& part : is_of_run ? state.run->parts : state.left) {
        if (part.symbol != order.symbol || !order.client_id.starts_with(part.mark)) continue;
        if (part.has(order.id)) return &part;
        if (!is_of_run && !found) found = &part;
    }
    return found;
}

// A wish that was granted is none any more, or the next order for it would sell as much again.
void OrderFlow::spend_guards(const LiveOrder& order, double units) {
    const bool is_users = state.run && !order.is_of_run;
    OwnedPart* left = part_of(order);
    Guards* guards = left ? &left->guards : (is_users ? state.users_guards : state.guards).find(order.symbol);
    if (!guards) return;
    const bool is_done = order.is_over && is_flat(order.units - order.traded.units, order.units);
    for (std::optional<Guard>* guard : guards->both()) {
        const bool is_meant = *guard && ((*guard)->id == order.id || order.take_profit);
        if (!is_meant) continue;
        const auto rests = [&](const LiveOrder& other) {
            return other.is_for((*guard)->id) && other.left() > 0.0;
        };
        if (is_done && std::ranges::none_of(state.orders, rests)) {
            guard->reset();
        } else if ((*guard)->size.kind == Size::Kind::units) {
            (*guard)->size.number = std::fmax(std::fabs((*guard)->size.number) - units, 0.0);
        }
    }
}

// --- reading ----------------------------------------------------------------------------------------------

bool OrderFlow::is_current() const {
    const std::int64_t age = venue_->now() - read_at_;
    return read_at_ != 0 && age >= 0 && age < kYoung;
}

// The venue goes on trading between two answers. So they belong together only if nothing was learned after the
// first.
Answer<void> OrderFlow::read() {
    read_at_ = 0;
    for (int reading = 0; reading < kReadings; ++reading) {
        const std::uint64_t news = news_;
        Answer<VenueAccount> account = fetch_account();
        if (!account) return std::unexpected(account.error());
        account_ = std::move(*account);
        if (const Status own = check_owner(state); !own) return refused(own.error().text());
        if (!account_.owner.empty()) state.owner = account_.owner;
        if (Answer<void> recovered = recover(); !recovered) return recovered;
        // An order tells under which ids it has traded, so the fills are read before it is asked.
        Answer<std::vector<VenueFill>> fills = fetch_unseen_fills();
        if (!fills) return std::unexpected(fills.error());
        const Answer<void> followed = follow(is_open);
        if (!followed && followed.error().sense != Sense::refused) return followed;
        if (take_fills(std::move(*fills))) ++news_;
        if (news != news_) continue;
        if (doubt_losses()) {  // and ask once more
            venue_->wait(1000ms);
            continue;
        }
        if (!followed) log.add(followed.error());  // of one order: the others go on
        read_at_ = venue_->now();
        // All orders until now are known, so the next process need not look for them.
        state.last_stamp = std::max(state.last_stamp, read_at_);
        return {};
    }
    return decode_error("the account trades too much to be read", Sense::unclear);
}

// What an answer lacks, though nobody has sold it, counts as it was until a later call finds it missing, too: venues give
// wrong and late answers. Tells whether something has only now been found missing.
bool OrderFlow::doubt_losses() {
    const bool is_spot = venue_->traits().is_spot;
    bool is_news = false;
    double settled = 0.0;  // what the venue has paid the user of a run for swaps that it has closed
    for (const auto& [asset, units] : state.held.by_asset) {
        // Coins can be taken away. That is nothing to a run, as long as they are its user's.
        const double own = state.run ? own_of(asset) : units;
        const double known = is_spot ? std::clamp(units, std::fmin(own, 0.0), std::fmax(own, 0.0)) : units;
        VenueHolding& told = account_.holdings[asset];
        const auto lacks = [&](double part) {
            return std::copysign(
                std::fmax(std::fabs(part) - std::fmax(std::copysign(1.0, part) * told.units, 0.0), 0.0), part);
        };
        if (std::fabs(lacks(known)) <= kNoticed * std::fabs(known)) {
            state.missing.by_id.erase(asset);
            continue;
        }
        const auto [since, is_new] = state.missing.by_id.emplace(asset, venue_->now());
        is_news |= is_new;
        const double price = price_of(Symbol(asset));
        if (venue_->now() - since->second >= kDoubt) {
            settled += (lacks(known) - lacks(own)) * price;
            continue;
        }
        told.missing = known - told.units;
        told.units = known;
        if (!is_spot) account_.cash -= told.missing * price;
    }
    if (is_news) return true;
    if (state.run && !is_spot) state.run->others_cash += settled;
    state.held.by_asset.clear();
    for (const auto& [asset, holding] : account_.holdings) state.held.by_asset[asset] = holding.units;
    return false;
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
    for (std::string page;;) {
        Answer<FillPage> read = venue_->fetch_fills(since, page);
        if (!read) return std::unexpected(read.error());
        for (const LiveError& row : read->unreadable) log.add(row);
        bool reaches_back = false;
        for (VenueFill& fill : read->fills) {
            reaches_back |= fill.time < since;
            if (fill.time >= since && !state.seen.ids.contains(fill.fill_id)) unseen.push_back(std::move(fill));
        }
        page = read->next;
        if (page.empty() || reaches_back) return unseen;
    }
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
        if (is_first_look || state.own_ids.contains(fill.order_id)) continue;
        move(fill.symbol, toward(fill.side, fill.units), fill.time);
        state.others_fills.push_back(std::move(fill));
    }
    seen.since = since;
    seen.ids.forget_before(since, [](const std::string&) { return false; });
    state.own_ids.forget_before(since - kOverlap, [&](const std::string& id) {
        return std::ranges::find(state.orders, id, &LiveOrder::venue_id) != state.orders.end();
    });
    return state.others_fills.size() > before;
}

// --- other processes --------------------------------------------------------------------------------------

Status OrderFlow::check_owner(const LiveState& saved) const {
    const VenueTraits traits = venue_->traits();
    if (saved.venue != traits.data_source) {
        return torvex::refuse(
            fill("the state is of an account at {}, and this one is at {}", saved.venue, traits.data_source));
    }
    if (saved.is_demo.value_or(traits.is_demo) != traits.is_demo) {
        return torvex::refuse(traits.is_demo
                                  ? "the state is of an account with real money, and this is a demo account"
                                  : "the state is of a demo account, and this one trades real money");
    }
    if (saved.owner.empty() || account_.owner.empty() || saved.owner == account_.owner) return {};
    // Where nothing but the key tells whose an account is, a new key looks like another account.
    const char* advice = saved.owner.starts_with("key ")
                             ? ". If it is the same one with a new API key, set the state's `owner` to \"\""
                             : "";
    return torvex::refuse(fill("the state is of another account at {}: that of {}, and this is {}{}",
                               saved.venue, saved.owner, account_.owner, advice));
}

void OrderFlow::restore(LiveState saved) {
    const bool is_from_here = std::ranges::find(marks_, saved.mark) != marks_.end() &&
                              std::ranges::none_of(state.orders, [](const LiveOrder& order) {
                                  return is_open(order) && !order.is_known;
                              });
    recovery_ = {saved.mark, saved.last_stamp, is_from_here ? 0 : venue_->now() + kValidity + kLate};
    // Orders of another mark rest on, whoever goes on from the saved state, and so do the wishes behind them.
    for (LiveOrder& order : state.orders) {
        const bool is_saved =
            std::ranges::find(saved.orders, order.client_id, &LiveOrder::client_id) != saved.orders.end();
        if (is_saved || order.client_id.starts_with(saved.mark)) continue;
        SymbolTable<Guards>& guards = saved.run ? saved.users_guards : saved.guards;
        const Guards* own = state.guards.find(order.symbol);
        if (order.is_leg() && own && !part_of(order) && !guards.find(order.symbol)) guards[order.symbol] = *own;
        // What they have traded since then is news to it. Of those that are over, the account's fills tell.
        if (!saved.run) {
            if (order.is_over) continue;
            order.told = {};
        } else if (!order.is_over && order.traded.units > 0.0) {
            saved.others_fills.push_back(as_fill(order, order.traded, venue_->now()));
        }
        order.is_of_run = false;
        if (!order.is_over) {
            saved.held.by_asset[venue_->asset_of(order.symbol)] += toward(order.side, order.traded.units);
        }
        saved.orders.push_back(std::move(order));
    }
    for (OwnedPart& left : state.left) {
        const auto is_same = [&](const OwnedPart& known) {
            return known.mark == left.mark && known.symbol == left.symbol && known.owner == left.owner;
        };
        if (left.mark != saved.mark && std::ranges::none_of(saved.left, is_same)) {
            saved.left.push_back(std::move(left));
        }
    }
    saved.last_stamp = std::max(saved.last_stamp, state.last_stamp);
    saved.next_id = std::max(saved.next_id, state.next_id);
    state = std::move(saved);
    read_at_ = 0;
}

LiveState OrderFlow::state_to_save() const {
    LiveState saved = state;
    if (recovery_) {  // nobody has looked for later orders yet
        saved.mark = recovery_->mark;
        saved.last_stamp = recovery_->since;
    }
    return saved;
}

// Of an order that was found at the venue. It can be of a run that nobody goes on with.
Guards& OrderFlow::guards_behind(const LiveOrder& leg) {
    if (OwnedPart* left = part_of(leg)) return left->guards;
    if (state.run || leg.client_id.starts_with(state.mark)) return state.guards[leg.symbol];
    state.left.push_back({.mark = recovery_->mark, .symbol = leg.symbol});
    return state.left.back().guards;
}

// The part of a run's position that an order of another process closes. It is known by its size.
OwnedPart* OrderFlow::closed_by(const LiveOrder& order) {
    if (!state.run || order.kind == OrderKind::limit) return nullptr;
    const auto is_it = [&](const OwnedPart& part) {
        return part.symbol == order.symbol && !part.guards.is_empty() &&
               std::fabs(toward(order.side, -part.units) - order.units) <= kSameSize * order.units;
    };
    const auto part = std::ranges::find_if(state.run->parts, is_it);
    return part == state.run->parts.end() ? nullptr : &*part;
}

// The last stop that was placed is the one that is meant, together with what rests beside it at the same price. A run
// guards all that it has.
void OrderFlow::recover_guards(LiveOrder& order) {
    Guards& guards = guards_behind(order);
    const auto recover = [&](OrderKind kind, double trigger, OrderId& id) {
        std::optional<Guard>& guard = guards.of(kind);
        double units = order.units;
        for (const LiveOrder& other : state.orders) {
            const bool is_beside =
                guard && is_flat(guard->trigger - trigger, trigger) && other.is_for(guard->id);
            if (!is_beside || other.left() <= 0.0) continue;
            units += other.left();
            id = guard->id;
        }
        guard = Guard{trigger, state.run ? Size::position_fraction(1.0) : Size::units(units), id,
                      order.side == Side::sell ? Side::buy : Side::sell};
    };
    recover(order.kind, order.price, order.id);
    if (order.take_profit) recover(OrderKind::take_profit, *order.take_profit, order.take_profit_id);
}

Answer<void> OrderFlow::recover() {
    if (!recovery_) return {};
    if (const std::int64_t left = recovery_->not_before - venue_->now(); left > 0) {
        venue_->wait(std::chrono::milliseconds(left));
    }
    Answer<std::vector<LiveOrder>> found =
        venue_->find_orders(recovery_->mark, std::max<std::int64_t>(recovery_->since - kClockError, 0));
    if (!found) return std::unexpected(found.error());
    std::erase_if(*found, [&](const LiveOrder& order) {
        return stamp_of(order.client_id) <= recovery_->since || find(order.client_id);
    });
    std::ranges::sort(*found, {}, &LiveOrder::client_id);
    // One that has traded in the meantime can be in two of the venue's lists.
    const auto repeated = std::ranges::unique(*found, {}, &LiveOrder::client_id);
    found->erase(repeated.begin(), repeated.end());
    // By what each of them has left of a position, the orders after it are known.
    if (const Answer<void> followed = follow(is_open); !followed && followed.error().sense != Sense::refused)
        return followed;
    const Answer<std::vector<Answer<OrderState>>> states = venue_->look_up(*found);
    if (!states) return std::unexpected(states.error());
    for (std::size_t i = 0; i < found->size(); ++i) {
        LiveOrder& order = (*found)[i];
        order.id = state.next_id.take();
        if (order.take_profit) order.take_profit_id = state.next_id.take();
        if (const OwnedPart* part = closed_by(order)) {
            order.id = order.take_profit_id =
                part->guards.stop ? part->guards.stop->id : part->guards.take_profit->id;
        }
        order.asked = order.units;
        order.is_known = true;
        order.is_of_run = state.run.has_value();
        state.last_stamp = std::max(state.last_stamp, stamp_of(order.client_id));
        state.own_ids.by_id[order.venue_id] = venue_->now();
        if (order.is_leg()) recover_guards(order);
        state.orders.push_back(order);
        if ((*states)[i]) learn(state.orders.back(), *(*states)[i]);
    }
    recovery_.reset();
    return {};
}

}  // namespace torvex
