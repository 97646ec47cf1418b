#include "live/venue/coinbase.h"

#include <algorithm>
#include <set>

#include "base/numbers.h"
#include "sources/times.h"

namespace torvex {
namespace {

using Sense = LiveError::Sense;
using Stage = OrderState::Stage;

constexpr std::string_view kRoot = "/api/v3/brokerage";
// How far from its trigger a stop may still trade. Where the price jumps over the limit, the order stays unfilled.
constexpr double kRoomOfStops = 0.05;
// By how many seconds this machine's clock may be ahead: a token that begins later than the venue's clock is refused.
constexpr std::int64_t kClockRoom = 10;

bool is_true(const Json& value) { return value.boolean() && *value.boolean(); }

// 2024-05-01T12:34:56.789123Z
std::optional<std::int64_t> time_of(const Json& value) {
    std::string text = text_of(value);
    if (text.size() < 19 || text[10] != 'T') return std::nullopt;
    text[10] = ' ';
    const Result<std::int64_t> seconds = parse_date_time(text.substr(0, 19));
    const double fraction =
        text.size() > 20 && text[19] == '.'
            ? parse_real("0" + text.substr(19, text.find_last_of("0123456789") - 18)).value_or(0)
            : 0.0;
    return seconds ? std::optional(*seconds + static_cast<std::int64_t>(fraction * 1000)) : std::nullopt;
}

struct Configuration {
    const char* name;
    OrderKind kind;
};
constexpr Configuration kConfigurations[] = {{"market_market_ioc", OrderKind::market},
                                             {"limit_limit_gtc", OrderKind::limit},
                                             {"stop_limit_stop_limit_gtc", OrderKind::stop},
                                             {"trigger_bracket_gtc", OrderKind::stop}};

Answer<OrderState> read_state(const Json& row) {
    const std::string id = text_of(row["order_id"]), status = text_of(row["status"]);
    const auto units = parse_num(row["filled_size"]);
    if (id.empty() || status.empty() || !units) {
        return decode_error("an order has no readable state", Sense::unclear);
    }
    const bool is_over =
        status == "FILLED" || status == "CANCELLED" || status == "EXPIRED" || status == "FAILED";
    OrderState state{is_over ? Stage::over : Stage::working, id};
    if (*units <= 0.0) return state;
    const auto price = parse_num(row["average_filled_price"]), fee = amount_of(row["total_fees"]);
    if (!price || !fee) return decode_error("what a filled order has cost can't be read", Sense::unclear);
    state.traded = {*units, *units * *price, std::fmax(*fee, 0.0)};
    return state;
}

std::string hexadecimal(std::uint64_t number) {
    char text[17];
    return {text,
            static_cast<std::size_t>(std::snprintf(text, sizeof text, "%llx", (unsigned long long)number))};
}

}  // namespace

Result<CoinbaseAccess> CoinbaseAccess::read(std::string_view key_name, std::string_view private_key) {
    const Result<SigningKey> key = SigningKey::read(private_key);
    if (!key) return std::unexpected(key.error());
    return CoinbaseAccess{std::string(trimmed(key_name)), *key};
}

CoinbaseBackend::CoinbaseBackend(CoinbaseAccess access, std::string quote_ccy, Outside outside)
    : VenueBackend(std::move(outside), "https://api.coinbase.com"),
      access_(std::move(access)),
      quote_ccy_(std::move(quote_ccy)) {}

// --- signing and asking -----------------------------------------------------------------------------------

http::Request CoinbaseBackend::signed_request(const std::string& path, Query query, const std::string& body,
                                              std::int64_t expiry) const {
    const std::string whole = std::string(kRoot) + path, host = base_url().substr(base_url().find("://") + 3);
    const std::int64_t seconds = now() / 1000;
    const Json header = Json::Object{{"alg", access_.key.algorithm()},
                                     {"kid", access_.key_name},
                                     {"nonce", hexadecimal(random())},
                                     {"typ", "JWT"}};
    const Json claims = Json::Object{{"iss", "cdp"},
                                     {"sub", access_.key_name},
                                     {"nbf", seconds - kClockRoom},
                                     {"exp", expiry ? expiry / 1000 : seconds - kClockRoom + 120},
                                     {"uri", (body.empty() ? "GET " : "POST ") + host + whole}};
    const std::string token = base64_for_addresses(header.write()) + '.' + base64_for_addresses(claims.write());
    const std::string signature = base64_for_addresses(access_.key.sign(token));
    return {.address = base_url() + whole,
            .query = std::move(query),
            .headers = {{"Authorization", "Bearer " + token + '.' + signature, true},
                        {"Content-Type", "application/json"}},
            .body = body,
            .is_sent_once = !body.empty()};
}

Answer<Json> CoinbaseBackend::get(const std::string& path, const Query& query) {
    return ask([&] { return signed_request(path, query); });
}
Answer<Json> CoinbaseBackend::post(const std::string& path, const Json& body, std::int64_t expiry) {
    return ask([&] { return signed_request(path, {}, body.write(), expiry); });
}

// All rows of a list, in however many pages.
Answer<std::vector<Json>> CoinbaseBackend::list(const std::string& path, std::string_view name, Query query) {
    std::vector<Json> found;
    std::set<std::string> cursors;
    for (const std::size_t own = query.size();;) {
        const Answer<Json> page = get(path, query);
        if (!page) return std::unexpected(page.error());
        const Json::List* rows = (*page)[name].list();
        if (!rows) return decode_error(fill("the list of {} can't be read", name), Sense::unclear);
        found.insert(found.end(), rows->begin(), rows->end());
        const bool* goes_on = (*page)["has_next"].boolean();
        const std::string* cursor = (*page)["cursor"].text();
        if ((goes_on && !*goes_on) || (cursor && cursor->empty())) return found;
        if (!cursor || !cursors.insert(*cursor).second)
            return decode_error(fill("the list of {} leads back to itself, or nowhere", name), Sense::unclear);
        query.resize(own);
        query.push_back({"cursor", *cursor});
    }
}

Answer<Json> CoinbaseBackend::unwrap(int, const Json& answer) const { return answer; }

std::span<const Advice> CoinbaseBackend::advice() const {
    static constexpr Advice known[] = {
        {"http 401", "it has refused the key each time: is the key whole, and still allowed to trade?"}};
    return known;
}

// --- the account ------------------------------------------------------------------------------------------

Answer<InstrumentGrid> CoinbaseBackend::fetch_grid(const Symbol& symbol) {
    const std::string address =
        base_url() + std::string(kRoot) + "/market/products/" + http::path_segment(symbol.str());
    const Answer<Json> product = ask([&] { return http::Request{.address = address}; });
    if (!product && product.error().code == "404")
        return decode_error(fill("no product spec for {}", symbol.str()));
    if (!product) return std::unexpected(product.error());
    const Json& tick = (*product)[(*product)["price_increment"].text() ? "price_increment" : "quote_increment"];
    const Json& lot = (*product)["base_increment"];
    if (!lot.text() || !tick.text() || !parse_num(lot) || !parse_num(tick))
        return decode_error(fill("no product spec for {}", symbol.str()), Sense::unclear);
    const std::string& name = symbol.str();
    const std::size_t hyphen = std::min(name.find('-'), name.size());
    const std::string money = hyphen < name.size() ? name.substr(hyphen + 1) : std::string();
    if (money != quote_ccy_) {
        return decode_error(
            fill("{} is paid for in {}, and the account's money is {}", name, money, quote_ccy_));
    }
    return InstrumentGrid{.lot_step = *parse_num(lot),
                          .min_size = parse_num((*product)["base_min_size"]).value_or(0.0),
                          .min_cost = parse_num((*product)["quote_min_size"]).value_or(0.0),
                          .tick = *parse_num(tick),
                          .lot_decimals = decimals_of(*lot.text()),
                          .tick_decimals = decimals_of(*tick.text())};
}

Answer<VenueAccount> CoinbaseBackend::fetch_account() {
    const auto rows = list("/accounts", "accounts", {{"limit", "250"}});
    if (!rows) return std::unexpected(rows.error());
    if (rows->empty()) return decode_error("the venue tells of no balance at all", Sense::unclear);
    VenueAccount account;
    for (const Json& row : *rows) {
        const std::string currency = text_of(row["currency"]);
        account.owner = text_of(row["retail_portfolio_id"]);
        const auto free = parse_num(row["available_balance"]["value"]), held = amount_of(row["hold"]["value"]);
        if (currency.empty() || !free || !held)
            return decode_error(fill("the balance of {} can't be read", currency), Sense::unclear);
        const double whole = *free + *held;
        if (currency == quote_ccy_) {
            account.has_money = true;
            account.cash += whole;
            account.funds += *free;
        } else {
            account.holdings[currency].units += whole;
        }
    }
    return account;
}

Answer<SymbolTable<double>> CoinbaseBackend::fetch_prices(std::span<const Symbol> symbols) {
    Query query;
    for (const Symbol& symbol : symbols) query.push_back({"product_ids", symbol.str()});
    const Answer<Json> page = ask([&] {
        return http::Request{.address = base_url() + std::string(kRoot) + "/market/products", .query = query};
    });
    if (!page) return std::unexpected(page.error());
    const Json::List* rows = (*page)["products"].list();
    if (!rows) return decode_error("the list of products can't be read", Sense::unclear);
    SymbolTable<double> prices;
    for (const Json& row : *rows) {
        if (const auto price = price_in(row["price"])) prices[Symbol(text_of(row["product_id"]))] = *price;
    }
    return prices;
}

// --- orders -----------------------------------------------------------------------------------------------

Answer<std::string> CoinbaseBackend::place(const LiveOrder& order) {
    const Answer<InstrumentGrid> grid = this->grid(order.symbol);
    if (!grid) return std::unexpected(grid.error());
    Json::Object terms{{"base_size", grid->size_text(order.units)}};
    const char* name = kConfigurations[0].name;
    if (order.take_profit) {
        name = kConfigurations[3].name;
        terms["stop_trigger_price"] = grid->price_text(order.price);
        terms["limit_price"] = grid->price_text(*order.take_profit);
    } else if (order.is_leg()) {
        name = kConfigurations[2].name;
        const double limit = order.price * (order.side == Side::sell ? 1 - kRoomOfStops : 1 + kRoomOfStops);
        const bool is_up = order.kind == OrderKind::take_profit;
        terms["stop_price"] = grid->price_text(order.price);
        terms["limit_price"] = grid->price_text(grid->on_tick(limit));
        terms["stop_direction"] = is_up ? "STOP_DIRECTION_STOP_UP" : "STOP_DIRECTION_STOP_DOWN";
    } else if (order.rests()) {
        name = kConfigurations[1].name;
        terms["limit_price"] = grid->price_text(order.price);
    }
    // Orders have no deadline here. But one that comes when its token has run out is refused.
    Answer<Json> answer = post("/orders",
                               Json::Object{{"client_order_id", order.client_id},
                                            {"product_id", order.symbol.str()},
                                            {"side", order.side == Side::buy ? "BUY" : "SELL"},
                                            {"order_configuration", Json::Object{{name, terms}}}},
                               order.expiry);
    // The key may be good all the same: the order has only run out of time, and can go out anew.
    if (!answer && answer.error().code == "401" && now() >= order.expiry)
        answer.error().sense = Sense::too_often;
    if (!answer) return std::unexpected(answer.error());
    if (is_true((*answer)["success"])) {
        const std::string id = text_of((*answer)["success_response"]["order_id"]);
        if (!id.empty()) return id;
        if ((*answer)["order_id"].text()) return text_of((*answer)["order_id"]);
        return decode_error("order response missing order_id", Sense::unclear);
    }
    if (!(*answer)["success"].boolean()) return decode_error("order response can't be read", Sense::unclear);
    const Json& error = (*answer)["error_response"];
    for (const Json& reason : {error["message"], error["error"], (*answer)["failure_reason"]}) {
        if (reason.text()) return refused(*reason.text());
    }
    return refused("order rejected");
}

Answer<void> CoinbaseBackend::cancel(const LiveOrder& order) {
    const Answer<Json> answer =
        post("/orders/batch_cancel", Json::Object{{"order_ids", Json::List{Json(order.venue_id)}}});
    if (!answer) return std::unexpected(answer.error());
    const Json::List* results = (*answer)["results"].list();
    if (!results || results->empty())
        return decode_error("the answer to a cancel can't be read", Sense::unclear);
    if (is_true(results->front()["success"])) return {};
    return refused(text_of(results->front()["failure_reason"]));
}

Answer<std::vector<Answer<OrderState>>> CoinbaseBackend::look_up(std::span<const LiveOrder> orders) {
    std::vector<Answer<OrderState>> states;
    for (const LiveOrder& order : orders) {
        Answer<OrderState> state = order.venue_id.empty() ? look_for(order) : state_of(order.venue_id);
        if (!state && state.error().sense != Sense::refused) return std::unexpected(state.error());
        states.push_back(std::move(state));
    }
    return states;
}

// The same order sent again is not a second one: the venue answers with the first, or says that it has it. Lists can lack it
// for a while.
Answer<OrderState> CoinbaseBackend::look_for(const LiveOrder& order) {
    Answer<std::string> id;
    bool is_there = false;
    if (now() < order.expiry) {
        id = place(order);
        is_there = id || id.error().text.contains("DUPLICATE_CLIENT_ORDER_ID");
        if (!id && id.error().sense != Sense::refused) return std::unexpected(id.error());
    }
    if (!id || id->empty()) {
        const auto rows = list_orders({{"product_ids", order.symbol.str()}}, order.expiry - 60'000);
        if (!rows) return std::unexpected(rows.error());
        const auto row = std::ranges::find(*rows, order.client_id,
                                           [](const Json& row) { return text_of(row["client_order_id"]); });
        if (row == rows->end()) return OrderState{is_there ? Stage::working : Stage::absent};
        id = text_of((*row)["order_id"]);
    }
    Answer<OrderState> state = state_of(*id);
    if (state && state->stage == Stage::absent) state = OrderState{Stage::working, *id};
    return state;
}

Answer<OrderState> CoinbaseBackend::state_of(const std::string& id) {
    const Answer<Json> answer = get("/orders/historical/" + http::path_segment(id), {});
    if (answer) return read_state((*answer)["order"]);
    if (answer.error().code == "404") return OrderState();
    return std::unexpected(answer.error());
}

Answer<std::vector<Json>> CoinbaseBackend::list_orders(Query query, std::int64_t since) {
    query.push_back({"start_date", iso_time(since)});
    query.push_back({"limit", "100"});
    return list("/orders/historical/batch", "orders", std::move(query));
}

Answer<std::vector<LiveOrder>> CoinbaseBackend::find_orders(std::string_view mark, std::int64_t since) {
    const auto rows = list_orders({}, since);
    if (!rows) return std::unexpected(rows.error());
    std::vector<LiveOrder> found;
    for (const Json& row : *rows) {
        const std::string name = text_of(row["client_order_id"]);
        const bool is_void = text_of(row["status"]) == "CANCELLED" && parse_num(row["filled_size"]) == 0.0;
        if (!name.starts_with(mark) || is_void) continue;
        const std::string side = text_of(row["side"]);
        LiveOrder order{.symbol = Symbol(text_of(row["product_id"])),
                        .side = side == "BUY" ? Side::buy : Side::sell,
                        .client_id = name,
                        .venue_id = text_of(row["order_id"])};
        for (const auto& [configuration, kind] : kConfigurations) {
            const Json& terms = row["order_configuration"][configuration];
            if (!terms.object()) continue;
            const bool is_up = text_of(terms["stop_direction"]) == "STOP_DIRECTION_STOP_UP";
            order.kind = is_up ? OrderKind::take_profit : kind;
            order.units = parse_num(terms["base_size"]).value_or(0.0);
            const auto trigger = parse_num(terms["stop_price"]), stop = parse_num(terms["stop_trigger_price"]),
                       limit = parse_num(terms["limit_price"]);
            order.price = stop.value_or(trigger.value_or(limit.value_or(0.0)));
            if (stop) order.take_profit = limit;
        }
        const bool is_whole = !order.symbol.str().empty() && !order.venue_id.empty() && order.units > 0.0 &&
                              (order.price > 0.0 || order.kind == OrderKind::market);
        if (!is_whole || (side != "BUY" && side != "SELL"))
            return decode_error(fill("the order {} can't be read", name), Sense::unclear);
        found.push_back(std::move(order));
    }
    return found;
}

// --- fills ------------------------------------------------------------------------------------------------

namespace {

Answer<VenueFill> read_fill(const Json& row) {
    const std::string side = lower_case(text_of(row["side"])), type = text_of(row["trade_type"]);
    const Json& id = row[row["entry_id"].text() ? "entry_id" : "trade_id"];
    const auto size = parse_num(row["size"]), price = parse_num(row["price"]);
    const auto time = time_of(row["trade_time"]);
    if (!id.text()) return decode_error("fill missing trade_id");
    if (text_of(row["order_id"]).empty()) return decode_error("fill missing order_id");
    if (text_of(row["product_id"]).empty()) return decode_error("fill missing product_id");
    if (!type.empty() && type != "FILL")
        return decode_error(fill("{} is a {} of an earlier fill", *id.text(), type));
    if (side != "buy" && side != "sell") return decode_error(fill("fill has unknown side {}", in_quotes(side)));
    if (!size) return decode_error("fill missing size");
    if (!price || *price <= 0.0) return decode_error("fill missing price");
    if (!time) return decode_error("fill missing trade_time");
    const auto fee = amount_of(row["commission"]);
    if (!fee) return decode_error("a fill has no readable commission", Sense::unclear);
    return VenueFill{*id.text(),
                     text_of(row["order_id"]),
                     *time,
                     Symbol(text_of(row["product_id"])),
                     side == "buy" ? Side::buy : Side::sell,
                     is_true(row["size_in_quote"]) ? *size / *price : *size,
                     *price,
                     std::fmax(*fee, 0.0)};
}

}  // namespace

Answer<FillPage> CoinbaseBackend::fetch_fills(std::int64_t, const std::string& page) {
    Query query{{"limit", "100"}};
    if (!page.empty()) query.push_back({"cursor", page});
    const Answer<Json> answer = get("/orders/historical/fills", query);
    if (!answer) return std::unexpected(answer.error());
    const Json::List* rows = (*answer)["fills"].list();
    if (!rows) return decode_error("the list of fills can't be read", Sense::unclear);
    FillPage read{.next = rows->empty() ? std::string() : text_of((*answer)["cursor"])};
    for (const Json& row : *rows) {
        if (const auto added = read.add(read_fill(row)); !added) return std::unexpected(added.error());
    }
    return read;
}

}  // namespace torvex
