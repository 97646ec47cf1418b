// What an account pays for each fill, in its quote currency: never negative, and always a number.
//
// The tag and the fields of a cost model are its form in a cost document.
#pragma once

#include <algorithm>
#include <cmath>
#include <memory>
#include <variant>
#include <vector>

#include "base/records.h"

namespace torvex {

struct CommissionModel;

struct NoCommission {
    static constexpr const char* tag = "none";
    double commission(double, double) const { return 0.0; }
};

struct FixedCommission {
    double amount;

    static constexpr const char* tag = "fixed";
    static constexpr auto fields() { return std::tuple{state("amount", &FixedCommission::amount)}; }
    double commission(double, double) const { return std::max(0.0, amount); }
};

// A share of the value traded.
struct PercentageCommission {
    double rate;

    static constexpr const char* tag = "percentage";
    static constexpr auto fields() { return std::tuple{state("rate", &PercentageCommission::rate)}; }
    double commission(double notional, double) const { return std::max(0.0, std::fabs(notional) * rate); }
};

struct PerUnitCommission {
    double rate;

    static constexpr const char* tag = "per_unit";
    static constexpr auto fields() { return std::tuple{state("rate", &PerUnitCommission::rate)}; }
    double commission(double, double units) const { return std::max(0.0, std::fabs(units) * rate); }
};

// The sum of its parts.
struct CompositeCommission {
    std::vector<CommissionModel> parts;

    static constexpr const char* tag = "composite";
    static constexpr auto fields() { return std::tuple{state("parts", &CompositeCommission::parts)}; }
    double commission(double notional, double units) const;
};

// The larger of the two.
struct MaxCommission {
    std::shared_ptr<const CommissionModel> lhs, rhs;

    static constexpr const char* tag = "max";
    static constexpr auto fields() {
        return std::tuple{state("lhs", &MaxCommission::lhs), state("rhs", &MaxCommission::rhs)};
    }
    double commission(double notional, double units) const;
};

struct CommissionModel : std::variant<NoCommission, FixedCommission, PercentageCommission, PerUnitCommission,
                                      CompositeCommission, MaxCommission> {
    using variant::variant;

    double commission(double notional, double units) const;

    // Models within models are refused beyond a fixed depth, which every walk over them can bear.
    Status load(const Json& written);
};

}  // namespace torvex
