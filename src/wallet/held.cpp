#include "wallet/held.h"

#include <algorithm>

namespace torvex {

double after_fill(double held, double traded, std::optional<double>& most) {
    const double left = held + traded, largest = std::max(std::fabs(held), most.value_or(0.0));
    most.reset();
    if (is_flat(left, largest)) return 0.0;
    const bool goes_on = left * held > 0.0;
    if (goes_on && largest > std::fabs(left) && largest * kRounding > kFlat) most = largest;
    return left;
}

Json Held::save() const { return most ? Json(Json::List{units, *most}) : Json(units); }

Status Held::load(const Json& saved) {
    Held read;
    Status status;
    if (saved.list()) {
        std::array<double, 2> both{};
        status = torvex::load(saved, both);
        read = {both[0], both[1]};
    } else {
        status = torvex::load(saved, read.units);
    }
    if (status) *this = read;
    return status;
}

}  // namespace torvex
