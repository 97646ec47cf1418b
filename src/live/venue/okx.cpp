#include "live/venue/okx.h"

#include <algorithm>
#include <ranges>

#include "base/numbers.h"
#include "live/signatures.h"
#include "wallet/rules.h"

namespace torvex {
namespace {

using Sense = LiveError::Sense;
using Stage = OrderState::Stage;

constexpr std::int64_t kDay = 24 * 3600 * 1000, kMoment = 60'000;
constexpr std::size_t kRowsOfPage = 100;

// Codes that say neither yes nor no, and those of too many requests.
constexpr std::string_view kUnclear[] = {"50001", "50004", "50013", "50026", "51149"};
constexpr std::string_view kTooOften[] = {"50011", "50061"};
constexpr std::string_view kTriggered[] = {"51412", "51416"};
constexpr const char *kNoSuchOrder = "51603", *kNoSuchInstrument = "51001";

std::int64_t time_of(const Json& value) { return parse_integer<std::int64_t>(text_of(value)).value_or(0); }

// Whether a row has a null for one of these. The venue writes an empty text for none: a null is what it couldn't tell.
bool lacks(const Json& row, std::initializer_list<std::string_view> keys) {
    return std::ranges::any_of(keys, [&](std::string_view key) {
        return row.object() && row.object()->contains(key) && row[key].is_null();
    });
}

bool is_one_of(std::string_view code, std::span<const std::string_view> codes) {
    return std::ranges::find(codes, code) != codes.end();
}

std::unexpected<LiveError> error_of(int status, std::string_view what, const std::string& code,
                                    std::string_view message) {
    const Sense sense = is_one_of(code, kTooOften)  ? Sense::too_often
                        : is_one_of(code, kUnclear) ? Sense::unclear
                                                    : Sense::refused;
    auto error = http_error(status, fill("{} {}: {}", what, code, message), sense);
    return std::unexpected(LiveError{error.error().text, sense, code});
}

std::unexpected<LiveError> no_instrument(const Symbol& symbol) {
    auto error = decode_error(fill("no instrument spec for {}", symbol.str()));
    return std::unexpected(LiveError{error.error().text, Sense::refused, kNoSuchInstrument});
}

// Signed requests go there, so nothing else may slip in: no scheme, no port, no path and no user.
bool is_host_name(std::string_view text) {
    constexpr std::string_view letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-";
    const auto is_label = [&](const auto& part) {
        const std::string_view label(part);
        return !label.empty() && !label.starts_with('-') && !label.ends_with('-') &&
               label.find_first_not_of(letters) == label.npos;
    };
    return text.contains('.') && std::ranges::all_of(std::views::split(text, '.'), is_label);
}

const char* word(Side side) { return side == Side::buy ? "buy" : "sell"; }

// What makes an order one of its kind.
LiveOrder read_order(const Json& row) {
    if (text_of(row["ordType"]) != "limit") return {};
    return {.kind = OrderKind::limit, .price = parse_num(row["px"]).value_or(0.0)};
}
LiveOrder read_leg(const Json& row) {
    const auto stop = parse_num(row["slTriggerPx"]), target = parse_num(row["tpTriggerPx"]);
    if (!stop) return {.kind = OrderKind::take_profit, .price = target.value_or(0.0)};
    return {.kind = OrderKind::stop, .price = *stop, .take_profit = target};
}

// The orders that a triggered one has placed.
std::vector<std::string> children_of(const Json& leg) {
    std::vector<std::string> ids;
    for (const Json& id : leg["ordIdList"].list() ? *leg["ordIdList"].list() : Json::List())
        ids.push_back(text_of(id));
    return ids;
}

// After which row the next page of older ones begins; empty where this one was the last. Ids rise, but rows may
// come in any order.
std::string next_page(const Json::List& rows, const char* id) {
    if (rows.size() < kRowsOfPage) return {};
    std::uint64_t oldest = std::numeric_limits<std::uint64_t>::max();
    for (const Json& row : rows) {
        oldest = std::min(oldest, parse_integer<std::uint64_t>(text_of(row[id])).value_or(oldest));
    }
    return std::to_string(oldest);
}

}  // namespace

Result<OkxAccess> OkxAccess::read(std::string_view api_key, std::string_view api_secret,
                                  std::string_view passphrase, std::optional<std::string> host) {
    OkxAccess access{std::string(trimmed(api_key)), std::string(trimmed(api_secret)),
                     std::string(trimmed(passphrase))};
    if (host && !is_host_name(*host))
        return refuse(fill("host must be a name such as \"eea.okx.com\" (got {})", in_quotes(*host)));
    if (host) access.host = std::move(*host);
    return access;
}

OkxBackend::OkxBackend(OkxAccess access, Outside outside)
    : VenueBackend(std::move(outside), "https://" + access.host), access_(std::move(access)) {}

// --- signing and asking -----------------------------------------------------------------------------------

http::Request OkxBackend::signed_request(const std::string& path, Query query, const std::string& body) const {
    http::Request request{.address = base_url() + path, .query = std::move(query), .body = body};
    const std::string time = iso_time(now()), method = body.empty() ? "GET" : "POST";
    const std::string signature =
        base64(hmac_sha256(access_.api_secret, time + method + path_of(request, base_url()) + body));
    request.headers = {{"OK-ACCESS-KEY", access_.api_key, true},
                       {"OK-ACCESS-SIGN", signature, true},
                       {"OK-ACCESS-TIMESTAMP", time},
                       {"OK-ACCESS-PASSPHRASE", access_.passphrase, true},
                       {"Content-Type", "application/json"}};
    if (access_.demo) request.headers.push_back({"x-simulated-trading", "1"});
    return request;
}

Answer<Json> OkxBackend::unwrap(int status, const Json& answer) const {
    const std::string* code = answer["code"].text();
    const Json::List* rows = answer["data"].list();
    // What became of a single order stands in its row.
    const Json& row = rows && !rows->empty() ? rows->front() : answer["no row"];
    if (lacks(row, {"sCode"})) return decode_error("what became of an order can't be read", Sense::unclear);
    const std::string* row_code = row["sCode"].text();
    if (row_code && *row_code != "0") {
        const std::string* message = row["sMsg"].text();
        return error_of(status, "sCode", *row_code, message ? *message : "order rejected");
    }
    if (code && *code != "0") return error_of(status, "code", *code, text_of(answer["msg"]));
    if (!code || !rows) return decode_error("response carries neither `code` nor `data`", Sense::unclear);
    return answer["data"];
}

std::span<const Advice> OkxBackend::advice() const {
    static constexpr Advice known[] = {
        {"50119",
         "keys are known in their region alone: name its `host`, such as \"eea.okx.com\" or \"my.okx.com\" for the "
         "EEA, and \"app.okx.com\" for the US"}};
    return known;
}

Answer<Json::List> OkxBackend::get(const std::string& path, const Query& query) {
    const Answer<Json> rows = ask([&] { return signed_request(path, query); });
    if (!rows) return std::unexpected(rows.error());
    return *rows->list();
}

Answer<Json> OkxBackend::post(const std::string& path, const Json& body, std::int64_t expiry) {
    http::Request request = signed_request(path, {}, body.write());
    request.is_sent_once = true;
    if (expiry) request.headers.push_back({"expTime", std::to_string(expiry)});
    return send(std::move(request));
}

// All rows of a list that are not older than asked. `id` names what later pages begin after.
Answer<std::vector<Json>> OkxBackend::list(const std::string& path, Query query, const char* id,
                                           std::int64_t since) {
    std::vector<Json> found;
    query.push_back({"limit", std::to_string(kRowsOfPage)});
    for (const std::size_t own = query.size();;) {
        const Answer<Json::List> rows = get(path, query);
        if (!rows) return std::unexpected(rows.error());
        std::int64_t oldest = now();
        for (const Json& row : *rows) {
            found.push_back(row);
            const std::int64_t time = time_of(row[row["cTime"].text() ? "cTime" : "ts"]);
            if (time > 0) oldest = std::min(oldest, time);
        }
        const std::string next = next_page(*rows, id);
        if (next.empty() || oldest < since) return found;
        if (query.back().second == next)
            return decode_error(fill("{} leads back to itself", path), Sense::unclear);
        query.resize(own);
        query.push_back({"after", next});
    }
}

// --- the account ------------------------------------------------------------------------------------------

Answer<InstrumentGrid> OkxBackend::fetch_grid(const Symbol& symbol) {
    const Answer<Json> rows = ask([&] {
        return http::Request{.address = base_url() + "/api/v5/public/instruments",
                             .query = {{"instType", "SWAP"}, {"instId", symbol.str()}}};
    });
    if (!rows && rows.error().code != kNoSuchInstrument) return std::unexpected(rows.error());
    const Json::List none, &listed = rows ? *rows->list() : none;
    const auto row = std::ranges::find_if(
        listed, [&](const Json& row) { return lacks(row, {"instId"}) || row["instId"] == Json(symbol.str()); });
    if (row == listed.end()) return no_instrument(symbol);
    const auto lot = parse_num((*row)["lotSz"]), tick = parse_num((*row)["tickSz"]),
               value = parse_num((*row)["ctVal"]);
    if (!lot || !tick || !value || *value <= 0.0 ||
        lacks(*row, {"instId", "ctType", "settleCcy", "minSz", "maxMktSz", "maxStopSz"}))
        return decode_error(fill("the contract of {} can't be read", symbol.str()), Sense::unclear);
    if (text_of((*row)["ctType"]) == "inverse") {
        return decode_error(fill("{} is an inverse contract, whose size is an amount of money", symbol.str()));
    }
    if (const std::string money = text_of((*row)["settleCcy"]); !money.empty() && money != "USDT") {
        return decode_error(fill("{} is settled in {}, and the account's money is USDT", symbol.str(), money));
    }
    const double none_said = std::numeric_limits<double>::infinity();
    return InstrumentGrid{.lot_step = *lot,
                          .min_size = parse_num((*row)["minSz"]).value_or(0.0),
                          .max_size = std::fmin(parse_num((*row)["maxMktSz"]).value_or(none_said),
                                                parse_num((*row)["maxStopSz"]).value_or(none_said)),
                          .tick = *tick,
                          .contract_value = *value,
                          .lot_decimals = decimals_of(text_of((*row)["lotSz"])),
                          .tick_decimals = decimals_of(text_of((*row)["tickSz"]))};
}

Answer<VenueAccount> OkxBackend::fetch_account() {
    if (owner_.empty()) {
        const auto config = get("/api/v5/account/config", {});
        if (!config) return std::unexpected(config.error());
        const Json account = config->empty() ? Json() : config->front();
        if (lacks(account, {"posMode", "acctLv", "uid"}))
            return decode_error("the account's mode can't be read", Sense::unclear);
        if (text_of(account["posMode"]) == "long_short_mode") {
            return refused(
                "the account holds long and short positions apart — switch its position mode to net");
        }
        if (text_of(account["acctLv"]) == "1")
            return refused(
                "the account is in spot mode, which has no swaps — switch its account mode to futures");
        owner_ = text_of(account["uid"]);
    }
    const auto balance = get("/api/v5/account/balance", {});
    if (!balance) return std::unexpected(balance.error());
    const Json::List* details = balance->empty() ? nullptr : balance->front()["details"].list();
    if (!details) return decode_error("the balance can't be read", Sense::unclear);
    VenueAccount account{.owner = owner_};
    for (const Json& money : *details) {
        const std::string currency = text_of(money["ccy"]);
        if (!currency.empty() && currency != "USDT") continue;
        const auto equity = parse_num(money["eq"]), free = amount_of(money["availBal"]);
        if (currency.empty() || !equity || !free)
            return decode_error("the balance of USDT can't be read", Sense::unclear);
        account.has_money = true;
        account.cash = *equity;
        account.funds = *free;
    }

    const auto positions = get("/api/v5/account/positions", {{"instType", "SWAP"}});
    if (!positions) return std::unexpected(positions.error());
    for (const Json& row : *positions) {
        const std::string name = text_of(row["instId"]);
        if (const auto lever = parse_num(row["lever"])) account.leverage[name] = *lever;
        const auto contracts = amount_of(row["pos"]);
        if (name.empty() || !contracts)
            return decode_error(fill("the position in {} can't be read", name), Sense::unclear);
        if (is_flat(*contracts)) continue;
        const Answer<InstrumentGrid> grid = this->grid(Symbol(name));
        if (!grid && grid.error().sense == Sense::refused) continue;  // it is settled in other money
        if (!grid) return std::unexpected(grid.error());
        const auto price = parse_num(row[parse_num(row["markPx"]) ? "markPx" : "last"]);
        if (!price) return decode_error(fill("the position in {} has no readable price", name), Sense::unclear);
        const double units = *contracts * grid->contract_value;
        VenueHolding& holding = account.holdings[name];
        holding = {holding.units + units, price};
        account.cash -= units * *price;
    }
    return account;
}

Answer<std::vector<Transfer>> OkxBackend::fetch_transfers(std::int64_t since) {
    const bool is_long_ago = now() - since > 6 * kDay;
    const auto rows = list(is_long_ago ? "/api/v5/account/bills-archive" : "/api/v5/account/bills",
                           {{"type", "1"}, {"ccy", "USDT"}}, "billId", since);
    if (!rows) return std::unexpected(rows.error());
    std::vector<Transfer> transfers;
    for (const Json& row : *rows) {
        const auto number = parse_integer<std::uint64_t>(text_of(row["billId"]));
        const auto amount = parse_num(row["balChg"]);
        if (!number || !amount) return decode_error("a transfer can't be read", Sense::unclear);
        transfers.push_back({*number, *amount});
    }
    return transfers;
}

Answer<SymbolTable<double>> OkxBackend::fetch_prices(std::span<const Symbol> symbols) {
    const Answer<Json> rows = ask([&] {
        return http::Request{.address = base_url() + "/api/v5/market/tickers", .query = {{"instType", "SWAP"}}};
    });
    if (!rows) return std::unexpected(rows.error());
    SymbolTable<double> prices;
    for (const Json& row : *rows->list()) {
        const Symbol symbol(text_of(row["instId"]));
        const bool is_asked_for = std::ranges::find(symbols, symbol) != symbols.end();
        if (lacks(row, {"instId"}) || (is_asked_for && lacks(row, {"last"})))
            return decode_error(fill("the price of {} can't be read", symbol.str()), Sense::unclear);
        if (const auto price = price_in(row["last"]); price && is_asked_for) prices[symbol] = *price;
    }
    return prices;
}

Answer<double> OkxBackend::fetch_leverage(const Symbol& symbol) {
    const auto rows =
        get("/api/v5/account/leverage-info", {{"instId", symbol.str()}, {"mgnMode", access_.td_mode}});
    if (!rows) return std::unexpected(rows.error());
    const auto leverage = rows->empty() ? std::nullopt : parse_num(rows->front()["lever"]);
    if (!leverage) return decode_error(fill("no leverage reported for {}", symbol.str()));
    return *leverage;
}

// --- orders -----------------------------------------------------------------------------------------------

Answer<std::string> OkxBackend::place(const LiveOrder& order) {
    const Answer<InstrumentGrid> grid = this->grid(order.symbol);
    if (!grid) return std::unexpected(grid.error());
    Json::Object body{{"instId", order.symbol.str()},
                      {"tdMode", access_.td_mode},
                      {"side", word(order.side)},
                      {"sz", grid->size_text(order.units)}};
    if (order.reduces) body["reduceOnly"] = true;
    const char* id = "ordId";
    if (order.is_leg()) {
        id = "algoId";
        const auto add_leg = [&](const std::string& leg, double trigger) {
            body[leg + "TriggerPx"] = grid->price_text(trigger);
            body[leg + "OrdPx"] = "-1";  // at the market
        };
        body["ordType"] = order.take_profit ? "oco" : "conditional";
        body["algoClOrdId"] = order.client_id;
        add_leg(order.kind == OrderKind::take_profit ? "tp" : "sl", order.price);
        if (order.take_profit) add_leg("tp", *order.take_profit);
    } else {
        // A plain market order can rest at the edge of the price band.
        body["ordType"] = order.rests() ? "limit" : "optimal_limit_ioc";
        body["clOrdId"] = order.client_id;
        if (order.rests()) body["px"] = grid->price_text(order.price);
    }
    const Answer<Json> rows =
        post(order.is_leg() ? "/api/v5/trade/order-algo" : "/api/v5/trade/order", body, order.expiry);
    if (!rows && rows.error().code == kNoSuchInstrument) return no_instrument(order.symbol);
    if (!rows) return std::unexpected(rows.error());
    if (rows->list()->empty()) return decode_error("order response carried no data row", Sense::unclear);
    const std::string placed = text_of(rows->list()->front()[id]);
    if (placed.empty()) return decode_error(fill("order response missing {}", id), Sense::unclear);
    return placed;
}

Answer<void> OkxBackend::cancel(const LiveOrder& order) {
    const auto which = [&](const char* key, const std::string& id) {
        return Json::Object{{"instId", order.symbol.str()}, {key, id}};
    };
    const auto cancel_order = [&](const std::string& id) -> Answer<void> {
        const Answer<Json> answer = post("/api/v5/trade/cancel-order", which("ordId", id));
        if (!answer) return std::unexpected(answer.error());
        return {};
    };
    if (!order.is_leg()) return cancel_order(order.venue_id);
    const Answer<Json> answer = post("/api/v5/trade/cancel-algos", Json::List{which("algoId", order.venue_id)});
    if (answer) return {};
    if (!is_one_of(answer.error().code, kTriggered)) return std::unexpected(answer.error());
    // What it has placed can rest at the edge of the price band, and the market move on without it.
    const auto rows = get("/api/v5/trade/order-algo", {{"algoClOrdId", order.client_id}});
    if (!rows) return std::unexpected(rows.error());
    Answer<void> cancelled;
    for (const std::string& id : rows->empty() ? std::vector<std::string>() : children_of(rows->front())) {
        if (Answer<void> child = cancel_order(id); !child) cancelled = std::move(child);
    }
    return cancelled;
}

Answer<std::vector<Answer<OrderState>>> OkxBackend::look_up(std::span<const LiveOrder> orders) {
    std::vector<Answer<OrderState>> states;
    for (const LiveOrder& order : orders) {
        Answer<OrderState> state =
            order.is_leg() ? state_of_leg(order)
                           : state_of_order(order.symbol, "clOrdId", order.client_id, order.venue_id);
        if (state && state->stage == Stage::absent && !order.is_leg() && order.venue_id.empty())
            state = find_by_fills(order);
        if (!state && state.error().sense != Sense::refused) return std::unexpected(state.error());
        const bool is_gone = !state && state.error().code == kNoSuchInstrument;  // and its orders are, too
        states.push_back(is_gone ? OrderState() : std::move(state));
    }
    return states;
}

Answer<OrderState> OkxBackend::state_of_order(const Symbol& symbol, const char* key, const std::string& id,
                                              const std::string& venue_id) {
    const Answer<InstrumentGrid> grid = this->grid(symbol);
    if (!grid) return std::unexpected(grid.error());
    const auto rows = get("/api/v5/trade/order", {{"instId", symbol.str()}, {key, id}});
    const bool is_unknown = !rows && rows.error().code == kNoSuchOrder;
    // Orders are forgotten after a week, and what they filled after a quarter of a year.
    if (is_unknown) return venue_id.empty() ? OrderState() : add_up_fills(symbol, venue_id);
    if (!rows) return std::unexpected(rows.error());

    const Json row = rows->empty() ? Json() : rows->front();
    const std::string state = text_of(row["state"]);
    const bool is_over = state == "filled" || state == "canceled" || state == "mmp_canceled";
    const auto filled = amount_of(row["accFillSz"]);
    if (state.empty() || text_of(row["ordId"]).empty() || !filled || (state == "filled" && *filled <= 0.0))
        return decode_error("an order has no readable state", Sense::unclear);
    const double units = *filled * grid->contract_value;
    OrderState order{is_over ? Stage::over : Stage::working, text_of(row["ordId"])};
    if (units <= 0.0) return order;
    const auto price = parse_num(row["avgPx"]), fee = amount_of(row["fee"]);
    if (!price || !fee) return decode_error("what a filled order has cost can't be read", Sense::unclear);
    order.traded = {units, units * *price, std::fmax(-*fee, 0.0)};
    return order;
}

// A stop or a take-profit trades through orders of its own once it is triggered.
Answer<OrderState> OkxBackend::state_of_leg(const LiveOrder& order) {
    const auto rows = get("/api/v5/trade/order-algo", {{"algoClOrdId", order.client_id}});
    if (!rows && rows.error().code == kNoSuchOrder) return OrderState();
    if (!rows) return std::unexpected(rows.error());

    const Json row = rows->empty() ? Json() : rows->front();
    const std::string state = text_of(row["state"]);
    if (state.empty() || text_of(row["algoId"]).empty())
        return decode_error("a stop or a take-profit has no readable state", Sense::unclear);
    const bool is_waiting = state == "live" || state == "pause" || state == "partially_effective";
    OrderState leg{is_waiting ? Stage::working : Stage::over, text_of(row["algoId"])};
    leg.children = children_of(row);
    if (state == "effective" && leg.children.empty()) leg.stage = Stage::working;
    for (const std::string& id : leg.children) {
        if (id.empty() || lacks(row, {"triggerTime"}))
            return decode_error("what a stop has placed can't be read", Sense::unclear);
        // One that was cancelled unfilled is forgotten after two hours, and a new one can be missing for a moment. What that
        // has filled by then is not all.
        const bool is_new = now() - time_of(row["triggerTime"]) < kMoment;
        const Answer<OrderState> traded = state_of_order(order.symbol, "ordId", id, is_new ? "" : id);
        if (!traded) return std::unexpected(traded.error());
        if (traded->stage == Stage::working || (traded->stage == Stage::absent && is_new))
            leg.stage = Stage::working;
        leg.traded = leg.traded + traded->traded;
    }
    return leg;
}

Answer<OrderState> OkxBackend::add_up_fills(const Symbol& symbol, const std::string& order_id) {
    const auto rows = list("/api/v5/trade/fills-history",
                           {{"instType", "SWAP"}, {"instId", symbol.str()}, {"ordId", order_id}}, "billId", 0);
    if (!rows) return std::unexpected(rows.error());
    OrderState order{rows->empty() ? Stage::absent : Stage::over, order_id};
    for (const Json& row : *rows) {
        const Answer<VenueFill> fill = read_fill(row);
        if (!fill) return std::unexpected(fill.error());
        if (now() - fill->time < kMoment) order.stage = Stage::working;  // there may be more to come
        order.traded = order.traded + Traded{fill->units, fill->units * fill->price, fill->fee};
    }
    return order;
}

// A busy venue can take an order, and not find it for a while. But it lists what that has filled, under both of its ids.
Answer<OrderState> OkxBackend::find_by_fills(const LiveOrder& order) {
    const auto rows = list("/api/v5/trade/fills", {{"instType", "SWAP"}, {"instId", order.symbol.str()}},
                           "billId", order.expiry - kMoment);
    if (!rows) return std::unexpected(rows.error());
    const auto row =
        std::ranges::find(*rows, order.client_id, [](const Json& row) { return text_of(row["clOrdId"]); });
    if (row == rows->end()) return OrderState();
    const std::string id = text_of((*row)["ordId"]);
    if (id.empty()) return decode_error("the fill of an order doesn't name it", Sense::unclear);
    return add_up_fills(order.symbol, id);
}

Answer<std::vector<LiveOrder>> OkxBackend::find_orders(std::string_view mark, std::int64_t since) {
    struct Source {
        const char* path;
        Query query;
        bool has_legs;
    };
    const bool is_long_ago = now() - since > 6 * kDay;
    const Source sources[] = {
        {"/api/v5/trade/orders-pending", {}, false},
        {is_long_ago ? "/api/v5/trade/orders-history-archive" : "/api/v5/trade/orders-history", {}, false},
        {"/api/v5/trade/orders-algo-pending", {{"ordType", "conditional"}}, true},
        {"/api/v5/trade/orders-algo-pending", {{"ordType", "oco"}}, true},
        {"/api/v5/trade/orders-algo-history", {{"ordType", "conditional"}, {"state", "effective"}}, true},
        {"/api/v5/trade/orders-algo-history", {{"ordType", "oco"}, {"state", "effective"}}, true},
    };
    std::vector<LiveOrder> found;
    for (const auto& [path, query, has_legs] : sources) {
        Query asked = query;
        asked.push_back({"instType", "SWAP"});
        const char* id = has_legs ? "algoId" : "ordId";
        const auto rows = list(path, asked, id, since);
        if (!rows) return std::unexpected(rows.error());
        for (const Json& row : *rows) {
            const std::string name = text_of(row[has_legs ? "algoClOrdId" : "clOrdId"]);
            const auto placed = parse_integer<std::int64_t>(text_of(row["cTime"]));
            if (!name.starts_with(mark) || placed.value_or(since) < since) continue;
            const std::string side = text_of(row["side"]);
            const auto size = parse_num(row["sz"]);
            if ((side != "buy" && side != "sell") || !size || !row["instId"].text() || !row[id].text() ||
                lacks(row, {"ordType", "px", "slTriggerPx", "tpTriggerPx"}))
                return decode_error(fill("the order {} can't be read", name), Sense::unclear);
            const Symbol symbol(text_of(row["instId"]));
            Answer<InstrumentGrid> grid = this->grid(symbol);
            if (!grid) grid = this->grid(symbol);  // what is left out here is forgotten for good
            if (!grid && grid.error().sense == Sense::refused) continue;
            if (!grid) return std::unexpected(grid.error());
            LiveOrder& order = found.emplace_back(has_legs ? read_leg(row) : read_order(row));
            order.symbol = symbol;
            order.side = side == "buy" ? Side::buy : Side::sell;
            order.units = *size * grid->contract_value;
            order.client_id = name;
            order.venue_id = text_of(row[id]);
        }
    }
    return found;
}

// --- fills ------------------------------------------------------------------------------------------------

Answer<VenueFill> OkxBackend::read_fill(const Json& row) {
    const std::string id = text_of(row["billId"]), side = text_of(row["side"]);
    const auto size = parse_num(row["fillSz"]), price = parse_num(row["fillPx"]);
    if (!parse_integer<std::int64_t>(id)) return decode_error("fill missing billId");
    if (text_of(row["ordId"]).empty()) return decode_error("fill missing ordId");
    if (text_of(row["instId"]).empty()) return decode_error("fill missing instId");
    if (!time_of(row["ts"])) return decode_error("fill missing ts");
    if (side != "buy" && side != "sell") return decode_error(fill("fill has unknown side {}", in_quotes(side)));
    if (!size) return decode_error("fill missing fillSz");
    if (!price) return decode_error("fill missing fillPx");
    const auto fee = amount_of(row["fee"]);
    if (!fee) return decode_error("a fill has no readable fee", Sense::unclear);
    const Symbol symbol(text_of(row["instId"]));
    const Answer<InstrumentGrid> grid = this->grid(symbol);
    if (!grid) return std::unexpected(grid.error());
    return VenueFill{id,
                     text_of(row["ordId"]),
                     time_of(row["ts"]),
                     symbol,
                     side == "buy" ? Side::buy : Side::sell,
                     *size * grid->contract_value,
                     *price,
                     std::fmax(-*fee, 0.0)};
}

Answer<FillPage> OkxBackend::fetch_fills(std::int64_t since, const std::string& page) {
    const bool is_long_ago = now() - since > 2 * kDay;
    Query query{{"instType", "SWAP"}, {"limit", std::to_string(kRowsOfPage)}};
    if (!page.empty()) query.push_back({"after", page});
    const auto rows = get(is_long_ago ? "/api/v5/trade/fills-history" : "/api/v5/trade/fills", query);
    if (!rows) return std::unexpected(rows.error());

    FillPage read{.next = next_page(*rows, "billId")};
    for (const Json& row : *rows) {
        if (const auto added = read.add(read_fill(row)); !added) return std::unexpected(added.error());
    }
    return read;
}

}  // namespace torvex
