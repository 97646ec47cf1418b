// The engine's own runs of what speed.py runs from Python: over bars in memory, and nothing of Python around
// them. speed.py calls this library through ctypes.
#include <string_view>
#include <variant>

#include "backtest/drive.h"
#include "indicators/makers.h"
#include "runtime/leaves/identity.h"
#include "strategies/presets.h"
#include "wallet/paper/paper_wallet.h"

namespace torvex::bench {
namespace {

using AnyRun = std::variant<Chain<Candle, double>, Chain<Candle, Lines>>;

AnyRun built(std::string_view name) {
    const Chain<Candle, double> close = CandleField(BarField::close);
    if (name == "sma") return over(make::sma(20), close);
    if (name == "ema") return over(make::ema(20), close);
    if (name == "rsi") return over(make::rsi(14), close);
    if (name == "atr") return over(make::atr(14), Chain<Candle, Candle>(Identity<Candle>()));
    if (name == "stddev") return over(make::stddev(20), close);
    if (name == "macd") return over(make::macd(12, 26, 9), close);
    if (name == "bollinger") return over(make::bollinger(20, 2.0), close);
    throw InvariantFailure("no such run");
}

void run(Chain<Candle, double>& chain, std::span<const Candle> bars, double* outputs) {
    update_slice_flat(*chain, bars, outputs);
}

// Line after line, as feed() lays them out.
void run(Chain<Candle, Lines>& chain, std::span<const Candle> bars, double* outputs) {
    MaybeReal spare[kSlice], *const first = reinterpret_cast<MaybeReal*>(outputs);
    for (std::size_t at = 0; at < bars.size(); at += kSlice) {
        const auto column = [&](std::size_t line) { return first + line * bars.size() + at; };
        chain->update_slice(bars.subspan(at, std::min(kSlice, bars.size() - at)),
                            {column(0), column(1), column(2), spare});
    }
}

// Bars of one symbol, all in one snapshot.
class CandleBars final : public BarSource {
public:
    explicit CandleBars(std::span<const Candle> bars) : left_(bars) {}

    BarsAhead next() override {
        if (left_.empty()) return {};
        bar_.assign(tags_, {left_.front(), {}, {}});
        left_ = left_.subspan(1);
        return bar_;
    }
    std::size_t size() const override { return left_.size(); }

private:
    std::span<const Candle> left_;
    const Selector tags_{Symbol("GOLD"), {}};
    Snapshot bar_;
};

std::size_t fills_of_a_run(std::span<const Candle> bars) {
    SingleAsset strategy = *ma_crossover(Symbol("GOLD"), 50, 200);
    PaperWallet account(10'000.0);
    CandleBars source(bars);
    return drive(strategy, source, account).fills.size();
}

}  // namespace
}  // namespace torvex::bench

extern "C" [[gnu::visibility("default")]] void run(const char* indicator, const torvex::Candle* bars,
                                                   std::size_t count, double* outputs) {
    auto chain = torvex::bench::built(indicator);
    std::visit([&](auto& held) { torvex::bench::run(held, {bars, count}, outputs); }, chain);
}

// Trades a crossing of two averages, and gives the number of fills.
extern "C" [[gnu::visibility("default")]] std::size_t trade(const torvex::Candle* bars, std::size_t count) {
    return torvex::bench::fills_of_a_run({bars, count});
}
