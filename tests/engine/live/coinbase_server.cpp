// A client id that is used again gives the old order, or the answer that there is one, and lists go on by a cursor. Nearly half of all good tokens are
// refused.
#include "base/numbers.h"
#include "live/signatures.h"
#include "live/venue/backend.h"
#include "servers.h"

namespace torvex {
namespace {

constexpr std::size_t kPage = 100;

std::string text(const Json& value) { return value.text() ? *value.text() : std::string(); }
http::Response answer(Json body) { return {.status = 200, .body = body.write()}; }

Json row_of(const Exchange::Order& order) {
    const bool is_full = order.units - order.traded.units < 1e-9;
    const double units = order.traded.units;
    Json::Object terms{{"base_size", plain(order.units)}};
    const char* name = "market_market_ioc";
    if (order.take_profit) {
        name = "trigger_bracket_gtc";
        terms["stop_trigger_price"] = plain(order.price);
        terms["limit_price"] = plain(*order.take_profit);
    } else if (order.price > 0 && order.kind == OrderKind::limit) {
        name = "limit_limit_gtc";
        terms["limit_price"] = plain(order.price);
    } else if (order.price > 0) {
        name = "stop_limit_stop_limit_gtc";
        terms["stop_price"] = plain(order.price);
        terms["stop_direction"] =
            order.kind == OrderKind::stop ? "STOP_DIRECTION_STOP_DOWN" : "STOP_DIRECTION_STOP_UP";
    }
    return Json::Object{{"order_id", order.id},
                        {"client_order_id", order.client_id},
                        {"product_id", order.symbol.str()},
                        {"side", order.side == Side::buy ? "BUY" : "SELL"},
                        {"status", order.is_open ? "OPEN"
                                   : is_full     ? "FILLED"
                                                 : "CANCELLED"},
                        {"filled_size", plain(units)},
                        {"average_filled_price", units > 0 ? plain(order.traded.cost / units) : "0"},
                        {"total_fees", plain(order.traded.fee)},
                        {"order_configuration", Json::Object{{name, terms}}}};
}

http::Response place(Exchange& exchange, const Json& body) {
    const auto placed = [](const Exchange::Order& order) {
        return answer(
            Json::Object{{"success", true}, {"success_response", Json::Object{{"order_id", order.id}}}});
    };
    const std::string name = text(body["client_order_id"]);
    if (const Exchange::Order* same = exchange.find(&Exchange::Order::client_id, name)) {
        if (exchange.tokens % 2) return placed(*same);
        return {.status = 400, .body = R"({"error": "DUPLICATE_CLIENT_ORDER_ID"})"};
    }
    const auto& [kind, terms] = *body["order_configuration"].object()->begin();
    const auto stop = parse_num(terms["stop_price"]), limit = parse_num(terms["limit_price"]),
               bracket = parse_num(terms["stop_trigger_price"]);
    const bool is_up = text(terms["stop_direction"]) == "STOP_DIRECTION_STOP_UP";
    const char* error = exchange.add({.id = "",
                                      .client_id = name,
                                      .symbol = Symbol(text(body["product_id"])),
                                      .side = text(body["side"]) == "BUY" ? Side::buy : Side::sell,
                                      .kind = is_up             ? OrderKind::take_profit
                                              : stop || bracket ? OrderKind::stop
                                              : limit           ? OrderKind::limit
                                                                : OrderKind::market,
                                      .units = *parse_num(terms["base_size"]),
                                      .price = bracket.value_or(stop.value_or(limit.value_or(0))),
                                      .take_profit = bracket ? limit : std::nullopt,
                                      .reduces = false,
                                      .time = 0,
                                      .limit = bracket ? *bracket * 0.95
                                               : stop  ? limit
                                                       : std::nullopt});
    if (!error) return placed(exchange.orders.back());
    return answer(Json::Object{{"success", false}, {"error_response", Json::Object{{"message", error}}}});
}

// Whether the request's token is good now.
bool is_valid(const http::Request& request, std::int64_t now) {
    const std::string& token = request.headers.front().value;
    const std::size_t first = token.find('.') + 1;
    std::string claims = token.substr(first, token.find('.', first) - first);
    std::ranges::replace(claims, '-', '+');
    std::ranges::replace(claims, '_', '/');
    claims.resize((claims.size() + 3) / 4 * 4, '=');
    const Json read = *parse_json(*decode_base64(claims));
    return *parse_num(read["nbf"]) * 1000 <= static_cast<double>(now) &&
           *parse_num(read["exp"]) * 1000 >= static_cast<double>(now);
}

}  // namespace

http::Response coinbase_server(Exchange& exchange, const http::Request& request) {
    const std::string path = request.address.substr(request.address.find("/brokerage/") + 11);
    const auto asked = [&](std::string_view key) {
        const auto found = std::ranges::find(request.query, key, &std::pair<std::string, std::string>::first);
        return found == request.query.end() ? "" : found->second;
    };
    const std::size_t offset = parse_integer<std::uint64_t>(asked("cursor")).value_or(0);
    const auto page_of = [&](const char* name, const Json::List& rows) {
        const std::size_t end = std::min(offset + kPage, rows.size());
        const Json::List page(rows.begin() + static_cast<std::ptrdiff_t>(std::min(offset, end)),
                              rows.begin() + static_cast<std::ptrdiff_t>(end));
        return answer(Json::Object{{name, page},
                                   {"has_next", end < rows.size()},
                                   {"cursor", end < rows.size() ? std::to_string(end) : ""}});
    };

    if (path == "market/products") {
        Json::List rows;
        for (const auto& [symbol, price] : exchange.prices) {
            if (std::ranges::count(request.query, symbol.str(), &std::pair<std::string, std::string>::second))
                rows.push_back(Json::Object{{"product_id", symbol.str()}, {"price", plain(price)}});
        }
        return answer(Json::Object{{"products", rows}});
    }
    if (path.starts_with("market/products/")) {
        if (!exchange.prices.contains(Symbol(path.substr(path.rfind('/') + 1))))
            return {.status = 404, .body = "{}"};
        return answer(Json::Object{{"base_increment", "0.0001"},
                                   {"quote_increment", "0.1"},
                                   {"price_increment", "0.01"},
                                   {"base_min_size", "0.001"},
                                   {"quote_min_size", "0.5"}});
    }
    if (!is_valid(request, exchange.now) || exchange.tokens++ % 9 < 4)
        return {.status = 401, .body = "Unauthorized"};
    if (path == "accounts") {
        const auto row = [](const std::string& currency, double free, double hold) {
            return Json(Json::Object{{"currency", currency},
                                     {"retail_portfolio_id", "12"},
                                     {"available_balance", Json::Object{{"value", plain(free)}}},
                                     {"hold", Json::Object{{"value", plain(hold)}}}});
        };
        Json::List rows{row("USD", exchange.shown_cash(), 0)};
        for (const auto& [symbol, units] : exchange.positions) {
            const double free = exchange.free(symbol), hold = exchange.shown_units(symbol) - free;
            rows.push_back(row(symbol.str().substr(0, symbol.str().find('-')), free, hold));
        }
        return page_of("accounts", rows);
    }
    if (path == "orders") return place(exchange, *parse_json(request.body));
    if (path == "orders/batch_cancel") {
        const std::string id = text((*parse_json(request.body))["order_ids"].list()->front());
        const bool is_open = exchange.cancel(id);
        return answer(Json::Object{
            {"results", Json::List{Json::Object{{"success", is_open},
                                                {"failure_reason", is_open ? "" : "ORDER_IS_FULLY_FILLED"}}}}});
    }
    if (path == "orders/historical/batch") {
        Json::List rows;
        for (auto order = exchange.orders.rbegin(); order != exchange.orders.rend(); ++order) {
            if (iso_time(order->time) >= asked("start_date")) rows.push_back(row_of(*order));
        }
        return page_of("orders", rows);
    }
    if (path == "orders/historical/fills") {
        Json::List rows;
        for (auto fill = exchange.executions.rbegin(); fill != exchange.executions.rend(); ++fill) {
            rows.push_back(Json::Object{{"entry_id", "E" + std::to_string(fill->number)},
                                        {"order_id", fill->order_id},
                                        {"product_id", fill->symbol.str()},
                                        {"side", fill->side == Side::buy ? "BUY" : "SELL"},
                                        {"trade_time", iso_time(fill->time)},
                                        {"trade_type", "FILL"},
                                        {"size", plain(fill->units)},
                                        {"price", plain(fill->price)},
                                        {"commission", plain(fill->fee)}});
        }
        return page_of("fills", rows);
    }
    const Exchange::Order* order = exchange.find(&Exchange::Order::id, path.substr(path.rfind('/') + 1));
    if (!order) return {.status = 404, .body = "{}"};
    return answer(Json::Object{{"order", row_of(*order)}});
}

}  // namespace torvex
