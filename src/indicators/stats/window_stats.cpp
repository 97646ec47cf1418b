#include "indicators/stats/window_stats.h"

#include <algorithm>

#include "indicators/stats/saved_window.h"
#include "indicators/stats/spread.h"

namespace torvex {
namespace {

struct WindowStatsRepr {
    std::uint64_t period = 0;
    std::vector<double> window;
    double sum = 0.0;

    static constexpr const char* name = "struct WindowStatsRepr";
    static constexpr auto fields() {
        return std::tuple{state("period", &WindowStatsRepr::period),
                          gappy_state("window", &WindowStatsRepr::window),
                          gappy_state("sum", &WindowStatsRepr::sum)};
    }
};

}  // namespace

double WindowStats::sum_of(std::array<std::span<const double>, 2> runs) {
    double sum = 0.0;
    for (const auto run : runs) {
        for (const double value : run) sum = sum + value;
    }
    return sum;
}

double WindowStats::centred_sum_sq(double mean) const {
    if (is_flat()) return 0.0;
    const auto values = window_.slots();
    return sum_in_four_parts(values.size(), [&](std::size_t slot) {
        const double distance = values[slot] - mean;
        return distance * distance;
    });
}

WindowStats::Moments WindowStats::central_moments() const {
    if (is_flat()) return {0.0, 0.0, 0.0};
    const double mean = this->mean(), count = static_cast<double>(period());
    double s2 = 0.0, s3 = 0.0, s4 = 0.0;
    window_.each([&](double value) {
        const double d = value - mean;
        s2 += d * d;
        s3 += d * (d * d);
        s4 += (d * d) * (d * d);
    });
    return {s2 / count, s3 / count, s4 / count};
}

double WindowStats::downside_dev(double threshold) const {
    // The pass would count a sample that is no number, or infinitely good, as no shortfall.
    if (!std::isfinite(sum_)) return std::numeric_limits<double>::quiet_NaN();
    double sum = -0.0;
    window_.each([&](double value) {
        const double shortfall = std::fmin(value - threshold, 0.0);
        sum += shortfall * shortfall;
    });
    return std::sqrt(sum / static_cast<double>(period()));
}

Json WindowStats::save() const {
    return Json::Object{{"period", period()}, {"window", window_.save()}, {"sum", sum_}};
}

Status WindowStats::load(const Json& saved) {
    WindowStatsRepr read;
    if (Status status = torvex::load(saved, read); !status) return status;
    if (Status status = expect_window(read.period, read.window.size(), period()); !status) return status;
    window_.assign(read.window);
    // Not finite: the sum still carries a sample that is held, or was saved after that sample had left.
    sum_ = std::isfinite(read.sum) ? read.sum : sum_of(window_.runs());
    return {};
}

}  // namespace torvex
