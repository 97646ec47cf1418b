// Perpetual swaps on OKX, paid for in USDT. Sizes are sent and read in contracts.
#pragma once

#include "live/venue/backend.h"

namespace torvex {

struct OkxAccess {
    std::string api_key, api_secret, passphrase;
    std::string td_mode = "cross";     // how margin is kept: "cross" or "isolated"
    bool demo = false;                 // the same address trades with play money then
    std::string host = "www.okx.com";  // each region has one of its own, which alone knows its keys

    static Result<OkxAccess> read(std::string_view api_key, std::string_view api_secret,
                                  std::string_view passphrase, std::optional<std::string> host = {});
};

class OkxBackend final : public VenueBackend {
public:
    explicit OkxBackend(OkxAccess access, Outside outside);

    VenueTraits traits() const override {
        return {.quote_ccy = "USDT",
                .data_source = "okx",
                .is_demo = access_.demo,
                .is_spot = false,
                .purchase_room = 0.0,
                .links_legs = true,
                .longest_id = 32,
                .rest = std::chrono::seconds(2)};
    }
    std::string asset_of(const Symbol& symbol) const override { return symbol.str(); }
    Answer<VenueAccount> fetch_account() override;
    Answer<SymbolTable<double>> fetch_prices(std::span<const Symbol> symbols) override;
    Answer<std::string> place(const LiveOrder& order) override;
    Answer<void> cancel(const LiveOrder& order) override;
    Answer<std::vector<Answer<OrderState>>> look_up(std::span<const LiveOrder> orders) override;
    Answer<std::vector<LiveOrder>> find_orders(std::string_view mark, std::int64_t since) override;
    Answer<FillPage> fetch_fills(std::int64_t since, const std::string& page) override;
    Answer<std::vector<Transfer>> fetch_transfers(std::int64_t since) override;

    Answer<double> fetch_leverage(const Symbol& symbol);

private:
    using Query = std::vector<std::pair<std::string, std::string>>;

    http::Request signed_request(const std::string& path, Query query, const std::string& body = {}) const;
    Answer<Json::List> get(const std::string& path, const Query& query);
    Answer<Json> post(const std::string& path, const Json& body, std::int64_t expiry = 0);
    Answer<std::vector<Json>> list(const std::string& path, Query query, const char* id, std::int64_t since);

    Answer<OrderState> state_of_order(const Symbol& symbol, const char* key, const std::string& id,
                                      const std::string& venue_id);
    Answer<OrderState> state_of_leg(const LiveOrder& order);
    Answer<OrderState> add_up_fills(const Symbol& symbol, const std::string& order_id);
    Answer<OrderState> find_by_fills(const LiveOrder& order);
    Answer<VenueFill> read_fill(const Json& row);

    Answer<Json> unwrap(int status, const Json& answer) const override;
    std::span<const Advice> advice() const override;
    Answer<InstrumentGrid> fetch_grid(const Symbol& symbol) override;

    OkxAccess access_;
    std::string owner_;  // of an account that is known to net long and short
};

}  // namespace torvex
