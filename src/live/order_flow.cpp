#include "live/order_flow.h"

#include <algorithm>

#include "portfolio/shares.h"

namespace torvex {
namespace {

using namespace std::chrono_literals;
using Sense = LiveError::Sense;

constexpr std::int64_t kPatience = 15'000;  // in milliseconds
// How long a busy venue may not find an order that it has taken. Until then nobody takes it for gone.
constexpr std::int64_t kUnlisted = 600'000;

// Client ids are a mark, a digit of the process, a time and, where the venue has room for them, random digits.
constexpr std::string_view kPrefix = "torvex";
constexpr std::size_t kMarkDigits = 4, kStampDigits = 7, kRandomDigits = 6;
constexpr std::size_t kMarkEnd = kPrefix.size() + kMarkDigits;
constexpr std::string_view kDigits = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";

std::string written(std::uint64_t number, std::size_t digits) {
    std::string text(digits, kDigits[0]);
    for (; digits > 0; number /= kDigits.size()) text[--digits] = kDigits[number % kDigits.size()];
    return text;
}
std::int64_t stamp_of(std::string_view client_id) {
    std::int64_t stamp = 0;
    for (const char digit : client_id.substr(kMarkEnd + 1, kStampDigits)) {
        stamp =
            stamp * static_cast<std::int64_t>(kDigits.size()) + static_cast<std::int64_t>(kDigits.find(digit));
    }
    return stamp;
}

// Whether it isn't known what will become of an order within a moment.
bool is_unsettled(const LiveOrder& order) { return !order.is_over && (!order.is_known || !order.rests()); }

}  // namespace

OrderFlow::OrderFlow(std::unique_ptr<VenueBackend> venue) : venue_(std::move(venue)) {
    state.venue = venue_->traits().data_source;
    state.is_demo = venue_->traits().is_demo;
    renew_process();
    began_at_ = venue_->now();
    renew_mark();
}

void OrderFlow::take_leverage(const Symbol& symbol, std::optional<double> leverage) {
    account_.leverage.erase(symbol.str());
    if (leverage) account_.leverage.emplace(symbol.str(), *leverage);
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
    if (const double* fed = state.prices.find(symbol)) return *fed;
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

void OrderFlow::renew_process() { state.process = written(venue_->random(), 1); }

void OrderFlow::renew_mark() {
    state.mark = std::string(kPrefix) + written(venue_->random(), kMarkDigits);
    marks_.push_back(state.mark);
}

// The time makes an id new, whichever process of the same mark it comes from. The random digits do so where two of
// them order at the same moment.
std::string OrderFlow::new_client_id(const std::string& mark) {
    state.last_stamp = std::max(state.last_stamp + 1, venue_->now());
    const std::string id =
        mark_of(mark) + state.process + written(static_cast<std::uint64_t>(state.last_stamp), kStampDigits);
    return id + written(venue_->random(), std::min(venue_->traits().longest_id - id.size(), kRandomDigits));
}

// --- orders -----------------------------------------------------------------------------------------------

Answer<void> OrderFlow::place(const LiveOrder& order) {
    const Answer<InstrumentGrid> grid = venue_->grid(order.symbol);
    const double most = grid && !order.rests() ? grid->most() : std::numeric_limits<double>::infinity();
    LiveOrder piece = order;
    for (double left = order.units; left > kFlat;) {
        piece.units = std::fmin(left, most);
        const Answer<void> placed = place_whole(piece);
        if (!placed && left == order.units) return placed;
        if (placed) left -= piece.units;
        LiveOrder& last = state.orders.back();
        const bool is_cut = last.is_over && !is_flat(last.units - last.traded.units, last.units);
        if (placed && !is_cut) continue;
        if (!placed) log.add(placed.error());
        // The market has no more for now, or the venue takes none: all that is left is left of this one.
        last.units += left;
        break;
    }
    return {};
}

Answer<void> OrderFlow::place_whole(LiveOrder order) {
    const VenueBackend::Patience patience(*venue_);
    const std::int64_t deadline = venue_->now() + kPatience;
    for (auto pause = 1000ms;; pause *= 2) {
        const Answer<void> sent = send(order);
        const bool is_refused = !sent && sent.error().sense == Sense::refused;
        if (is_refused && fit_anew(order)) continue;
        if (sent || is_refused || venue_->now() + pause.count() >= deadline) return sent;
        venue_->wait(pause);
    }
}

// Venues change their lots and ticks while a process goes on, and refuse what was made to fit the old ones. Tells whether the
// order has to go out anew for that.
bool OrderFlow::fit_anew(LiveOrder& order) {
    const Answer<InstrumentGrid> before = venue_->grid(order.symbol);
    venue_->doubt_grids();
    const Answer<InstrumentGrid> grid = venue_->grid(order.symbol);
    if (!before || !grid || *grid == *before) return false;
    order.units = grid->lots(order.units);
    order.price = grid->on_tick(order.price);
    if (order.take_profit) order.take_profit = grid->on_tick(*order.take_profit);
    return !grid->is_too_small(order.units, order.rests() ? order.price : price_of(order.symbol));
}

Answer<void> OrderFlow::send(LiveOrder order) {
    const std::string id = order.client_id =
        new_client_id(order.client_id.empty() ? state.mark : order.client_id);
    order.is_of_run = state.run.has_value();
    order.expiry = venue_->now() + kValidity;
    state.orders.push_back(order);
    // Nothing but a search tells of a stop that another process has placed as well, where coins don't bar it.
    seeks_company_ |= order.rests() && !venue_->traits().is_spot;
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

std::string OrderFlow::mark_of(std::string_view client_id) {
    return std::string(client_id.substr(0, kMarkEnd));
}
std::string OrderFlow::process_of(const LiveOrder& order) { return order.client_id.substr(kMarkEnd, 1); }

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

Answer<InstrumentGrid> OrderFlow::settled_grid(const Symbol& symbol) {
    if (settle(symbol)) return venue_->grid(symbol);
    return decode_error(
        fill("nothing is ordered in {} until it is known what became of the last order", symbol.str()),
        Sense::unclear);
}

bool OrderFlow::await(const std::function<bool(const LiveOrder&)>& is_awaited) {
    const VenueBackend::Patience patience(*venue_);
    const std::int64_t deadline = venue_->now() + kPatience;
    for (auto pause = 100ms;; pause = std::min(2 * pause, 1000ms)) {
        const auto waits = [&](const LiveOrder& order) { return !order.is_over && is_awaited(order); };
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
    const auto is_asked = [&](const LiveOrder& order) {
        return !order.is_over && (!is_asked_for || is_asked_for(order));
    };
    std::ranges::copy_if(state.orders, std::back_inserter(asked), is_asked);
    if (asked.empty()) return {};
    const Answer<std::vector<Answer<OrderState>>> states = venue_->look_up(asked);
    if (!states) return std::unexpected(states.error());
    Answer<void> told;
    bool lacks_some = false;
    for (std::size_t i = 0; i < asked.size(); ++i) {
        const Answer<OrderState>& state = (*states)[i];
        if (state) {
            LiveOrder& order = *find(asked[i].client_id);
            learn(order, *state);
            lacks_some |= order.is_missing && !asked[i].is_missing;
        } else {
            told = std::unexpected(LiveError{
                fill("an order of {} can't be followed: {}", asked[i].symbol.str(), state.error().text),
                Sense::refused});
        }
    }
    if (lacks_some) venue_->wait(3000ms);  // they may be there again by then
    return told;
}

void OrderFlow::learn(LiveOrder& order, const OrderState& now) {
    if (now.stage == OrderState::Stage::absent) {
        // A new order can be missing for a moment. An old one was never there, or it is forgotten; but one that
        // was there is looked for once more, a little later.
        const bool is_sure = !order.is_known || std::exchange(order.is_missing, true);
        order.is_over = is_sure && venue_->asked_at() > order.expiry + (order.is_known ? kUnlisted : kLate);
        if (!is_sure) ++news_;
        return;
    }
    order.is_known = true;
    order.is_missing = false;
    order.venue_id = now.venue_id;
    state.own_ids.by_id[now.venue_id] = venue_->now();
    for (const std::string& child : now.children) state.own_ids.by_id[child] = venue_->now();
    if (now.traded.units < order.traded.units - kFlat) return;  // an answer from before the last one

    const Traded traded = now.traded - order.traded;
    order.traded = now.traded;
    order.is_over = now.stage == OrderState::Stage::over;
    const bool was_to_trade = !order.rests() || !now.children.empty();
    if (order.is_over && order.traded.units <= 0.0 && was_to_trade)
        log.add({fill("an order of {} was cancelled by its venue, and has traded nothing", order.symbol.str()),
                 Sense::refused});
    if (traded.units <= 0.0) return;
    ++news_;
    const double spent = toward(order.side, traded.cost) + traded.fee;
    move(order.symbol, toward(order.side, traded.units), venue_->now());
    account_.cash -= spent;
    account_.funds -= spent;
    if (state.run && !order.is_of_run) state.others_fills.push_back(order.as_fill(traded, venue_->now()));
    if (LiveHolding* holding = holding_of(order)) {
        const double before = holding->units;
        holding->units += toward(order.side, traded.units);
        // A stop is for whole lots, and so it can be for a little more than what it closes.
        if (is_protective(order.kind) && holding->units * before < 0.0) holding->units = 0.0;
    }
    if (is_protective(order.kind)) spend_guards(order, traded.units);
}

void OrderFlow::move(const Symbol& symbol, double units, std::int64_t time) {
    const std::string asset = venue_->asset_of(symbol);
    account_.holdings[asset].units += units;
    state.held.by_asset[asset] += units;
    traded_at_[asset] = std::max(traded_at_[asset], time);
}

LiveHolding* OrderFlow::holding_of(const LiveOrder& order) {
    LiveTrader& trader = state.trader_of(order);
    LiveHolding* found = nullptr;
    for (LiveHolding& holding : trader.holdings) {
        if (holding.symbol != order.symbol || !order.client_id.starts_with(holding.mark)) continue;
        if (holding.has(order.id)) return &holding;
        if (&trader == &state.user && !found) found = &holding;
    }
    return found;
}

// A wish that was granted is none any more, or the next order for it would sell as much again.
void OrderFlow::spend_guards(const LiveOrder& order, double units) {
    LiveHolding* holding = holding_of(order);
    Guards* guards = holding ? &holding->guards : state.trader_of(order).guards.find(order.symbol);
    if (!guards) return;
    // What the venue doesn't take in one order trades in several, one after the other.
    const bool goes_on = holding && std::fabs(holding->units) > (1.0 - kAll) * order.units;
    const bool is_done = order.is_over && !goes_on && is_flat(order.units - order.traded.units, order.units);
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

}  // namespace torvex
