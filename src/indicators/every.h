// A pulse that ignores its input and fires on every `period`-th bar: over<Atom>(make::every(5)).
#pragma once

#include "runtime/operator.h"

namespace torvex {

struct Every {
    using Step = bool();
    static constexpr std::array<const char*, 0> sources{};
    std::uint64_t period;  // 0 never fires
    std::uint64_t seen = 0;
    MaybeBool last{};

    explicit Every(std::uint64_t period) : period(period) {}

    MaybeBool push() {
        seen = saturating_add(seen, 1);
        return last = period != 0 && seen % period == 0;
    }
    MaybeBool value() const { return last; }
    Readiness readiness(Readiness) const { return {}; }
    static constexpr auto fields() {
        return std::tuple{parameter("period", &Every::period), state("seen", &Every::seen),
                          state("last", &Every::last)};
    }
};

}  // namespace torvex
