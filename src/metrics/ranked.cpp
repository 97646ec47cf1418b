#include "metrics/ranked.h"

#include <algorithm>
#include <limits>

#include "base/long_series.h"
#include "wallet/marked_sum.h"

namespace torvex {

void Ranked::read(std::span<const double> values) {
    make_room(keys_, values.size());
    settled_.assign({values.size()});
    has_nan_ = false;
    for (const double value : values) {
        keys_.push_back(sort_key(std::bit_cast<std::int64_t>(value)));
        has_nan_ |= std::isnan(value);
    }
}

MaybeReal Ranked::unranked() const {
    if (keys_.empty()) return 0.0;
    return has_nan_ ? MaybeReal(std::numeric_limits<double>::quiet_NaN()) : MaybeReal();
}

double Ranked::at(std::size_t rank) {
    const auto next = std::ranges::lower_bound(settled_, rank);
    if (*next != rank) {
        // Only what lies between the nearest settled ranks can belong here.
        const std::size_t first = next == settled_.begin() ? 0 : next[-1] + 1;
        std::nth_element(keys_.begin() + first, keys_.begin() + rank, keys_.begin() + *next);
        settled_.insert(next, rank);
    }
    return std::bit_cast<double>(sort_key(keys_[rank]));
}

double Ranked::quantile(double p) {
    const double place = static_cast<double>(keys_.size() - 1) * p;
    const auto lower = static_cast<std::size_t>(place);
    const double beyond = place - std::floor(place);
    if (beyond == 0.0) return at(lower);
    return at(lower) * (1.0 - beyond) + at(lower + 1) * beyond;
}

double Ranked::median() {
    if (const MaybeReal plain = unranked()) return *plain;
    const std::size_t count = keys_.size();
    return count % 2 ? at(count / 2) : (at(count / 2 - 1) + at(count / 2)) * 0.5;
}

double Ranked::value_at_risk(double confidence) {
    if (const MaybeReal plain = unranked()) return *plain;
    if (std::isnan(confidence)) return confidence;
    return -quantile(std::clamp(1.0 - confidence, 0.0, 1.0));
}

double Ranked::conditional_value_at_risk(double confidence) {
    if (const MaybeReal plain = unranked()) return *plain;
    const auto last = static_cast<double>(keys_.size() - 1);
    const double place = std::floor(last * (1.0 - confidence));
    const std::size_t rank = place > 0.0 ? static_cast<std::size_t>(std::fmin(place, last)) : 0;
    at(rank);  // brings all that are lower in front of it
    std::vector<std::int64_t>& lowest = no_keys();
    lowest.assign(keys_.begin(), keys_.begin() + rank + 1);
    return -sum_sorted(-0.0, lowest) / static_cast<double>(lowest.size());
}

MaybeReal Ranked::tail_ratio() {
    if (keys_.empty()) return {};
    if (const MaybeReal plain = unranked()) return plain;
    const double high = quantile(0.95), low = quantile(0.05);
    return std::isfinite(low) && low != 0.0 ? MaybeReal(std::fabs(high / low)) : MaybeReal();
}

}  // namespace torvex
