#include "live/venue/kraken.h"

#include <algorithm>
#include <set>

#include "live/signatures.h"

namespace torvex {
namespace {

using Sense = LiveError::Sense;
using Stage = OrderState::Stage;

constexpr std::size_t kOrdersOfQuery = 50;
constexpr std::size_t kRowsOfPage = 50;  // at least, as long as there are more
constexpr int kLooks = 3;                // at pairs that can't be read

const char* word(Side side) { return side == Side::buy ? "buy" : "sell"; }

struct OrderType {
    const char* word;
    OrderKind kind;
};
constexpr OrderType kOrderTypes[] = {{"market", OrderKind::market},
                                     {"limit", OrderKind::limit},
                                     {"stop-loss", OrderKind::stop},
                                     {"take-profit", OrderKind::take_profit}};

Answer<OrderState> read_state(const std::string& id, const Json& row) {
    const std::string status = text_of(row["status"]);
    const auto units = parse_num(row["vol_exec"]), cost = parse_num(row["cost"]);
    if (status.empty() || !units || !cost)
        return decode_error("an order has no readable state", Sense::unclear);
    const bool is_working = status == "open" || status == "pending";
    const auto fee = amount_of(row["fee"]);
    if (*units > 0.0 && !fee) return decode_error("a filled order has no readable fee", Sense::unclear);
    return OrderState{
        is_working ? Stage::working : Stage::over, id, {*units, *cost, std::fmax(fee.value_or(0.0), 0.0)}};
}

double power_of_tenth(std::uint64_t decimals) { return 1.0 / std::pow(10.0, static_cast<double>(decimals)); }

}  // namespace

Result<KrakenAccess> KrakenAccess::read(std::string_view api_key, std::string_view api_secret) {
    const Result<std::string> secret = decode_base64(trimmed(api_secret));
    if (!secret) return refuse(fill("invalid base64 API secret: {}", secret.error().text()));
    return KrakenAccess{std::string(trimmed(api_key)), *secret};
}

KrakenBackend::KrakenBackend(KrakenAccess access, std::string quote_ccy, Outside outside)
    : VenueBackend(std::move(outside), "https://api.kraken.com"),
      access_(std::move(access)),
      quote_ccy_(std::move(quote_ccy)) {}

// --- signing and asking -----------------------------------------------------------------------------------

http::Request KrakenBackend::signed_request(const std::string& path, const Form& form) {
    last_nonce_ = std::max(last_nonce_ + 1, static_cast<std::uint64_t>(std::max<std::int64_t>(now(), 0)));
    const std::string nonce = std::to_string(last_nonce_);
    std::string body = "nonce=" + nonce;
    for (const auto& [name, value] : form)
        body += '&' + http::path_segment(name) + '=' + http::path_segment(value);
    const std::string signature = base64(hmac_sha512(access_.api_secret, path + sha256(nonce + body)));
    return {.address = base_url() + path,
            .headers = {{"API-Key", access_.api_key, true},
                        {"API-Sign", signature, true},
                        {"Content-Type", "application/x-www-form-urlencoded"}},
            .body = body};
}

Answer<Json> KrakenBackend::query(const std::string& path, const Form& form) {
    return ask([&] { return signed_request(path, form); });
}

// What an answer tells, or the list in it, by ids.
Answer<Json::Object> KrakenBackend::rows(const std::string& path, const Form& form, const char* list) {
    const Answer<Json> answer = query(path, form);
    if (!answer) return std::unexpected(answer.error());
    const Json& rows = list ? (*answer)[list] : *answer;
    if (rows.object()) return *rows.object();
    if (rows.list() && rows.list()->empty()) return Json::Object();  // as some servers write an empty table
    return decode_error(fill("the answer to {} can't be read", path), Sense::unclear);
}

Answer<Json> KrakenBackend::unwrap(int status, const Json& answer) const {
    std::vector<std::string> errors;
    for (const Json& error : answer["error"].list() ? *answer["error"].list() : Json::List()) {
        if (error.text()) errors.push_back(*error.text());
    }
    if (errors.empty()) {
        if (answer.object() && answer.object()->contains("result")) return answer["result"];
        return decode_error("response carries neither `error` nor `result`", Sense::unclear);
    }
    const std::string text = joined(errors, ", ");
    const bool is_too_often = text.contains("Rate limit") || text.contains("Temporary lockout");
    const bool is_unclear =
        text.contains("EService:") || text.contains("Internal error") || text.contains("Invalid nonce");
    return http_error(status, text,
                      is_too_often ? Sense::too_often
                      : is_unclear ? Sense::unclear
                                   : Sense::refused);
}

std::span<const Advice> KrakenBackend::advice() const {
    static constexpr Advice known[] = {
        {"Invalid nonce", "another program uses this API key: give each its own"},
        {"Trading agreement",
         "accounts of some countries trade only with `trading_agreement=\"agree\"`, which is an "
         "argument of `KrakenWallet.mainnet`"}};
    return known;
}

// --- pairs and assets -------------------------------------------------------------------------------------

// Balances are known by the names that pairs have: of one that was left out, nothing would be found. So the venue is asked
// again where one can't be read. But if it never can, the others are traded all the same.
Answer<void> KrakenBackend::load_pairs() {
    knows_all_pairs_ = false;
    for (int look = 0; look < kLooks && !knows_all_pairs_; ++look) {
        const Answer<Json> pairs =
            ask([&] { return http::Request{.address = base_url() + "/0/public/AssetPairs"}; });
        if (!pairs) return std::unexpected(pairs.error());
        if (!pairs->object()) return decode_error("AssetPairs `result` is not an object", Sense::unclear);
        knows_all_pairs_ = true;
        for (const auto& [key, row] : *pairs->object()) knows_all_pairs_ &= take_pair(key, row);
    }
    pairs_read_at_ = now();
    return {};
}

// Tells whether all of the row can be read.
bool KrakenBackend::take_pair(const std::string& key, const Json& row) {
    const std::string venue = text_of(row["execution_venue"]);
    if (!venue.empty() && venue != "international") return true;  // where this account can't trade
    const std::string base = text_of(row["base"]), quote = text_of(row["quote"]),
                      other = text_of(row["altname"]);
    const std::uint64_t* lot_decimals = row["lot_decimals"].unsigned_integer();
    const std::uint64_t* price_decimals = row["pair_decimals"].unsigned_integer();
    if (base.empty() || quote.empty() || other.empty() || !lot_decimals || !price_decimals) return false;
    // Some rows lack a field. But where it is there, it has a text.
    const auto is_unread = [&](const char* field) {
        return row.object()->contains(field) && !row[field].text();
    };
    if (is_unread("execution_venue")) return false;
    const InstrumentGrid grid{.lot_step = power_of_tenth(*lot_decimals),
                              .min_size = parse_num(row["ordermin"]).value_or(0.0),
                              .min_cost = parse_num(row["costmin"]).value_or(0.0),
                              .tick = parse_num(row["tick_size"]).value_or(power_of_tenth(*price_decimals)),
                              .lot_decimals = *lot_decimals,
                              .tick_decimals = *price_decimals};
    if (const auto place = places_.find(key); place == places_.end()) {
        places_[key] = places_[other] = pairs_.size();
        pairs_.push_back({other, base, quote, grid});
    } else if (Pair& known = pairs_[place->second]; known.base == base && known.quote == quote) {
        known.grid = grid;
    }
    // "XBT/USD" has the names by which people and balances know XXBT and ZUSD.
    const std::string shown = text_of(row["wsname"]);
    const std::size_t slash = std::min(shown.find('/'), shown.size());
    const auto name = [&](const std::string& asset, const std::string& common) {
        for (const std::string& known : {asset, common}) {
            if (known.empty()) continue;
            assets_.emplace(known, asset);
            assets_.emplace(known + ".F", asset);  // what earns rewards, and can be spent all the same
        }
    };
    name(base, shown.substr(0, slash));
    name(quote, slash < shown.size() ? shown.substr(slash + 1) : "");
    return !is_unread("wsname");
}

const KrakenBackend::Pair* KrakenBackend::find_pair(std::string_view name) const {
    const auto place = places_.find(name);
    return place == places_.end() ? nullptr : &pairs_[place->second];
}

void KrakenBackend::call_it(const Symbol& symbol) {
    if (const auto place = places_.find(symbol.str()); place != places_.end())
        pairs_[place->second].name = symbol.str();
}

std::string KrakenBackend::asset_of(const Symbol& symbol) const {
    const Pair* pair = find_pair(symbol.str());
    return pair ? pair->base : std::string();
}

std::string KrakenBackend::code_of(const std::string& asset) const {
    // Old assets have a letter before the name that people know, which only some rows tell.
    for (const std::string& name : {asset, "Z" + asset, "X" + asset}) {
        if (const auto known = assets_.find(name); known != assets_.end()) return known->second;
    }
    return asset;
}

Answer<InstrumentGrid> KrakenBackend::fetch_grid(const Symbol& symbol) {
    // One answer tells of all pairs, and serves those that are asked for together.
    if (!find_pair(symbol.str()) || is_outdated(pairs_read_at_)) {
        if (const Answer<void> loaded = load_pairs(); !loaded) return std::unexpected(loaded.error());
    }
    const Pair* pair = find_pair(symbol.str());
    if (!pair) {
        return decode_error(fill("no asset pair for {}", symbol.str()),
                            knows_all_pairs_ ? Sense::refused : Sense::unclear);
    }
    if (pair->quote != code_of(quote_ccy_)) {
        return decode_error(
            fill("{} is paid for in {}, and the account's money is {}", symbol.str(), pair->quote, quote_ccy_));
    }
    call_it(symbol);
    return pair->grid;
}

Answer<VenueAccount> KrakenBackend::fetch_account() {
    if (pairs_read_at_ == 0) {
        if (const Answer<void> loaded = load_pairs(); !loaded) return std::unexpected(loaded.error());
    }
    const auto balances = rows("/0/private/BalanceEx", {});
    if (!balances) return std::unexpected(balances.error());
    // What an account once held is listed for good.
    if (balances->empty()) return decode_error("the venue tells of no balance at all", Sense::unclear);
    // The venue tells nothing else by which to know an account.
    VenueAccount account{.owner = "key " + base64(sha256(access_.api_key)).substr(0, 12)};
    const std::string money = code_of(quote_ccy_);
    for (const auto& [name, row] : *balances) {
        const auto balance = parse_num(row["balance"]);
        if (!balance) return decode_error(fill("the balance of {} can't be read", name), Sense::unclear);
        if (code_of(name) != money) {
            account.holdings[code_of(name)].units += *balance;
            continue;
        }
        const auto part = [&](const char* field) { return parse_num(row[field]).value_or(0.0); };
        account.has_money = true;
        account.cash += *balance;
        account.funds += *balance + part("credit") - part("credit_used") - part("hold_trade");
    }
    return account;
}

Answer<SymbolTable<double>> KrakenBackend::fetch_prices(std::span<const Symbol> symbols) {
    if (pairs_read_at_ == 0) {
        if (const Answer<void> loaded = load_pairs(); !loaded) return std::unexpected(loaded.error());
    }
    std::vector<std::string> names;  // one that is unknown would have the venue refuse all
    for (const Symbol& symbol : symbols) {
        if (find_pair(symbol.str())) names.push_back(symbol.str());
    }
    SymbolTable<double> prices;
    if (names.empty()) return prices;
    const Answer<Json> rows = ask([&] {
        return http::Request{.address = base_url() + "/0/public/Ticker",
                             .query = {{"pair", joined(names, ",")}}};
    });
    if (!rows) return std::unexpected(rows.error());
    if (!rows->object()) return decode_error("the prices can't be read", Sense::unclear);
    for (const auto& [key, row] : *rows->object()) {
        const Json::List* last = row["c"].list();
        const auto price = last && !last->empty() ? price_in(last->front()) : std::nullopt;
        for (const std::string& name : names) {
            if (price && find_pair(name) == find_pair(key)) prices[Symbol(name)] = *price;
        }
    }
    return prices;
}

// --- orders -----------------------------------------------------------------------------------------------

Answer<std::string> KrakenBackend::place(const LiveOrder& order) {
    const Answer<InstrumentGrid> grid = this->grid(order.symbol);
    if (!grid) return std::unexpected(grid.error());
    const OrderKind kind = order.rests() ? order.kind : OrderKind::market;
    Form form{{"pair", order.symbol.str()},
              {"type", word(order.side)},
              {"ordertype", std::ranges::find(kOrderTypes, kind, &OrderType::kind)->word},
              {"volume", grid->size_text(order.units)},
              {"cl_ord_id", order.client_id},
              {"deadline", iso_time(order.expiry)},
              {"oflags", "fciq"}};  // the fee in money, also that of a sale: it would take coins of a position
    if (order.rests()) form.push_back({"price", grid->price_text(order.price)});
    if (access_.agrees_to_trading && kind != OrderKind::limit) form.push_back({"trading_agreement", "agree"});
    http::Request request = signed_request("/0/private/AddOrder", form);
    request.is_sent_once = true;
    const Answer<Json> answer = send(std::move(request));
    if (!answer) return std::unexpected(answer.error());
    const Json::List* ids = (*answer)["txid"].list();
    if (!ids || ids->empty() || text_of(ids->front()).empty()) {
        return decode_error("order response missing txid", Sense::unclear);
    }
    return text_of(ids->front());
}

Answer<void> KrakenBackend::cancel(const LiveOrder& order) {
    const Answer<Json> answer = send(signed_request("/0/private/CancelOrder", {{"txid", order.venue_id}}));
    if (!answer) return std::unexpected(answer.error());
    return {};
}

Answer<std::vector<Answer<OrderState>>> KrakenBackend::look_up(std::span<const LiveOrder> orders) {
    std::vector<std::string> ids;
    for (const LiveOrder& order : orders) {
        if (!order.venue_id.empty()) ids.push_back(order.venue_id);
    }
    std::map<std::string, Answer<OrderState>> known;
    for (std::span<const std::string> rest = ids; !rest.empty();) {
        const auto some = rest.first(std::min(rest.size(), kOrdersOfQuery));
        if (const Answer<void> asked = query_orders(some, known); !asked) return std::unexpected(asked.error());
        rest = rest.subspan(some.size());
    }
    std::vector<Answer<OrderState>> states;
    for (const LiveOrder& order : orders) {
        Answer<OrderState> state = order.venue_id.empty() ? find_order(order.client_id) : known[order.venue_id];
        if (!state && state.error().sense != Sense::refused) return std::unexpected(state.error());
        states.push_back(std::move(state));
    }
    return states;
}

// One that the venue no longer knows can have it refuse all of them.
Answer<void> KrakenBackend::query_orders(std::span<const std::string> ids,
                                         std::map<std::string, Answer<OrderState>>& states) {
    const auto known = rows("/0/private/QueryOrders", {{"txid", joined(ids, ",")}});
    if (known) {
        for (const auto& [id, row] : *known) states[id] = read_state(id, row);
        return {};
    }
    if (known.error().sense != Sense::refused) return std::unexpected(known.error());
    if (ids.size() == 1) {
        if (!known.error().text.contains("EOrder:")) states[ids.front()] = std::unexpected(known.error());
        return {};
    }
    const std::size_t half = ids.size() / 2;
    if (Answer<void> asked = query_orders(ids.first(half), states); !asked) return asked;
    return query_orders(ids.subspan(half), states);
}

Answer<OrderState> KrakenBackend::find_order(const std::string& client_id) {
    for (const auto& [path, list] :
         {std::pair{"/0/private/OpenOrders", "open"}, {"/0/private/ClosedOrders", "closed"}}) {
        const auto orders = rows(path, {{"cl_ord_id", client_id}}, list);
        if (!orders) return std::unexpected(orders.error());
        for (const auto& [id, row] : *orders) {
            if (text_of(row["cl_ord_id"]) == client_id) return read_state(id, row);
        }
    }
    return OrderState();
}

Answer<std::vector<LiveOrder>> KrakenBackend::find_orders(std::string_view mark, std::int64_t since) {
    std::vector<LiveOrder> found;
    const auto take = [&](const Json::Object& orders) -> Answer<void> {
        for (const auto& [id, row] : orders) {
            const std::string name = text_of(row["cl_ord_id"]);
            const bool is_void = text_of(row["status"]) == "canceled" && parse_num(row["vol_exec"]) == 0.0;
            if (!name.starts_with(mark) || is_void) continue;
            const Json& about = row["descr"];
            const std::string side = text_of(about["type"]), symbol = text_of(about["pair"]);
            const auto type = std::ranges::find(kOrderTypes, text_of(about["ordertype"]),
                                                [](const OrderType& type) { return std::string(type.word); });
            const auto units = parse_num(row["vol"]), price = amount_of(about["price"]);
            if (type == std::end(kOrderTypes) || (side != "buy" && side != "sell") || symbol.empty() ||
                !units || !price)
                return decode_error(fill("the order {} can't be read", name), Sense::unclear);
            const Pair* pair = find_pair(symbol);
            found.push_back({.symbol = Symbol(pair ? pair->name : symbol),
                             .side = side == "buy" ? Side::buy : Side::sell,
                             .kind = type->kind,
                             .units = *units,
                             .price = type->kind == OrderKind::market ? 0.0 : *price,
                             .client_id = name,
                             .venue_id = id});
        }
        return {};
    };
    const auto open = rows("/0/private/OpenOrders", {}, "open");
    if (!open) return std::unexpected(open.error());
    if (const auto taken = take(*open); !taken) return std::unexpected(taken.error());
    std::set<std::string> ids;
    for (std::size_t offset = 0;;) {
        const auto closed =
            rows("/0/private/ClosedOrders",
                 {{"start", std::to_string(since / 1000)}, {"ofs", std::to_string(offset)}}, "closed");
        if (!closed) return std::unexpected(closed.error());
        if (const auto taken = take(*closed); !taken) return std::unexpected(taken.error());
        if (closed->size() < kRowsOfPage) return found;
        const std::size_t known = ids.size();
        for (const auto& [id, row] : *closed) ids.insert(id);
        if (ids.size() == known) return decode_error("ClosedOrders leads back to itself", Sense::unclear);
        offset += closed->size();
    }
}

// --- fills ------------------------------------------------------------------------------------------------

Answer<VenueFill> KrakenBackend::read_fill(const std::string& id, const Json& row) {
    const std::string side = text_of(row["type"]);
    const auto units = parse_num(row["vol"]), price = parse_num(row["price"]), time = parse_num(row["time"]);
    if (side != "buy" && side != "sell") return decode_error(fill("fill has unknown type {}", in_quotes(side)));
    if (text_of(row["ordertxid"]).empty()) return decode_error("fill missing ordertxid");
    if (text_of(row["pair"]).empty()) return decode_error("fill missing pair");
    if (!units) return decode_error("fill missing vol");
    if (!price) return decode_error("fill missing price");
    if (!time) return decode_error("fill missing time");
    const auto fee = amount_of(row["fee"]);
    if (!fee) return decode_error("a fill has no readable fee", Sense::unclear);
    const Pair* pair = find_pair(text_of(row["pair"]));
    return VenueFill{id,
                     text_of(row["ordertxid"]),
                     static_cast<std::int64_t>(*time * 1000),
                     Symbol(pair ? pair->name : text_of(row["pair"])),
                     side == "buy" ? Side::buy : Side::sell,
                     *units,
                     *price,
                     std::fmax(*fee, 0.0)};
}

Answer<FillPage> KrakenBackend::fetch_fills(std::int64_t, const std::string& page) {
    const auto trades =
        rows("/0/private/TradesHistory",
             {{"ofs", page.empty() ? "0" : page}, {"limit", "100"}, {"without_count", "true"}}, "trades");
    if (!trades) return std::unexpected(trades.error());
    FillPage read;
    for (const auto& [id, row] : *trades) {
        if (const auto added = read.add(read_fill(id, row)); !added) return std::unexpected(added.error());
    }
    if (trades->size() >= kRowsOfPage)
        read.next = std::to_string((page.empty() ? 0 : std::stoul(page)) + trades->size());
    return read;
}

}  // namespace torvex
