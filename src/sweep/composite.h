// What a member of a panel earned out of sample: the stretches of its runs, one behind the other, as one account.
#pragma once

#include "metrics/metrics.h"

namespace torvex {

// Some bars of a run, which is gone.
struct Stretch {
    // Trades of positions that were open before the stretch count as opened on its first bar.
    explicit Stretch(const RunSlice& slice);

    std::vector<double> equity;
    double initial_equity;
    std::vector<BarFill> fills;  // and trades, by the bars of the stretch
    Blotter blotter;
};

// Each stretch is scaled to begin with what the ones before it have left, and its trades with it.
class Composite {
public:
    explicit Composite(double cash) : cash_(cash) {}

    void append(Stretch stretch);

    std::span<const double> equity() const { return equity_; }
    const std::vector<BarFill>& fills() const { return fills_; }
    double cash() const { return cash_; }

    // Its trades are those of the stretches: where one ends, nothing is bought or sold.
    Metrics metrics(const MetricSettings& settings) const;

private:
    double cash_;
    std::vector<double> equity_;
    std::vector<BarFill> fills_;
    Blotter blotter_;
};

}  // namespace torvex
