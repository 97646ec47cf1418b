#include "indicators/windows/window_covariance.h"

#include "indicators/windows/saved_window.h"

namespace torvex {
namespace {

using Pair = WindowCovariance::Pair;

struct WindowCovarianceRepr : SavedWindow<Pair> {
    double sum_x = 0.0, sum_y = 0.0;
    SavedHead head{};

    static constexpr const char* name = "struct WindowCovarianceRepr";
    static constexpr auto fields() {
        return std::tuple_cat(SavedWindow::fields(),
                              std::tuple{gappy_state("sum_x", &WindowCovarianceRepr::sum_x),
                                         gappy_state("sum_y", &WindowCovarianceRepr::sum_y),
                                         added("head", &WindowCovarianceRepr::head)});
    }
};

// The mean of equal values is their value. Taken from the running sum, which gathers rounding errors, it would
// lie beside them, and they would seem to vary.
double mean_of(std::size_t side, std::span<const Pair> pairs, double sum) {
    const double first = pairs[0][side];
    const bool is_flat = std::ranges::all_of(pairs, [&](const Pair& pair) { return pair[side] == first; });
    return is_flat ? first : sum / static_cast<double>(pairs.size());
}

struct Products {
    double xx = 0.0, yy = 0.0, xy = 0.0;

    Products operator+(const Products& other) const { return {xx + other.xx, yy + other.yy, xy + other.xy}; }
    void operator+=(const Products& other) { *this = *this + other; }
};

// The sum of term(slot) over the slots in four interleaved parts, which the processor adds side by side.
Products sum_in_four_parts(std::size_t slots, auto term) {
    Products a, b, c, d;
    std::size_t i = 0;
    for (; i + 4 <= slots; i += 4) {
        a += term(i);
        b += term(i + 1);
        c += term(i + 2);
        d += term(i + 3);
    }
    for (; i < slots; ++i) a += term(i);
    return (a + b) + (c + d);
}

}  // namespace

double WindowCovariance::sum_of(std::size_t side, std::array<std::span<const Pair>, 2> runs) {
    double sum = 0.0;
    for (const auto run : runs) {
        for (const Pair& pair : run) sum = pair[side] + sum;
    }
    return sum;
}

WindowCovariance::Moments WindowCovariance::moments() const {
    const auto pairs = window_.slots();
    const double mean_x = mean_of(0, pairs, sum_x_), mean_y = mean_of(1, pairs, sum_y_);
    const Products sums = sum_in_four_parts(pairs.size(), [&](std::size_t slot) {
        const double dx = pairs[slot][0] - mean_x, dy = pairs[slot][1] - mean_y;
        return Products{dx * dx, dy * dy, dx * dy};
    });
    const double count = static_cast<double>(pairs.size());
    return {mean_x, mean_y, sums.xx / count, sums.yy / count, sums.xy / count};
}

Json WindowCovariance::save() const {
    Json::Object state;
    save_fields(
        WindowCovarianceRepr{{period(), window_.values()}, sum_x_, sum_y_, saved_head(window_.first_slot())},
        state);
    largest_x_.save(state, "largest_x", sum_x_);
    largest_y_.save(state, "largest_y", sum_y_);
    return state;
}

Status WindowCovariance::load(const Json& saved) {
    const auto read = load_window<WindowCovarianceRepr>(saved, period());
    if (!read) return std::unexpected(read.error());
    window_.assign(read->window, read->head.value_or(0));
    sum_x_ = sum_of(0, window_.runs());
    sum_y_ = sum_of(1, window_.runs());
    if (is_sum(read->sum_x, sum_x_)) sum_x_ = read->sum_x;
    if (is_sum(read->sum_y, sum_y_)) sum_y_ = read->sum_y;
    largest_x_.load(saved, "largest_x", sum_x_);
    largest_y_.load(saved, "largest_y", sum_y_);
    return {};
}

}  // namespace torvex
