#include "runtime/known_values.h"

#include <atomic>

#include "snapshot/bars_ahead.h"

namespace torvex {
namespace {

// For how many values there is room in all markets together: 32 MB.
std::atomic<std::int64_t> room = 4'000'000;

// An expression is worked out at once, and of more bars than these that could keep an interruption waiting.
constexpr std::size_t kMostBars = 10'000;

}  // namespace

class KnownValues::Values {
public:
    Values(Chain computed, std::span<const Snapshot> bars)
        : chain(std::move(computed)), bars_(bars), values_(bars.size()) {
        MaybeReal slice[kSlice];
        for (std::size_t at = 0; at < bars.size(); at += kSlice) {
            const std::size_t count = std::min(kSlice, bars.size() - at);
            std::ranges::copy(chain->update_slice(bars.subspan(at, count), slice), &values_[at]);
        }
    }
    ~Values() { room += static_cast<std::int64_t>(values_.size()); }

    // From a bar on.
    const MaybeReal* from(const Snapshot& bar) const { return &values_[&bar - bars_.data()]; }

    const Chain chain;  // which tells what it waits for

private:
    std::span<const Snapshot> bars_;
    std::vector<MaybeReal> values_;
};

class KnownValues::Reader final : public Cloned<Reader, Snapshot, double> {
public:
    explicit Reader(std::shared_ptr<const Values> known)
        : Cloned(known->chain->shape()), known_(std::move(known)) {}

    MaybeReal update(const Snapshot& bar) override { return last_ = *known_->from(bar); }
    Slice<double> update_slice(std::span<const Snapshot> bars, MaybeReal*) override {
        if (bars.empty()) return {};
        last_ = *known_->from(bars.back());
        return {known_->from(bars.front()), bars.size()};
    }
    MaybeReal value() const override { return last_; }
    Readiness readiness() const override { return known_->chain->readiness(); }
    SeriesSet add_waits(Waits& waits) const override { return known_->chain->add_waits(waits); }
    void reset() override { last_ = {}; }

private:
    std::shared_ptr<const Values> known_;
    MaybeReal last_;
};

std::optional<KnownValues::Chain> KnownValues::find(const std::string& expression) const {
    const std::lock_guard lock(mutex_);
    const auto known = known_.find(expression);
    return known == known_.end() ? std::nullopt : std::optional<Chain>(Reader(known->second));
}

KnownValues::Chain KnownValues::add(std::string expression, Chain chain) {
    const Shape& shape = chain->shape();
    const bool reads_bars_alone = shape.reads_input && !shape.by_row && !shape.lags;
    // A rule is not asked on bars that lack its series.
    if (!reads_bars_alone || bars_.size() > kMostBars) return chain;
    if (BarsAhead::first_of(bars_, bars_.size()).size() < bars_.size()) return chain;
    const auto wanted = static_cast<std::int64_t>(bars_.size());
    if ((room -= wanted) < 0) {
        room += wanted;
        return chain;
    }
    auto values = std::make_shared<const Values>(std::move(chain), bars_);
    const std::lock_guard lock(mutex_);
    return Reader(known_.emplace(std::move(expression), std::move(values)).first->second);
}

}  // namespace torvex
