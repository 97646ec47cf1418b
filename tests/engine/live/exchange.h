// A simulated venue: balances, prices, orders that fill in parts and at any moment, and a user who trades as well.
// What it says over the wire is the business of the servers in servers.h.
#pragma once

#include <algorithm>
#include <map>
#include <random>

#include "live/venue/backend.h"

namespace torvex {

class Exchange {
public:
    struct Order {
        std::string id, client_id;
        Symbol symbol;
        Side side;
        OrderKind kind;
        double units, price;  // the price is 0 for market orders
        std::optional<double> take_profit;
        bool reduces;
        std::int64_t time;
        bool is_triggered = false, is_open = true;
        Traded traded{};
        std::int64_t triggered_at = 0;
        std::string child{};            // under which a triggered stop trades, where the venue has it so
        std::optional<double> limit{};  // beyond which a triggered stop does not trade
    };
    struct Execution {
        std::uint64_t number;
        std::string order_id;
        Symbol symbol;
        Side side;
        double units, price, fee;
        std::int64_t time;
        std::size_t order;
    };

    Exchange(bool is_spot, std::uint64_t seed) : is_spot(is_spot), random(seed) {}

    double uniform(double low, double high) { return std::uniform_real_distribution(low, high)(random); }
    bool chance(double probability) { return uniform(0, 1) < probability; }
    std::size_t below(std::size_t count) { return random() % count; }

    // --- what a client asks for ---
    // An error in the venue's words, or nothing.
    const char* add(Order order) {
        const double position = positions[order.symbol];
        if (order.symbol == refused || order.price == refused_price)
            return "not allowed to trade this instrument";
        if (order.units < 1e-9) return "the size is too small";
        if (is_spot && order.side == Side::sell && order.units > position - reserved(order.symbol) + 1e-9) {
            return "insufficient coins";
        }
        if (is_spot && order.side == Side::buy) {
            const double price = order.price > 0 ? order.price : prices[order.symbol];
            if (order.units * price * (1 + fee_rate) > cash) return "insufficient funds";
        }
        if (order.reduces && order.units > toward(order.side, -position) + 1e-9)
            return "larger than the position";
        order.id = std::to_string(1'000'000 + orders.size());
        order.time = now;
        orders.push_back(std::move(order));
        if (orders.back().price == 0) progress(orders.size() - 1, chance(parts) ? uniform(0.1, 0.9) : 1.0);
        return nullptr;
    }
    bool cancel(const std::string& id) {
        for (Order& order : orders) {
            if (order.id != id || !order.is_open) continue;
            order.is_open = false;
            return true;
        }
        return false;
    }
    Order* find(auto key, const std::string& value) {
        const auto found = std::ranges::find_if(orders.rbegin(), orders.rend(),
                                                [&](const Order& order) { return order.*key == value; });
        return found == orders.rend() || value.empty() ? nullptr : &*found;
    }

    // --- what happens meanwhile ---
    // Prices move, stops are set off and whatever can trade does so, or a part of it.
    void happen(double size = 0.003) {
        for (auto& [symbol, price] : prices)
            price = std::clamp(price * uniform(1 - size, 1 + size), 20.0, 500.0);
        trade_on();
    }
    void trade_on() {
        for (std::size_t i = 0; i < orders.size(); ++i) {
            if (!orders[i].is_open || !is_due(orders[i])) continue;
            progress(i, chance(parts) ? uniform(0.1, 0.9) : 1.0);
        }
    }
    void settle() {
        for (std::size_t i = 0; i < orders.size(); ++i) {
            if (orders[i].is_open && is_due(orders[i])) progress(i, 1.0);
        }
    }
    void trade_as_user(const Symbol& symbol, double units) {
        orders.push_back({.id = std::to_string(1'000'000 + orders.size()),
                          .client_id = "",
                          .symbol = symbol,
                          .side = units > 0 ? Side::buy : Side::sell,
                          .kind = OrderKind::market,
                          .units = std::fabs(units),
                          .price = 0,
                          .take_profit = {},
                          .reduces = false,
                          .time = now});
        progress(orders.size() - 1, 1.0);
        users[symbol] += units;
    }

    void bring(double money) {
        cash += money;
        transfers.push_back({now, money});
    }

    void trigger(Order& order) {
        order.is_triggered = true;
        order.triggered_at = now;
        if (has_children) order.child = "9" + order.id;
    }

    // Orders end with the instrument. A swap is settled, and coins stay where they are.
    void delist(const Symbol& symbol) {
        for (Order& order : orders) order.is_open &= order.symbol != symbol;
        if (!is_spot) cash += std::exchange(positions[symbol], 0.0) * prices[symbol];
        prices.erase(symbol);
    }

    // --- what is true ---
    double owned_by_clients(const Symbol& symbol) const {
        double units = 0;
        for (const Order& order : orders) {
            if (order.symbol == symbol && !order.client_id.empty())
                units += toward(order.side, order.traded.units);
        }
        return units;
    }
    double free(const Symbol& symbol) { return shown_units(symbol) - reserved(symbol); }

    // What the balances say, which can be late.
    double shown_units(const Symbol& symbol) {
        return positions[symbol] - add_late([&](const Execution& late) {
                   return late.symbol == symbol ? toward(late.side, late.units) : 0.0;
               });
    }
    double shown_cash() const {
        return cash + add_late([](const Execution& late) {
                   return toward(late.side, late.units * late.price) + late.fee;
               });
    }

    bool is_spot;
    std::mt19937_64 random;
    double parts = 0.3;     // how often an order fills in parts
    double cut_offs = 0.3;  // and how often one at the market ends there
    double fee_rate = 0.001;
    double largest = 2'000;  // order at the market, at venues that have such a limit
    std::int64_t now = 1'800'000'000'000;
    std::int64_t lateness = 0;  // of the balances
    double cash = 100'000;
    std::map<Symbol, double> prices, positions, users;
    std::vector<Order> orders;
    std::vector<Execution> executions;
    std::vector<std::pair<std::int64_t, double>> transfers;  // of the user's money
    bool has_children = false;
    std::optional<Symbol> refused{};  // to everybody
    double refused_price = -1;
    std::uint64_t last_nonce = 0;
    std::size_t tokens = 0;  // that were good
    double asked = 0;        // how much, lately
    std::int64_t asked_at = 0;
    std::string iso_now() const { return iso_time(now); }

private:
    double add_late(auto part_of) const {
        double sum = 0;
        for (auto late = executions.rbegin(); late != executions.rend() && late->time > now - lateness;
             ++late) {
            sum += part_of(*late);
        }
        return sum;
    }
    double reserved(const Symbol& symbol) const {
        double units = 0;
        for (const Order& order : orders) {
            if (order.is_open && order.symbol == symbol && order.side == Side::sell) {
                units += order.units - order.traded.units;
            }
        }
        return units;
    }

    bool is_due(Order& order) {
        const double price = prices[order.symbol];
        const auto is_through = [&](double level, bool is_below) {
            return is_below ? price <= level : price >= level;
        };
        const bool sells = order.side == Side::sell;
        if (order.price == 0 || order.is_triggered) return !order.limit || is_through(*order.limit, !sells);
        if (order.kind == OrderKind::limit) return is_through(order.price, !sells);
        const bool is_stop = order.kind == OrderKind::stop;
        order.is_triggered = is_through(order.price, sells == is_stop) ||
                             (order.take_profit && is_through(*order.take_profit, !sells));
        if (order.is_triggered) trigger(order);
        return order.is_triggered && (!order.limit || is_through(*order.limit, !sells));
    }

    void progress(std::size_t index, double share) {
        Order& order = orders[index];
        const bool is_first = order.traded.units == 0;
        const double left = order.units - order.traded.units;
        const double most = order.reduces ? toward(order.side, -positions[order.symbol]) : left;
        if (left > most + 1e-9 && (is_first || most < 1e-9)) {
            order.is_open = false;  // larger than the position, which others may have closed meanwhile
            return;
        }
        double units = std::fmin(left * share, most);
        if (share < 1) units = std::floor(units / 0.01) * 0.01;
        if (units <= 0) return;
        const double price = prices[order.symbol], fee = units * price * fee_rate;
        order.traded = {order.traded.units + units, order.traded.cost + units * price, order.traded.fee + fee};
        const bool is_cut_off = order.price == 0 && share < 1 && chance(cut_offs);
        if (order.units - order.traded.units < 1e-9 || is_cut_off) order.is_open = false;
        positions[order.symbol] += toward(order.side, units);
        cash -= toward(order.side, units * price) + fee;
        executions.push_back({executions.size() + 1, order.child.empty() ? order.id : order.child, order.symbol,
                              order.side, units, price, fee, now, index});
    }
};

}  // namespace torvex
