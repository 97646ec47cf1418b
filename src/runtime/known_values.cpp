#include "runtime/known_values.h"

namespace torvex {
namespace {

// For how many values there is room in all markets together: 32 MB.
std::atomic<std::int64_t> free_room = 4'000'000;

std::size_t place_in(const auto& table, const std::string& expression) {
    return std::hash<std::string>()(expression) % table.size();
}

}  // namespace

KnownValues::Room::Room(std::size_t values) : values_(static_cast<std::int64_t>(values)) {
    free_room -= values_;
}
KnownValues::Room::~Room() { free_room += values_; }
bool KnownValues::Room::is_there() const { return free_room >= 0; }

// What others need to know of a chain, without its windows.
class KnownValues::Values {
public:
    Values(std::string expression, const Chain& chain, std::span<const Snapshot> bars, std::size_t expressions)
        : expression(std::move(expression)),
          shape(chain->shape()),
          readiness(chain->readiness()),
          waits_for(chain->add_waits(waits)),
          expressions(expressions),
          room(bars.size()),
          bars_(bars) {
        lend(shape.series);
        lend(waits_for);
        for (Wait& wait : waits) lend(wait.series);
    }

    void work_out(Chain chain, const std::atomic<bool>& stop) {
        values_ = std::make_unique_for_overwrite<MaybeReal[]>(bars_.size());
        for (std::size_t at = 0; at < bars_.size(); at += kSlice) {
            if (stop) throw Stopped("interrupted");
            MaybeReal* const room = &values_[at];
            const Slice<double> values =
                chain->update_slice(bars_.subspan(at, std::min(kSlice, bars_.size() - at)), room);
            if (values.data() != room) std::ranges::copy(values, room);
        }
    }

    // From a bar on.
    const MaybeReal* from(const Snapshot& bar) const { return &values_[&bar - bars_.data()]; }

    const std::string expression;
    Shape shape;
    const Readiness readiness;
    Waits waits;  // filled by the next
    SeriesSet waits_for;
    const std::size_t expressions;
    const Room room;
    const Values* next = nullptr;  // of the same hash

private:
    void lend(SeriesSet& series) { series = series_.emplace_back(series).lent(); }

    std::span<const Snapshot> bars_;
    std::vector<SeriesSet> series_;  // that are lent
    std::unique_ptr<MaybeReal[]> values_;
};

class KnownValues::Reader final : public Cloned<Reader, Snapshot, double> {
public:
    explicit Reader(const Values& known) : Cloned(known.shape), known_(&known) {}

    MaybeReal update(const Snapshot& bar) override { return last_ = *known_->from(bar); }
    Slice<double> update_slice(std::span<const Snapshot> bars, MaybeReal*) override {
        if (bars.empty()) return {};
        last_ = *known_->from(bars.back());
        return {known_->from(bars.front()), bars.size()};
    }
    MaybeReal value() const override { return last_; }
    Readiness readiness() const override { return known_->readiness; }
    SeriesSet add_waits(Waits& waits) const override {
        const std::size_t first = waits.size();
        for (Wait wait : known_->waits) {
            wait.first += first;
            waits.push_back(std::move(wait));
        }
        return known_->waits_for;
    }
    void reset() override { last_ = {}; }

private:
    const Values* known_;
    MaybeReal last_;
};

KnownValues::~KnownValues() {
    for (const Values* known : known_) {
        while (known) delete std::exchange(known, known->next);
    }
}

BarsAhead KnownValues::bars() {
    std::call_once(once_, [this] {
        if (bars_.empty()) return;
        room_for_candles_.emplace(bars_.size() * bars_.now().size() * (sizeof(Candle) / sizeof(MaybeReal)));
        room_for_candles_->is_there() ? candles_.lay_out(bars_, bars_.size()) : room_for_candles_.reset();
    });
    return candles_.empty() ? BarsAhead() : bars_.with(candles_);
}

std::optional<KnownValues::Known> KnownValues::find(const std::string& expression) const {
    const Values* known = known_[place_in(known_, expression)].load(std::memory_order_acquire);
    while (known && known->expression != expression) known = known->next;
    return known ? std::optional(Known{Reader(*known), known->expressions}) : std::nullopt;
}

KnownValues::Chain KnownValues::add(std::string expression, Chain chain, std::size_t expressions,
                                    const std::atomic<bool>& stop) {
    const Shape& shape = chain->shape();
    const bool reads_bars_alone = shape.reads_input && !shape.by_row && !shape.lags;
    if (!reads_bars_alone) return chain;
    auto& newest = known_[place_in(known_, expression)];
    auto values = std::make_unique<Values>(std::move(expression), chain, bars_, expressions);
    if (!values->room.is_there()) return chain;
    try {
        values->work_out(chain, stop);
    } catch (const std::exception&) {
        return chain;  // the run meets the same on its bar
    }
    // Two threads may have worked out the same.
    values->next = newest.load(std::memory_order_relaxed);
    while (!newest.compare_exchange_weak(values->next, values.get(), std::memory_order_release)) {
    }
    return Reader(*values.release());
}

}  // namespace torvex
