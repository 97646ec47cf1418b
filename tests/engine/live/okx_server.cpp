// Sizes are in contracts of 0.1. Rows of fills come in any order, ten a page; triggered stops trade as other
// orders.
#include "base/numbers.h"
#include "servers.h"

namespace torvex {
namespace {

constexpr double kContract = 0.1;
constexpr std::size_t kPage = 100;

std::string text(const Json& value) { return value.text() ? *value.text() : std::string(); }
std::string written(double value) { return plain(std::round(value * 1e9) / 1e9); }

http::Response answer(Json::List rows, const char* code = "0") {
    return {.status = 200,
            .body = Json(Json::Object{{"code", code}, {"msg", ""}, {"data", std::move(rows)}}).write()};
}
http::Response refuse_row(const char* code, const char* message) {
    return answer({Json::Object{{"sCode", code}, {"sMsg", message}}}, "1");
}
http::Response refuse_all(const char* code) {
    return {.status = 200, .body = fill("{\"code\": \"{}\", \"msg\": \"no\", \"data\": []}", code)};
}

const char* state_of(const Exchange::Order& order) {
    if (order.is_open) return order.traded.units > 0 ? "partially_filled" : "live";
    return order.units - order.traded.units < 1e-9 ? "filled" : "canceled";
}

Json row_of(const Exchange::Order& order) {
    const double units = order.traded.units;
    return Json::Object{{"instId", order.symbol.str()},
                        {"ordId", order.child.empty() ? order.id : order.child},
                        {"clOrdId", order.child.empty() ? order.client_id : ""},
                        {"side", order.side == Side::buy ? "buy" : "sell"},
                        {"ordType", order.kind == OrderKind::limit ? "limit" : "optimal_limit_ioc"},
                        {"px", order.price > 0 ? written(order.price) : ""},
                        {"sz", written(order.units / kContract)},
                        {"state", state_of(order)},
                        {"accFillSz", written(units / kContract)},
                        {"avgPx", units > 0 ? plain(order.traded.cost / units) : ""},
                        {"fee", plain(-order.traded.fee)},
                        {"cTime", std::to_string(order.time)}};
}

bool is_algo(const Exchange::Order& order) {
    return order.kind == OrderKind::stop || order.kind == OrderKind::take_profit;
}

Json algo_row_of(const Exchange::Order& order) {
    const bool is_stop = order.kind == OrderKind::stop;
    const char* state = order.is_triggered ? "effective" : order.is_open ? "live" : "canceled";
    const std::string target = order.take_profit ? written(*order.take_profit) : "";
    return Json::Object{{"instId", order.symbol.str()},
                        {"algoId", order.id},
                        {"algoClOrdId", order.client_id},
                        {"side", order.side == Side::buy ? "buy" : "sell"},
                        {"sz", written(order.units / kContract)},
                        {"slTriggerPx", is_stop ? written(order.price) : ""},
                        {"tpTriggerPx", is_stop ? target : written(order.price)},
                        {"state", state},
                        {"triggerTime", order.is_triggered ? std::to_string(order.triggered_at) : ""},
                        {"ordIdList", order.child.empty() ? Json::List() : Json::List{order.child}},
                        {"cTime", std::to_string(order.time)}};
}

class Okx {
public:
    Okx(Exchange& exchange, const http::Request& request) : exchange_(exchange), request_(request) {
        if (!request.body.empty()) body_ = *parse_json(request.body);
        if (body_.list()) body_ = Json(body_.list()->front());
    }

    http::Response answer_to(std::string_view path) {
        const bool posts = !request_.body.empty();
        const std::string named = posts ? text(body_["instId"]) : asked("instId");
        if (!named.empty() && !exchange_.prices.contains(Symbol(named))) return refuse_all("51001");
        if (path == "public/instruments") return instrument();
        if (path == "market/tickers") return prices();
        if (path == "account/config")
            return answer({Json::Object{{"posMode", "net_mode"}, {"acctLv", "2"}, {"uid", "12"}}});
        if (path == "account/balance") return balance();
        if (path == "account/positions") return positions();
        if (path.starts_with("account/bills")) return transfers();
        if (path == "trade/order") return posts ? place(false) : look_up();
        if (path == "trade/order-algo") return posts ? place(true) : look_up_algo();
        if (path == "trade/cancel-order") return cancel("ordId", "51400");
        if (path == "trade/cancel-algos") return cancel("algoId", "51412");
        if (path == "trade/fills" || path == "trade/fills-history") return fills();
        return list(path);
    }

private:
    std::string asked(std::string_view key) const {
        const auto found = std::ranges::find(request_.query, key, &std::pair<std::string, std::string>::first);
        return found == request_.query.end() ? "" : found->second;
    }

    http::Response instrument() const {
        return answer({Json::Object{{"instId", asked("instId")},
                                    {"ctType", "linear"},
                                    {"settleCcy", "USDT"},
                                    {"ctVal", "0.1"},
                                    {"lotSz", "0.1"},
                                    {"minSz", "0.1"},
                                    {"maxMktSz", written(exchange_.largest / kContract)},
                                    {"tickSz", "0.01"}}});
    }
    http::Response prices() const {
        Json::List rows;
        for (const auto& [symbol, price] : exchange_.prices)
            rows.push_back(Json::Object{{"instId", symbol.str()}, {"last", plain(price)}});
        return answer(rows);
    }
    http::Response balance() {
        double equity = exchange_.shown_cash();
        for (const auto& [symbol, price] : exchange_.prices) equity += exchange_.shown_units(symbol) * price;
        const Json money = Json::Object{{"ccy", "USDT"}, {"eq", plain(equity)}, {"availBal", plain(equity)}};
        return answer({Json::Object{{"totalEq", "1"}, {"details", Json::List{money}}}});
    }
    http::Response positions() {
        Json::List rows;
        for (const auto& [symbol, units] : exchange_.positions) {
            if (!exchange_.prices.contains(symbol)) continue;
            rows.push_back(Json::Object{{"instId", symbol.str()},
                                        {"pos", written(exchange_.shown_units(symbol) / kContract)},
                                        {"lever", "3"},
                                        {"markPx", plain(exchange_.prices[symbol])}});
        }
        return answer(rows);
    }

    http::Response transfers() const {
        Json::List rows;
        for (std::size_t i = exchange_.transfers.size(); i-- > 0;) {
            const auto [time, amount] = exchange_.transfers[i];
            rows.push_back(Json::Object{
                {"billId", std::to_string(i + 1)}, {"balChg", plain(amount)}, {"ts", std::to_string(time)}});
        }
        return answer(rows);
    }

    http::Response place(bool is_algo) {
        for (const http::Header& header : request_.headers) {
            if (header.name == "expTime" && *parse_integer<std::int64_t>(header.value) < exchange_.now) {
                return refuse_all("51000");
            }
        }
        const std::string name = text(body_[is_algo ? "algoClOrdId" : "clOrdId"]);
        if (name.size() > 32) return refuse_all("51000");
        const Exchange::Order* same = exchange_.find(&Exchange::Order::client_id, name);
        if (same && same->is_open) return refuse_row("51016", "Client order ID already exists");
        const auto stop = parse_num(body_["slTriggerPx"]), target = parse_num(body_["tpTriggerPx"]);
        Exchange::Order order{.id = "",
                              .client_id = name,
                              .symbol = Symbol(text(body_["instId"])),
                              .side = text(body_["side"]) == "buy" ? Side::buy : Side::sell,
                              .kind = OrderKind::market,
                              .units = parse_num(body_["sz"]).value() * kContract,
                              .price = 0,
                              .take_profit = stop ? target : std::nullopt,
                              .reduces = body_["reduceOnly"].boolean() && *body_["reduceOnly"].boolean(),
                              .time = 0};
        if (is_algo) {
            order.kind = stop ? OrderKind::stop : OrderKind::take_profit;
            order.price = stop ? *stop : *target;
            const double price = exchange_.prices[order.symbol];
            const bool sells = order.side == Side::sell;
            if (stop && (sells ? *stop >= price : *stop <= price))
                return refuse_row("51280", "SL beyond the price");
            if (target && (sells ? *target <= price : *target >= price))
                return refuse_row("51279", "TP beyond");
        } else if (text(body_["ordType"]) == "limit") {
            order.kind = OrderKind::limit;
            order.price = parse_num(body_["px"]).value();
        }
        if (order.kind != OrderKind::limit && order.units > exchange_.largest + 1e-9)
            return refuse_row("51202", "larger than the largest order");
        if (const char* error = exchange_.add(order)) return refuse_row("51008", error);
        return answer(
            {Json::Object{{is_algo ? "algoId" : "ordId", exchange_.orders.back().id}, {"sCode", "0"}}});
    }
    http::Response cancel(const char* key, const char* code) {
        std::string id = text(body_[key]);
        if (const Exchange::Order* order = exchange_.find(&Exchange::Order::child, id)) id = order->id;
        const Exchange::Order* order = exchange_.find(&Exchange::Order::id, id);
        const bool is_triggered = order && order->is_triggered && id == text(body_["algoId"]);
        if (is_triggered || !exchange_.cancel(id)) return refuse_row(code, "it is over");
        return answer({Json::Object{{"sCode", "0"}}});
    }

    // One that a stop has placed is, for a moment, and one that was cancelled unfilled after two hours.
    bool is_missing(const Exchange::Order& order) const {
        const bool is_void = !order.is_open && order.traded.units == 0;
        return exchange_.now - order.triggered_at < 300 ||
               (is_void && exchange_.now - order.time > 2 * 3'600'000);
    }

    http::Response look_up() {
        const std::string id = asked("ordId"), name = asked("clOrdId");
        const Exchange::Order* order = !name.empty() ? exchange_.find(&Exchange::Order::client_id, name)
                                                     : exchange_.find(&Exchange::Order::child, id);
        if (!order) order = exchange_.find(&Exchange::Order::id, id);
        if (order && is_missing(*order)) return refuse_all("51603");
        return order && !(is_algo(*order) && order->child.empty()) ? answer({row_of(*order)})
                                                                   : refuse_all("51603");
    }
    http::Response look_up_algo() {
        const Exchange::Order* order = exchange_.find(&Exchange::Order::client_id, asked("algoClOrdId"));
        return order ? answer({algo_row_of(*order)}) : refuse_all("51603");
    }

    // Newest first, after the one that is named.
    http::Response list(std::string_view path) {
        const bool wants_algos = path.contains("algo"), wants_open = path.contains("pending");
        std::string after = asked("after");
        if (const Exchange::Order* last = exchange_.find(&Exchange::Order::child, after)) after = last->id;
        Json::List rows;
        for (auto order = exchange_.orders.rbegin(); order != exchange_.orders.rend(); ++order) {
            const bool is_open = wants_algos ? order->is_open && !order->is_triggered : order->is_open;
            if (is_algo(*order) != wants_algos || is_open != wants_open) continue;
            if (wants_algos && order->take_profit.has_value() != (asked("ordType") == "oco")) continue;
            if (wants_algos && !wants_open && !order->is_triggered) continue;
            if (!after.empty() && order->id >= after) continue;
            rows.push_back(wants_algos ? algo_row_of(*order) : row_of(*order));
            if (rows.size() == kPage) break;
        }
        return answer(rows);
    }
    http::Response fills() {
        const std::string after = asked("after"), wanted = asked("ordId");
        Json::List rows;
        for (auto fill = exchange_.executions.rbegin(); fill != exchange_.executions.rend(); ++fill) {
            if (!after.empty() && fill->number >= *parse_integer<std::uint64_t>(after)) continue;
            if (!wanted.empty() && fill->order_id != wanted) continue;
            const Exchange::Order& order = exchange_.orders[fill->order];
            rows.push_back(Json::Object{{"instId", fill->symbol.str()},
                                        {"billId", std::to_string(fill->number)},
                                        {"ordId", fill->order_id},
                                        {"clOrdId", order.child.empty() ? order.client_id : ""},
                                        {"side", fill->side == Side::buy ? "buy" : "sell"},
                                        {"fillSz", written(fill->units / kContract)},
                                        {"fillPx", plain(fill->price)},
                                        {"fee", plain(-fill->fee)},
                                        {"ts", std::to_string(fill->time)}});
            if (rows.size() == kPage) break;
        }
        std::ranges::shuffle(rows, exchange_.random);
        return answer(rows);
    }

    Exchange& exchange_;
    const http::Request& request_;
    Json body_;
};

}  // namespace

http::Response okx_server(Exchange& exchange, const http::Request& request) {
    exchange.has_children = true;
    for (const http::Header& header : request.headers) {
        const bool is_time = header.name == "OK-ACCESS-TIMESTAMP";
        if (is_time &&
            (header.value < iso_time(exchange.now - 30'000) || header.value > iso_time(exchange.now + 30'000)))
            return {.status = 401, .body = R"({"code": "50102", "msg": "Timestamp request expired"})"};
    }
    return Okx(exchange, request).answer_to(request.address.substr(request.address.find("/api/v5/") + 8));
}

}  // namespace torvex
