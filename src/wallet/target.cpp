#include "wallet/target.h"

namespace torvex {

double target_of(Side side, const Size& size, double price, const Means& means) {
    const double units = toward(side, units_of(size, price, means));
    const bool adds = size.kind == Size::Kind::funds_fraction && toward(side, means.position) > 0.0;
    return adds ? means.position + units : units;
}

}  // namespace torvex
