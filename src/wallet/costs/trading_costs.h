// What trading one symbol costs. The default is free of all costs.
#pragma once

#include "wallet/costs/carry.h"
#include "wallet/costs/commission.h"
#include "wallet/costs/slippage.h"
#include "wallet/costs/spread.h"

namespace torvex {

struct TradingCosts {
    CommissionModel commission{};
    SpreadModel spread{};
    SlippageModel slippage{};
    CarryModel carry{};
};

}  // namespace torvex
