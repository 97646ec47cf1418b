// Client ids are forgotten with their orders, lists have fifty rows, and a nonce must be larger than the last. Whoever
// asks too much is turned away until the venue has forgotten some of it. The account is one of Germany, and pairs are
// listed for other venues, too.
#include "base/numbers.h"
#include "servers.h"

namespace torvex {
namespace {

constexpr std::size_t kPage = 50;
constexpr double kMostRequests = 15, kForgottenInSecond = 0.33;

std::string unescaped(std::string_view text) {
    std::string plain;
    for (std::size_t i = 0; i < text.size(); ++i) {
        plain += text[i] == '%' ? static_cast<char>(*parse_digits(text.substr(i + 1, 2), 16)) : text[i];
        if (text[i] == '%') i += 2;
    }
    return plain;
}

http::Response answer(Json result) {
    return {.status = 200,
            .body = Json(Json::Object{{"error", Json::List()}, {"result", std::move(result)}}).write()};
}
http::Response refuse_with(const char* error) {
    return {.status = 200, .body = Json(Json::Object{{"error", Json::List{error}}}).write()};
}

const char* type_of(const Exchange::Order& order) {
    if (order.price == 0) return "market";
    if (order.kind == OrderKind::limit) return "limit";
    return order.kind == OrderKind::stop ? "stop-loss" : "take-profit";
}

Json row_of(const Exchange::Order& order) {
    const bool is_full = order.units - order.traded.units < 1e-9;
    return Json::Object{{"status", order.is_open ? "open"
                                   : is_full     ? "closed"
                                                 : "canceled"},
                        {"cl_ord_id", order.client_id},
                        {"vol", plain(order.units)},
                        {"vol_exec", plain(order.traded.units)},
                        {"cost", plain(order.traded.cost)},
                        {"fee", plain(order.traded.fee)},
                        {"descr", Json::Object{{"pair", order.symbol.str()},
                                               {"type", order.side == Side::buy ? "buy" : "sell"},
                                               {"ordertype", type_of(order)},
                                               {"price", plain(order.price)}}}};
}

// A pair's name in answers, whatever it was asked by.
std::string key_of(const Symbol& symbol) { return "X" + symbol.str().substr(0, 3) + "ZUSD"; }
bool is_named(const Symbol& symbol, std::string_view names) {
    return names.contains(symbol.str()) || names.contains(key_of(symbol));
}

Json pairs(const Exchange& exchange) {
    Json::Object pairs;
    for (const auto& [symbol, price] : exchange.prices) {
        const std::string name = symbol.str(), base = name.substr(0, 3);
        pairs.emplace(key_of(symbol), Json::Object{{"altname", name},
                                                   {"wsname", base + "/USD"},
                                                   {"base", "X" + base},
                                                   {"quote", "ZUSD"},
                                                   {"lot_decimals", 4},
                                                   {"pair_decimals", 2},
                                                   {"ordermin", "0.01"},
                                                   {"costmin", "0.5"},
                                                   {"execution_venue", "international"}});
        pairs.emplace("A" + key_of(symbol), Json::Object{{"altname", name},
                                                         {"base", "X" + base},
                                                         {"quote", "ZUSD"},
                                                         {"lot_decimals", 0},
                                                         {"pair_decimals", 0},
                                                         {"execution_venue", "elsewhere"}});
    }
    return pairs;
}

// Orders are counted apart, and what is turned away counts, too.
bool asks_too_much(Exchange& exchange, std::string_view path) {
    if (path == "AddOrder" || path == "CancelOrder") return false;
    const double seconds =
        static_cast<double>(exchange.now - std::exchange(exchange.asked_at, exchange.now)) / 1000;
    exchange.asked = std::fmax(exchange.asked - seconds * kForgottenInSecond, 0);
    exchange.asked += path == "TradesHistory" || path == "ClosedOrders" ? 2 : 1;
    return exchange.asked > kMostRequests;
}

}  // namespace

http::Response kraken_server(Exchange& exchange, const http::Request& request) {
    const std::string path = request.address.substr(request.address.rfind('/') + 1);
    if (path == "AssetPairs") return answer(pairs(exchange));
    if (path == "Ticker") {
        Json::Object rows;
        for (const auto& [symbol, price] : exchange.prices) {
            if (is_named(symbol, request.query.front().second))
                rows.emplace(key_of(symbol), Json::Object{{"c", Json::List{plain(price), "1"}}});
        }
        return answer(rows);
    }

    std::map<std::string, std::string> form;
    for (std::string_view left = request.body; !left.empty();) {
        const std::size_t end = std::min(left.find('&'), left.size()), equals = left.find('=');
        form[unescaped(left.substr(0, equals))] = unescaped(left.substr(equals + 1, end - equals - 1));
        left.remove_prefix(std::min(end + 1, left.size()));
    }
    const auto nonce = *parse_integer<std::uint64_t>(form["nonce"]);
    if (nonce <= exchange.last_nonce) return refuse_with("EAPI:Invalid nonce");
    exchange.last_nonce = nonce;
    if (asks_too_much(exchange, path)) return refuse_with("EAPI:Rate limit exceeded");

    const std::string name = form["cl_ord_id"];
    const auto newest_first = [&](auto is_wanted, std::size_t offset) {
        Json::Object rows;
        for (auto order = exchange.orders.rbegin(); order != exchange.orders.rend() && rows.size() < kPage;
             ++order) {
            if (!is_wanted(*order) || (!name.empty() && order->client_id != name)) continue;
            if (offset > 0) {
                --offset;
            } else {
                rows.emplace(order->id, row_of(*order));
            }
        }
        return rows;
    };
    const std::size_t offset = parse_integer<std::uint64_t>(form["ofs"]).value_or(0);

    if (path == "BalanceEx") {
        Json::Object balances{
            {"ZUSD", Json::Object{{"balance", plain(exchange.shown_cash() - 100)}, {"hold_trade", "0"}}},
            {"USD.F", Json::Object{{"balance", "100"}}}};
        for (const auto& [symbol, units] : exchange.positions) {
            const double shown = exchange.shown_units(symbol), held = shown - exchange.free(symbol);
            balances.emplace("X" + symbol.str().substr(0, 3),
                             Json::Object{{"balance", plain(shown)}, {"hold_trade", plain(held)}});
        }
        return answer(balances);
    }
    if (path == "AddOrder") {
        if (form["deadline"] < exchange.iso_now()) return refuse_with("EService:Deadline elapsed");
        if (form["deadline"] < iso_time(exchange.now + 2'000) ||
            form["deadline"] > iso_time(exchange.now + 60'000))
            return refuse_with("EGeneral:Invalid arguments:deadline");
        if (name.size() > 18) return refuse_with("EGeneral:Invalid arguments:cl_ord_id");
        if (form["oflags"] != "fciq") return refuse_with("the fee of a sale would be taken in coins");
        const Exchange::Order* same = exchange.find(&Exchange::Order::client_id, name);
        if (same && same->is_open) return refuse_with("EOrder:Duplicate client id");
        const std::string type = form["ordertype"];
        if (type != "limit" && form["trading_agreement"] != "agree")
            return refuse_with("EOrder:Trading agreement required");
        const auto pair = std::ranges::find_if(
            exchange.prices, [&](const auto& entry) { return is_named(entry.first, form["pair"]); });
        if (pair == exchange.prices.end()) return refuse_with("EQuery:Unknown asset pair");
        const char* error = exchange.add({.id = "",
                                          .client_id = name,
                                          .symbol = pair->first,
                                          .side = form["type"] == "buy" ? Side::buy : Side::sell,
                                          .kind = type == "stop-loss"     ? OrderKind::stop
                                                  : type == "take-profit" ? OrderKind::take_profit
                                                  : type == "limit"       ? OrderKind::limit
                                                                          : OrderKind::market,
                                          .units = *parse_real(form["volume"]),
                                          .price = parse_real(form["price"]).value_or(0),
                                          .take_profit = {},
                                          .reduces = false,
                                          .time = 0});
        if (error) return refuse_with(error);
        return answer(Json::Object{{"txid", Json::List{exchange.orders.back().id}}});
    }
    if (path == "CancelOrder") {
        if (!exchange.cancel(form["txid"])) return refuse_with("EOrder:Unknown order");
        return answer(Json::Object{{"count", 1}});
    }
    if (path == "QueryOrders") {
        Json::Object rows;
        for (const Exchange::Order& order : exchange.orders) {
            if (("," + form["txid"] + ",").contains("," + order.id + ","))
                rows.emplace(order.id, row_of(order));
        }
        const auto asked = std::ranges::count(form["txid"], ',') + 1;
        return std::cmp_less(rows.size(), asked) ? refuse_with("EOrder:Unknown order") : answer(rows);
    }
    if (path == "OpenOrders") {
        return answer(
            Json::Object{{"open", newest_first([](const auto& order) { return order.is_open; }, offset)}});
    }
    if (path == "ClosedOrders") {
        const std::int64_t start = parse_integer<std::int64_t>(form["start"]).value_or(0) * 1000;
        const auto is_closed = [&](const auto& order) { return !order.is_open && order.time >= start; };
        return answer(Json::Object{{"closed", newest_first(is_closed, offset)}});
    }
    Json::Object rows;  // TradesHistory
    const std::size_t most = parse_integer<std::uint64_t>(form["limit"]).value_or(kPage);
    for (std::size_t i = offset; i < exchange.executions.size() && rows.size() < most; ++i) {
        const Exchange::Execution& fill = exchange.executions[exchange.executions.size() - 1 - i];
        rows.emplace("T" + std::to_string(fill.number),
                     Json::Object{{"ordertxid", fill.order_id},
                                  {"pair", key_of(fill.symbol)},
                                  {"time", static_cast<double>(fill.time) / 1000},
                                  {"type", fill.side == Side::buy ? "buy" : "sell"},
                                  {"price", plain(fill.price)},
                                  {"vol", plain(fill.units)},
                                  {"fee", plain(fill.fee)}});
    }
    return answer(Json::Object{{"trades", rows}});
}

}  // namespace torvex
