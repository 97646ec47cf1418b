#include "indicators/windows/saved_window.h"

namespace torvex {

Status expect_period(std::uint64_t saved, std::uint64_t configured) {
    if (saved == configured) return {};
    return refuse(
        fill("state was saved at period {} but this run is configured with period {} — resuming continues "
             "the same strategy, so the document must not have changed",
             saved, configured));
}

Status expect_window(std::uint64_t saved_period, std::size_t samples, std::uint64_t configured_period,
                     const char* zero_period) {
    if (saved_period == 0) return refuse(zero_period);
    if (samples > saved_period) {
        return refuse(fill("window holds {} samples, more than its period of {}", samples, saved_period));
    }
    return expect_period(saved_period, configured_period);
}

}  // namespace torvex
