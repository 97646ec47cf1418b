#include <algorithm>

#include "portfolio/clearing.h"

namespace torvex {
namespace {

// What all children ask for in one symbol.
struct Net {
    Flow flow{};
    double held = 0.0;    // by the account, in signed units
    double shares = 0.0;  // the targets of those who want shares of their accounts
    double ceiling = std::numeric_limits<double>::infinity();  // the lowest

    void add(const Flow::Move& move) {
        flow.moves.push_back(move);
        flow.delta += move.delta;
    }
    // Of a position that all leave, roundings may remain.
    double target() const {
        const double units = held + flow.delta;
        return is_flat(units, held) ? 0.0 : units;
    }
    double growth() const {
        const double growth = std::fabs(target()) - std::fabs(held);
        return is_flat(growth, held) ? 0.0 : std::fmax(growth, 0.0);
    }
    double shrinkage() const { return std::fmax(std::fabs(held) - std::fabs(target()), 0.0); }
    // Takes units from those who make the position larger.
    void cut(double units) {
        const Side side = target() < 0.0 ? Side::sell : Side::buy;
        double growing = 0.0;
        for (const Flow::Move& move : flow.moves) growing += std::fmax(toward(side, move.delta), 0.0);
        if (units == 0.0 || growing == 0.0) return;
        for (Flow::Move& move : flow.moves) {
            if (toward(side, move.delta) > 0.0) move.delta *= 1.0 - units / growing;
        }
        flow.delta -= toward(side, units);
        shares -= toward(side, units);
    }
    // Whether the children can trade it all with each other.
    bool is_crossed() const {
        double most = 0.0;
        for (const Flow::Move& move : flow.moves) most = std::fmax(most, std::fabs(move.delta));
        return is_flat(flow.delta, most) && !is_flat(most);
    }
};

SymbolTable<Net> netted(const Clearing& clearing, const Wallet& account) {
    SymbolTable<Net> nets;
    for (std::size_t row = 0; row < clearing.ledgers.size(); ++row) {
        for (const auto& [symbol, request] : clearing.requests[row]) {
            Net& net = nets[symbol];
            const double delta = request.target - clearing.ledgers[row].position(symbol);
            net.held = account.position(symbol).units;
            net.flow.symbol = symbol;
            net.add({row, delta, request.id, request});
            net.ceiling = std::fmin(net.ceiling, account.ceiling(symbol, request.size).multiple);
            if (request.size.is_share_of_account()) net.shares += request.target;
        }
    }
    for (auto& [symbol, net] : nets) {
        // An order that still waits for a bar is replaced, but not what siblings have asked for with it.
        const Flow* replaced = clearing.standing(symbol);
        if (!replaced) continue;
        for (const Flow::Move& move : replaced->moves) {
            if (std::ranges::find(net.flow.moves, move.row, &Flow::Move::row) == net.flow.moves.end())
                net.add(move);
        }
    }
    return nets;
}

// The value by which the positions are to grow, and by which the account can still carry more.
struct Growth {
    double asked = 0.0, room = 0.0;

    bool is_tight() const { return asked > 0.5 * room; }
};
Growth growth_of(const Marks& prices, const Wallet& account, const SymbolTable<Net>& nets, double equity) {
    Growth growth;
    double gross = 0.0, ceiling = std::numeric_limits<double>::infinity();
    for (const auto& [symbol, net] : nets) {
        growth.asked += net.growth() * prices(symbol);
        ceiling = std::fmin(ceiling, net.ceiling);
    }
    if (growth.asked == 0.0) return growth;
    for (const auto& [symbol, units] : account.positions()) {
        gross += std::fabs(units) * prices(symbol);
    }
    growth.room = ceiling * equity - gross;
    return growth;
}

// A sibling that has lost more than it had takes room from the others. They share what is left alike: the first orders
// would take it all, and of a pair only one leg.
void fit_to_room(SymbolTable<Net>& nets, const Clearing& clearing, const Growth& growth) {
    double room = growth.room;
    for (const auto& [symbol, net] : nets) room += net.shrinkage() * clearing.marks(symbol);
    const double missing = growth.asked - room;
    const bool is_shared = clearing.ledgers.size() > 1 && nets.size() > 1;
    if (!is_shared || room <= 0.0 || missing <= tolerance(growth.asked)) return;
    for (auto& [symbol, net] : nets) net.cut(net.growth() * missing / growth.asked);
}

// A paper account is told at the open what the order of several children comes to by then. Until then it is for a share of
// the account, unless it only makes a position smaller: units could be refused for want of what a sibling has lost.
//
// A real account cuts an order for a share to what it can carry when that fills. But the order also moves what siblings hold
// who ask for nothing, so beside those it is for units. Only where money is tight it can't be: units for which it does
// not quite suffice are refused, again and again.
Submission send(Wallet& account, const Net& net, double price, double equity, bool is_told_at_open,
                bool is_tight) {
    const Symbol& symbol = net.flow.symbol;
    const double target = net.target();
    const bool are_shares =
        is_flat(target - net.shares, target) || (is_tight && net.growth() > 0.0 && !is_flat(net.shares));
    const bool is_share = is_told_at_open ? !only_shrinks(net.held, target) : are_shares;
    if (!is_share || is_flat(target) || equity <= 0.0) return account.set_position({symbol, target});
    const double share = target * price / equity / account.deployment();
    return account.set(symbol, target > 0.0 ? Side::buy : Side::sell, Size::value_fraction(share));
}

// Puts what waits for the bar back among the requests, and notes the account's order for each symbol, if there is one.
void ask_again(Clearing& clearing, const Snapshot& bar) {
    const auto asks_again = [&](const Flow& flow) {
        const Candle* candle = bar.bar_of(flow.symbol);
        const auto has_request = [](const Flow::Move& move) { return move.request.has_value(); };
        if (!flow.stands || !candle || !is_price(opening(*candle))) return false;
        if (!std::ranges::all_of(flow.moves, has_request)) return false;
        for (const Flow::Move& move : flow.moves) clearing.requests[move.row][flow.symbol] = *move.request;
        clearing.targets[flow.symbol].order = flow.order;
        return true;
    };
    // Most are about to wait again, and keep their places.
    for (auto& [symbol, flow] : clearing.waiting) flow.stands &= !asks_again(flow);
    clearing.crossed.erase_if(asks_again);
}

// Whether somebody waits for more than to be out, or the account is to do more than hold less.
bool awaits_size(const Clearing& clearing, const SymbolTable<Flow>& flows) {
    const auto has_size = [](const Flow::Move& move) {
        return move.request && move.request->size != Size::units(0.0);
    };
    return std::ranges::any_of(flows, [&](const auto& entry) {
        const Flow& flow = entry.second;
        const double held = clearing.position(flow.symbol);
        return !only_shrinks(held, held + flow.delta) || std::ranges::any_of(flow.moves, has_size);
    });
}

}  // namespace

Clearing::Clearing(std::vector<double> cash)
    : triggers(cash.size()),
      requests(cash.size()),
      dues(cash.size()),
      least_cash(cash.size()),
      moved(cash.size()),
      opening_cash(std::move(cash)) {
    for (const double own : opening_cash) ledgers.push_back({own});
}

double Clearing::equity(const Prices& prices) const {
    double equity = unclaimed.equity(prices);
    for (const Ledger& ledger : ledgers) equity += ledger.equity(prices);
    return equity;
}

bool Clearing::is_at_rest() const {
    const auto is_empty = [](const SymbolTable<ExitLevels>& levels) { return levels.empty(); };
    const auto is_held = [&](const auto& own) { return !is_flat(position(own.first)); };
    const auto are_held = [&](const Ledger& ledger) { return std::ranges::all_of(ledger.positions, is_held); };
    return waiting.empty() && crossed.empty() && resting.empty() && unclaimed.positions.empty() &&
           std::ranges::all_of(triggers, is_empty) && std::ranges::all_of(ledgers, are_held);
}

std::vector<FillShare> Clearing::submit_orders(Wallet& account) {
    has_begun = true;
    const Outbox* outbox = account.outbox();
    for (auto& [symbol, flow] : waiting) flow.stands |= outbox && flow.order && outbox->is_waiting(*flow.order);
    const auto asks_nothing = [](const SymbolTable<Request>& asked) { return asked.empty(); };
    if (unclaimed.positions.empty() && std::ranges::all_of(requests, asks_nothing))
        return {};  // as on most bars
    for (std::size_t row = 0; row < ledgers.size(); ++row) settle_requests(row, account, {marks});
    std::vector<FillShare> claimed = claim_strays();
    SymbolTable<Net> nets = netted(*this, account);
    for (const auto& [symbol, units] : strays()) {
        const Flow* waits = waiting.find(symbol);
        if (nets.find(symbol) || (waits && waits->stands)) continue;  // one order at a time
        account.set_position({symbol, account.position(symbol).units - units});
    }
    if (nets.empty()) return claimed;
    for (auto& asked : requests) asked.clear();

    const double equity = this->equity({marks});
    const bool is_told_at_open = account.stepped_bars() && ledgers.size() > 1;
    const Growth growth = is_told_at_open ? Growth() : growth_of(marks, account, nets, equity);
    fit_to_room(nets, *this, growth);
    std::vector<Net*> queue;  // as they were asked for
    for (auto& [symbol, net] : nets) queue.push_back(&net);
    std::ranges::sort(queue, {}, [](const Net* net) { return net->flow.moves.front().id; });
    for (Net* net : queue) {
        Flow& flow = net->flow;
        if (const Flow* replaced = waiting.find(flow.symbol); replaced && replaced->stands) {
            if (replaced->order) account.cancel(*replaced->order);
            waiting.erase(flow.symbol);
        }
        crossed.erase(flow.symbol);
        if (net->is_crossed()) {
            crossed[flow.symbol] = std::move(flow);
        } else if (const Submission order =
                       send(account, *net, marks(flow.symbol), equity, is_told_at_open, growth.is_tight())) {
            flow.order = *order;
            waiting[flow.symbol] = std::move(flow);
        } else {
            turn_down(flow, order.error());
        }
    }
    return claimed;
}

void Clearing::settle_at_open(const Snapshot& bar, Wallet& account) {
    if (!targets.empty()) targets.clear();
    // The account itself sizes what an only child asks for.
    if (ledgers.size() == 1 || !(awaits_size(*this, waiting) || awaits_size(*this, crossed))) return;
    ask_again(*this, bar);
    if (targets.empty()) return;

    const Prices opens{marks, &bar};
    for (std::size_t row = 0; row < ledgers.size(); ++row) settle_requests(row, account, opens);
    SymbolTable<Net> nets = netted(*this, account);
    for (auto& asked : requests) asked.clear();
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
