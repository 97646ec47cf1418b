#include <algorithm>

#include "portfolio/net.h"
#include "portfolio/shares.h"

namespace torvex {
namespace {

// What the requests come to at some prices, which ends them.
SymbolTable<Net> take_requests(Clearing& clearing, Wallet& account, const Prices& prices) {
    for (std::size_t row = 0; row < clearing.ledgers.size(); ++row) {
        clearing.settle_requests(row, account, prices);
    }
    SymbolTable<Net> nets = netted(clearing, account);
    for (auto& asked : clearing.requests) asked.clear();
    return nets;
}

// How the account is asked on a bar.
struct Terms {
    double equity;         // of all ledgers
    bool is_told_at_open;  // what the order of several children comes to by then
    bool is_tight;         // whether there is hardly money for all
};

// A paper account is told at the open what the order of several children comes to by then. Until then it is for a share of
// the account, unless it only makes a position smaller: units could be refused for want of what a sibling has lost.
//
// A real account cuts an order for a share to what it can carry when that fills. But the order also moves what siblings hold
// who ask for nothing, so beside those it is for units. Only where money is tight it can't be: units for which it does
// not quite suffice are refused, again and again.
Submission send(Wallet& account, const Net& net, double price, const Terms& terms) {
    const Symbol& symbol = net.flow.symbol;
    const double target = net.target();
    const bool are_shares =
        is_flat(target - net.shares, target) || (terms.is_tight && net.growth() > 0.0 && !is_flat(net.shares));
    const bool is_share = terms.is_told_at_open ? !only_shrinks(net.held, target) : are_shares;
    if (!is_share || is_flat(target) || terms.equity <= 0.0) return account.set_position({symbol, target});
    const double share = target * price / terms.equity / account.deployment();
    return account.set(symbol, target > 0.0 ? Side::buy : Side::sell, Size::value_fraction(share));
}

// Asks the account, or lets the children trade with each other. What has waited for the symbol is replaced.
void place(Clearing& clearing, Wallet& account, Net& net, const Terms& terms) {
    Flow& flow = net.flow;
    if (const Flow* replaced = clearing.waiting.find(flow.symbol); replaced && replaced->stands) {
        if (replaced->order) account.cancel(*replaced->order);
        clearing.waiting.erase(flow.symbol);
    }
    clearing.crossed.erase(flow.symbol);
    if (account.outbox()) flow.is_at_venue = true;
    if (net.is_crossed()) {
        clearing.crossed[flow.symbol] = std::move(flow);
        return;
    }
    const Submission order = send(account, net, clearing.marks(flow.symbol), terms);
    if (!order) return clearing.turn_down(flow, order.error());
    flow.order = *order;
    clearing.waiting[flow.symbol] = std::move(flow);
}

// Puts what waits for the bar back among the requests, and notes the account's order for each symbol, if there is one.
void ask_again(Clearing& clearing, const Snapshot& bar) {
    const auto asks_again = [&](const Flow& flow) {
        const Candle* candle = bar.bar_of(flow.symbol);
        const auto has_request = [](const Move& move) { return move.request.has_value(); };
        if (!flow.stands || !candle || !is_price(opening(*candle))) return false;
        if (!std::ranges::all_of(flow.moves, has_request)) return false;
        for (const Move& move : flow.moves) clearing.requests[move.row][flow.symbol] = *move.request;
        clearing.targets[flow.symbol].order = flow.order;
        return true;
    };
    // Most are about to wait again, and keep their places.
    for (auto& [symbol, flow] : clearing.waiting) flow.stands &= !asks_again(flow);
    clearing.crossed.erase_if(asks_again);
}

// Whether somebody waits for more than to be out, or the account is to do more than hold less.
bool awaits_size(const Clearing& clearing, const SymbolTable<Flow>& flows) {
    const auto has_size = [](const Move& move) {
        return move.request && move.request->size != Size::units(0.0);
    };
    return std::ranges::any_of(flows, [&](const auto& entry) {
        const Flow& flow = entry.second;
        const double held = clearing.position(flow.symbol);
        return !only_shrinks(held, held + flow.delta) || std::ranges::any_of(flow.moves, has_size);
    });
}

}  // namespace

// A venue may be out of reach for several bars. The account is asked for the position of all children together: where one of
// them holds something else by now, what the others wait for is another one.
void Clearing::ask_for_what_waits(Wallet& account) {
    const Outbox* outbox = account.outbox();
    if (!outbox) return;
    waiting.erase_if([&](Flow& flow) {
        flow.stands = flow.order && outbox->is_waiting(*flow.order);
        if (!flow.stands || outbox->only_watches()) return false;
        const auto has_traded = [&](const Move& move) {
            return std::fabs(move.delta) <= kLot * std::fabs(ledgers[move.row].position(flow.symbol));
        };
        for (const Move& move : flow.moves) {
            if (move.request && !has_traded(move)) requests[move.row][flow.symbol] = *move.request;
        }
        const bool is_over = std::ranges::all_of(flow.moves, has_traded);
        if (is_over) account.cancel(*flow.order);
        return is_over;
    });
}

void Clearing::submit_orders(Wallet& account) {
    if (const Outbox* outbox = account.outbox(); outbox && outbox->only_watches()) return refuse_requests();
    ask_for_nobody();
    const auto asks_nothing = [](const SymbolTable<Request>& asked) { return asked.empty(); };
    if (std::ranges::all_of(requests, asks_nothing)) return;  // as on most bars
    SymbolTable<Net> nets = take_requests(*this, account, {marks});

    const bool is_told_at_open = account.stepped_bars() && has_siblings();
    const Growth growth = is_told_at_open ? Growth() : growth_of(*this, account, nets);
    fit_to_room(nets, *this, growth);
    const Terms terms{equity({marks}), is_told_at_open, growth.is_tight()};
    std::vector<Net*> queue;  // as they were asked for
    for (auto& [symbol, net] : nets) queue.push_back(&net);
    std::ranges::sort(queue, {}, [](const Net* net) { return net->flow.moves.front().id; });
    for (Net* net : queue) place(*this, account, *net, terms);
}

void Clearing::settle_at_open(const Snapshot& bar, Wallet& account,
                              const std::function<void()>& open_children) {
    if (!targets.empty()) targets.clear();
    // The account itself sizes what an only child asks for.
    if (!has_siblings()) return open_children();
    if (!awaits_size(*this, waiting) && !awaits_size(*this, crossed)) return;
    ask_again(*this, bar);
    open_children();
    if (targets.empty()) return;

    SymbolTable<Net> nets = take_requests(*this, account, {marks, &bar});
    for (auto& [symbol, target] : targets) {
        Net* net = nets.find(symbol);  // none where all were refused
        const bool trades = net && !is_flat(net->flow.delta, net->held);
        target.units = trades ? net->target() : account.position(symbol).units;
        if (!trades) waiting.erase(symbol);
        if (!net) continue;
        if (trades) net->flow.order = target.order;
        (trades ? waiting : crossed)[symbol] = std::move(net->flow);
    }
}

}  // namespace torvex
