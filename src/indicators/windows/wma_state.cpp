#include "indicators/windows/wma_state.h"

#include "indicators/windows/saved_window.h"

namespace torvex {
namespace {

constexpr const char* kZeroPeriod = "WMA period must be greater than zero";

struct WmaStateRepr : SavedWindow<double> {
    double sum = 0.0, weighted = 0.0;
    SavedHead head{};

    static constexpr const char* name = "struct WmaStateRepr";
    static constexpr auto fields() {
        return std::tuple_cat(
            SavedWindow::fields(),
            std::tuple{gappy_state("sum", &WmaStateRepr::sum), gappy_state("weighted", &WmaStateRepr::weighted),
                       added("head", &WmaStateRepr::head)});
    }
};

std::size_t positive(std::size_t period) {
    ensure(period > 0, kZeroPeriod);
    return period;
}

}  // namespace

WmaState::WmaState(std::size_t period)
    : sums_(positive(period)),
      most_(static_cast<double>(period) + 1.0),
      share_(2.0 / (static_cast<double>(period) * most_)) {}

// Older versions read the sums, too.
Json WmaState::save() const {
    const Ring<double>& window = sums_.window();
    WmaStateRepr state{{period(), window.values()}, 0.0, 0.0, saved_head(window.first_slot())};
    double weight = 0.0;
    for (const double value : state.window) {
        state.sum += value;
        state.weighted += ++weight * value;
    }
    return torvex::save(state);
}

Status WmaState::load(const Json& saved) {
    const auto read = load_window<WmaStateRepr>(saved, period(), kZeroPeriod);
    if (!read) return std::unexpected(read.error());
    sums_.assign(read->window, read->head.value_or(0));
    return {};
}

}  // namespace torvex
