// Spot pairs on Kraken. A position is what the account holds of a pair's base.
#pragma once

#include "live/venue/backend.h"

namespace torvex {

struct KrakenAccess {
    std::string api_key;
    std::string api_secret;          // decoded
    bool agrees_to_trading = false;  // what the venue wants to hear from some countries, again with each order

    static Result<KrakenAccess> read(std::string_view api_key, std::string_view api_secret);
};

class KrakenBackend final : public VenueBackend {
public:
    KrakenBackend(KrakenAccess access, std::string quote_ccy, Outside outside);

    VenueTraits traits() const override {
        return {.quote_ccy = quote_ccy_,
                .data_source = "kraken",
                .is_demo = false,
                .is_spot = true,
                .purchase_room = 0.01,
                .links_legs = false,
                .longest_id = 18,
                .rest = std::chrono::seconds(15)};
    }
    void call_it(const Symbol& symbol) override;
    std::string asset_of(const Symbol& symbol) const override;
    Answer<VenueAccount> fetch_account() override;
    Answer<SymbolTable<double>> fetch_prices(std::span<const Symbol> symbols) override;
    Answer<std::string> place(const LiveOrder& order) override;
    Answer<void> cancel(const LiveOrder& order) override;
    Answer<std::vector<Answer<OrderState>>> look_up(std::span<const LiveOrder> orders) override;
    Answer<std::vector<LiveOrder>> find_orders(std::string_view mark, std::int64_t since) override;
    Answer<FillPage> fetch_fills(std::int64_t since, const std::string& page) override;

private:
    using Form = std::vector<std::pair<std::string, std::string>>;

    struct Pair {
        std::string name;  // as the account's user writes it
        std::string base, quote;
        InstrumentGrid grid;
    };

    http::Request signed_request(const std::string& path, const Form& form);
    Answer<Json> query(const std::string& path, const Form& form);
    Answer<Json::Object> rows(const std::string& path, const Form& form, const char* list = nullptr);
    Answer<OrderState> find_order(const std::string& client_id);
    Answer<void> query_orders(std::span<const std::string> ids,
                              std::map<std::string, Answer<OrderState>>& states);
    Answer<void> load_pairs();
    bool take_pair(const std::string& key, const Json& row);
    const Pair* find_pair(std::string_view name) const;
    std::string code_of(const std::string& asset) const;
    Answer<VenueFill> read_fill(const std::string& id, const Json& row);

    Answer<Json> unwrap(int status, const Json& answer) const override;
    std::span<const Advice> advice() const override;
    Answer<InstrumentGrid> fetch_grid(const Symbol& symbol) override;

    KrakenAccess access_;
    std::string quote_ccy_;
    std::uint64_t last_nonce_ = 0;
    std::vector<Pair> pairs_;
    std::int64_t pairs_read_at_ = 0;
    bool knows_all_pairs_ = false;                            // or some could not be read
    std::map<std::string, std::size_t, std::less<>> places_;  // of the pairs, by each of their names
    std::map<std::string, std::string> assets_;               // the code of an asset, by its other names
};

}  // namespace torvex
