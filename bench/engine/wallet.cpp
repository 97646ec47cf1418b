// What a bar costs a paper wallet, measured against another bar of the same wallet.
#include "ratio.h"
#include "wallet/paper/paper_wallet.h"

namespace torvex::bench {
namespace {

constexpr std::size_t kSymbolBars = 1'000'000;

struct Fed {
    std::vector<SymbolBar> bars;
    PaperWallet wallet{1e9};

    explicit Fed(std::size_t symbols, bool held = false) {
        for (std::size_t i = 0; i < symbols; ++i) {
            const double price = 10.0 + static_cast<double>(i);
            bars.push_back({Symbol("SYMBOL" + std::to_string(i)), {price, price + 1, price - 1, price, 1e6}});
        }
        wallet.advance(bars);
        for (const SymbolBar& bar : bars) wallet.settle_position(bar.symbol, held ? 10.0 : 0.0);
    }

    void quiet(std::size_t times) {
        for (std::size_t i = 0; i < times; ++i) keep(wallet.advance(bars));
    }
    void with_an_order(std::size_t times) {
        for (std::size_t i = 0; i < times; ++i) {
            const SymbolBar& bar = bars[i % bars.size()];
            wallet.set_position({bar.symbol, wallet.position(bar.symbol).units == 10.0 ? 11.0 : 10.0});
            keep(wallet.advance(bars));
        }
    }
};

const Comparisons wallets([] {
    Fed few(10), many(1000), few_held(10, true), many_held(1000, true), held(100, true);
    compare(
        "quiet bars: 1,000 symbols against 10", 2.0, kSymbolBars, [&] { many.quiet(kSymbolBars / 1000); },
        [&] { few.quiet(kSymbolBars / 10); });
    compare(
        "quiet bars, all held: 1,000 against 10", 2.0, kSymbolBars,
        [&] { many_held.quiet(kSymbolBars / 1000); }, [&] { few_held.quiet(kSymbolBars / 10); });
    compare(
        "100 symbols held: a fill against a quiet bar", 10.0, 10'000, [&] { held.with_an_order(10'000); },
        [&] { held.quiet(10'000); });
});

}  // namespace
}  // namespace torvex::bench
