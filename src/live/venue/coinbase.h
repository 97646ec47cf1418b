// Spot products on Coinbase Advanced Trade. A position is what the account holds of a product's base.
#pragma once

#include "live/signatures.h"
#include "live/venue/backend.h"

namespace torvex {

struct CoinbaseAccess {
    std::string key_name;
    SigningKey key;

    static Result<CoinbaseAccess> read(std::string_view key_name, std::string_view private_key);
};

class CoinbaseBackend final : public VenueBackend {
public:
    CoinbaseBackend(CoinbaseAccess access, std::string quote_ccy, Outside outside);

    VenueTraits traits() const override {
        return {.quote_ccy = quote_ccy_,
                .data_source = "coinbase",
                .is_demo = false,
                .is_spot = true,
                .purchase_room = 0.02,
                .links_legs = true,
                .longest_id = 32,
                .rest = std::chrono::seconds(1),
                .stops_have_limits = true,
                .doubts_good_keys = true};
    }
    std::string asset_of(const Symbol& symbol) const override {
        return symbol.str().substr(0, symbol.str().find('-'));
    }
    Answer<VenueAccount> fetch_account() override;
    Answer<SymbolTable<double>> fetch_prices(std::span<const Symbol> symbols) override;
    Answer<std::string> place(const LiveOrder& order) override;
    Answer<void> cancel(const LiveOrder& order) override;
    Answer<std::vector<Answer<OrderState>>> look_up(std::span<const LiveOrder> orders) override;
    Answer<std::vector<LiveOrder>> find_orders(std::string_view mark, std::int64_t since) override;
    Answer<FillPage> fetch_fills(std::int64_t since, const std::string& page) override;

private:
    using Query = std::vector<std::pair<std::string, std::string>>;

    http::Request signed_request(const std::string& path, Query query, const std::string& body = {},
                                 std::int64_t expiry = 0) const;
    Answer<Json> get(const std::string& path, const Query& query);
    Answer<Json> post(const std::string& path, const Json& body, std::int64_t expiry = 0);
    Answer<OrderState> look_for(const LiveOrder& order);
    Answer<OrderState> state_of(const std::string& id);
    Answer<std::vector<Json>> list(const std::string& path, std::string_view name, Query query);
    Answer<std::vector<Json>> list_orders(Query query, std::int64_t since);

    Answer<Json> unwrap(int status, const Json& answer) const override;
    std::span<const Advice> advice() const override;
    Answer<InstrumentGrid> fetch_grid(const Symbol& symbol) override;

    CoinbaseAccess access_;
    std::string quote_ccy_;
};

}  // namespace torvex
