#include "strategies/trailing.h"

#include "indicators/windows/window_stats.h"

namespace torvex {
namespace {

// The returns of the last bars.
class Returns {
public:
    static constexpr const char* key = "stats";

    Returns(std::uint64_t period, double bars_per_year, double risk_free_rate)
        : window_(period), bars_per_year_(bars_per_year), risk_free_rate_(risk_free_rate) {}

    std::uint64_t period() const { return window_.period(); }
    bool push(const ShadowRun& run) { return window_.update(run.last_return()); }

    // Of what the returns were drawn from, as far as a sample tells it.
    double deviation() const {
        const auto count = static_cast<double>(period());
        return count < 2.0 ? 0.0 : std::sqrt(window_.variance() * count / (count - 1.0));
    }
    double downside_deviation() const {
        return window_.downside_dev(bars_per_year_ > 0.0 ? risk_free_rate_ / bars_per_year_ : 0.0);
    }
    double of_a_year(double deviation) const { return std::sqrt(std::fmax(bars_per_year_, 0.0)) * deviation; }

    MaybeReal excess_over(double deviation) const {
        const double risk = of_a_year(deviation);
        if (!(risk > 0.0) || !std::isfinite(risk)) return {};
        return (window_.mean() * bars_per_year_ - risk_free_rate_) / risk;
    }

    void clear() { window_.clear(); }
    Json save() const { return window_.save(); }
    Status load(const Json& saved) { return window_.load(saved); }

private:
    WindowStats window_;
    double bars_per_year_, risk_free_rate_;
};

// The equity after each of the last bars, and before the first of them.
class Equities {
public:
    static constexpr const char* key = "equity";

    Equities(std::uint64_t period, double bars_per_year)
        : window_(saturating_add(period, 1)), bars_per_year_(bars_per_year) {
        clear();
    }

    std::uint64_t period() const { return window_.capacity() - 1; }
    bool push(const ShadowRun& run) {
        window_.push(run.equity());
        return window_.is_full();
    }

    double max_drawdown() const {
        double peak = window_.oldest(), most = 0.0;
        window_.each([&](double equity) {
            if (equity > peak) {
                peak = equity;
            } else if (peak > 0.0) {
                most = std::fmax(most, (peak - equity) / peak);
            }
        });
        return most;
    }
    MaybeReal calmar() const {
        const double first = window_.oldest(), last = window_.newest();
        if (first <= 0.0 || last <= 0.0 || bars_per_year_ <= 0.0) return {};
        const double years = static_cast<double>(period()) / bars_per_year_, fall = max_drawdown();
        if (years <= 0.0 || !(fall > 0.0) || !std::isfinite(fall)) return {};
        return (std::pow(last / first, 1.0 / years) - 1.0) / fall;
    }

    void clear() {
        window_.clear();
        window_.push(ShadowRun::opening_equity);
    }
    Json save() const { return window_.save(); }
    // Of more values than there is room for, the newest stay.
    Status load(const Json& saved) {
        std::vector<double> values;
        Status status = torvex::load(saved, values, Reading::gappy_state);
        if (status) window_.assign(values);
        return status;
    }

private:
    Ring<double> window_;
    double bars_per_year_;
};

template <class Window>
class Trailing final : public Cloned<Trailing<Window>, Snapshot, double> {
public:
    using Measure = MaybeReal (*)(const Window& full);

    Trailing(ShadowRun run, Window window, Measure measure)
        : Cloned<Trailing, Snapshot, double>(shape_over(run)),
          run_(std::move(run)),
          window_(std::move(window)),
          measure_(measure) {}

    MaybeReal update(const Snapshot& bar) override {
        if (run_.take(bar) && window_.push(run_)) value_ = measure_(window_);
        return value_;
    }
    MaybeReal value() const override { return value_; }
    Readiness readiness() const override { return {window_.period(), 0}; }
    void reset() override {
        run_.clear();
        window_.clear();
        value_ = {};
    }

    Json save_state() const override {
        Json::Object state{{"engine", run_.save()}, {Window::key, window_.save()}};
        save_reading(value_, state);
        return state;
    }
    Status load_state(const Json& saved) override {
        if (Status status = expect_state_object(saved); !status) return within("trailing: ", std::move(status));
        if (is_written(saved, "engine")) {
            if (Status status = run_.load(saved["engine"]); !status)
                return within("engine > ", std::move(status));
        }
        if (is_written(saved, Window::key)) {
            if (Status status = window_.load(saved[Window::key]); !status)
                return within(fill("{}: ", Window::key), std::move(status));
        }
        load_reading(saved, value_);
        return {};
    }

private:
    // A strategy may stop the run, and fills the stack like several nodes.
    static Shape shape_over(const ShadowRun& run) {
        Shape shape = Shape::over({run.shape()});
        shape.by_row = true;
        shape.depth += 8;
        return shape;
    }

    ShadowRun run_;
    Window window_;
    Measure measure_;
    MaybeReal value_{};
};

Chain<Snapshot, double> reckoning_by(double bars_per_year, Chain<Snapshot, double> metric) {
    metric->own_shape().bars_per_year = bars_per_year;
    return metric;
}
TrailingMetric over_returns(ShadowRun run, std::uint64_t period, double bars_per_year, double risk_free_rate,
                            Trailing<Returns>::Measure measure) {
    if (period == 0) return refuse("window period must be greater than zero");
    return reckoning_by(bars_per_year,
                        Trailing(std::move(run), Returns(period, bars_per_year, risk_free_rate), measure));
}
TrailingMetric over_equities(ShadowRun run, std::uint64_t period, double bars_per_year,
                             Trailing<Equities>::Measure measure) {
    if (period == 0) return refuse("period must be > 0");
    return reckoning_by(bars_per_year, Trailing(std::move(run), Equities(period, bars_per_year), measure));
}

}  // namespace

TrailingMetric sharpe_of(ShadowRun run, std::uint64_t period, double bars_per_year, double risk_free_rate) {
    return over_returns(std::move(run), period, bars_per_year, risk_free_rate,
                        [](const Returns& returns) { return returns.excess_over(returns.deviation()); });
}
TrailingMetric sortino_of(ShadowRun run, std::uint64_t period, double bars_per_year, double risk_free_rate) {
    return over_returns(std::move(run), period, bars_per_year, risk_free_rate, [](const Returns& returns) {
        return returns.excess_over(returns.downside_deviation());
    });
}
TrailingMetric volatility_of(ShadowRun run, std::uint64_t period, double bars_per_year) {
    return over_returns(std::move(run), period, bars_per_year, 0.0, [](const Returns& returns) {
        return MaybeReal(returns.of_a_year(returns.deviation()));
    });
}
TrailingMetric max_drawdown_of(ShadowRun run, std::uint64_t period) {
    return over_equities(std::move(run), period, 0.0,
                         [](const Equities& equities) { return MaybeReal(equities.max_drawdown()); });
}
TrailingMetric calmar_of(ShadowRun run, std::uint64_t period, double bars_per_year) {
    return over_equities(std::move(run), period, bars_per_year,
                         [](const Equities& equities) { return equities.calmar(); });
}

}  // namespace torvex
