#include "live/venue/look.h"

#include "wallet/rules.h"

namespace torvex {
namespace {

constexpr std::int64_t kLookBack = 3'600'000;  // in milliseconds

std::string in_words(const VenueAccount& account, const std::string& money) {
    double worth = account.cash;
    std::string held;
    for (const auto& [asset, holding] : account.holdings) {
        if (!is_flat(holding.units)) held += fill(", {} {}", holding.units, asset);
        worth += holding.units * holding.price.value_or(0.0);
    }
    return fill("{} {}, {} of it free{}", worth, money, account.funds, held);
}

std::string in_words(const InstrumentGrid& grid) {
    // Contracts are a part of a coin, of which some digits are a rounding.
    const auto coins = [&](double size) { return std::round(size * grid.contract_value * 1e9) / 1e9; };
    return fill("orders in lots of {} from {} on, at prices in steps of {}", coins(grid.lot_step),
                coins(std::fmax(grid.min_size, grid.lot_step)), grid.tick);
}

}  // namespace

std::vector<std::string> look_at(VenueBackend& venue, const Symbol& symbol) {
    std::vector<std::string> seen;
    const auto tell = [&](std::string_view about, const auto& answer, auto in_words) {
        seen.push_back(fill("{}: {}", about, answer ? in_words(*answer) : answer.error().text));
    };
    const std::int64_t since = venue.now() - kLookBack;
    const std::string &name = symbol.str(), money = venue.traits().quote_ccy;

    const Answer<VenueAccount> account = venue.fetch_account();
    tell("the account", account, [&](const VenueAccount& read) { return in_words(read, money); });
    tell(name, venue.grid(symbol), [](const InstrumentGrid& grid) { return in_words(grid); });
    tell("its price", venue.fetch_prices({&symbol, 1}), [&](const SymbolTable<double>& prices) {
        const double* price = prices.find(symbol);
        return price ? fill("{} {}", *price, money) : "none";
    });
    const double seconds = std::round(static_cast<double>(venue.clock_ahead()) / 100) / 10;
    seen.push_back(seconds == 0.0 ? "this machine's clock: right"
                                  : fill("this machine's clock: {} s {} the venue's", std::fabs(seconds),
                                         seconds > 0.0 ? "behind" : "ahead of"));
    if (!account) return seen;
    tell("orders of the last hour", venue.find_orders("torvex", since),
         [](const std::vector<LiveOrder>& orders) {
             return fill("{} that were placed by torvex", orders.size());
         });
    tell("fills of the last hour", venue.fetch_fills(since, ""), [&](const FillPage& page) {
        const auto is_new = [&](const VenueFill& fill) { return fill.time >= since; };
        return std::to_string(std::ranges::count_if(page.fills, is_new));
    });
    if (!venue.traits().is_spot) {
        tell("transfers of the last hour", venue.fetch_transfers(since),
             [](const std::vector<Transfer>& transfers) { return std::to_string(transfers.size()); });
    }
    if (venue.doubts() > 0)
        seen.push_back(
            fill("the key: good, though it was refused {} times before it was taken", venue.doubts()));
    return seen;
}

}  // namespace torvex
