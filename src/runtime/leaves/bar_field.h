// The seven prices of a bar: read from the candle itself, or from the candle of an atom.
#pragma once

#include "runtime/over.h"

namespace torvex {

enum class BarField : std::uint8_t { open, high, low, close, volume, typical, median };

// Calls action(read), where read(candle) is the field: the choice is made once for a whole slice.
decltype(auto) with_reader(BarField field, auto action) {
    switch (field) {
        case BarField::open:
            return action([](const Candle& bar) { return bar.open; });
        case BarField::high:
            return action([](const Candle& bar) { return bar.high; });
        case BarField::low:
            return action([](const Candle& bar) { return bar.low; });
        case BarField::close:
            return action([](const Candle& bar) { return bar.close; });
        case BarField::volume:
            return action([](const Candle& bar) { return bar.volume; });
        case BarField::typical:
            return action([](const Candle& bar) { return bar.typical(); });
        case BarField::median:
            return action([](const Candle& bar) { return bar.median(); });
    }
    throw InvariantFailure("unknown bar field");
}

class CandleField final : public Cloned<CandleField, Candle, double> {
public:
    explicit CandleField(BarField field)
        : Cloned(Shape{.reads_volume = field == BarField::volume}), field_(field) {}

    MaybeReal update(const Candle& bar) override {
        if (!bar.has_price()) return last_ = no_bar;
        return last_ = with_reader(field_, [&](auto read) { return read(bar); });
    }
    Slice<double> update_slice(Bars bars, MaybeReal* room) override {
        const Slice<double> values = read(bars, room);
        if (!values.empty()) last_ = values.back();
        return values;
    }
    MaybeReal value() const override { return last_; }
    Readiness readiness() const override { return {1, 0}; }
    void reset() override { last_ = {}; }

private:
    Slice<double> read(const Bars& bars, MaybeReal* room) const {
        const bool have_closes = bars.have_closes();
        if (field_ <= BarField::volume && have_closes) {
            const auto column = bars.column(static_cast<std::size_t>(field_));
            if (!column.empty()) return MaybeReal::all(column);
        }
        with_reader(field_, [&](auto read) {
            const std::size_t count = bars.size();
#pragma GCC unroll 8
            for (std::size_t i = 0; i < count; ++i) room[i] = read(bars[i]);
        });
        for (std::size_t i = 0; !have_closes && i < bars.size(); ++i) {
            if (!bars[i].has_price()) room[i] = no_bar;
        }
        return {room, bars.size()};
    }

    BarField field_;
    MaybeReal last_;
};

// The field of an atom's candle; nothing on a bar without one.
struct Field {
    using Step = double(Atom);
    static constexpr bool saves_value = false;
    BarField field;

    bool reads_volume() const { return field == BarField::volume; }
    MaybeReal push(const Atom& atom) const {
        if (!atom.candle) return {};
        return with_reader(field, [&](auto read) { return read(*atom.candle); });
    }
};

// An atom's whole candle, the input of every indicator that reads bars.
struct CurrentBar {
    using Step = Candle(Atom);
    static constexpr bool saves_value = false;

    Maybe<Candle> push(const Atom& atom) const { return atom.candle; }
};

}  // namespace torvex
