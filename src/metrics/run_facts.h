// What metrics read of a run, each worked out when the first of them asks for it.
#pragma once

#include "metrics/growth.h"
#include "metrics/ranked.h"
#include "metrics/returns.h"
#include "metrics/run_slice.h"
#include "metrics/trades.h"

namespace torvex {

// An amount of money. Metrics that give one are larger where an account has grown before.
struct Money {
    MaybeReal amount;
};

class RunFacts {
public:
    // Tells of this run from here on, which is read where it lies. The arrays of earlier runs are used again, so
    // that a thread that judges many runs needs one object and no new memory.
    void turn_to(RunSlice run, const MetricSettings& settings);

    const RunSlice& slice() const { return slice_; }
    const MetricSettings& settings() const { return settings_; }
    std::uint64_t bars() const { return slice_.equity.size(); }
    Growth growth() const { return Growth(slice_.equity, slice_.initial_equity, settings_); }

    const Returns& returns();
    Ranked& ranked_returns();
    const Drawdowns& drawdowns();
    double ulcer_index();
    const Trades& trades();
    std::uint64_t exposed_bars() { return blotter().exposed_bars; }

    MaybeReal cost(auto CostsPaid::*paid) const {
        return slice_.costs ? MaybeReal(*slice_.costs.*paid) : MaybeReal();
    }
    // What all costs together took off the total return.
    MaybeReal cost_drag() const {
        return slice_.costs ? MaybeReal(slice_.costs->total_without - slice_.total_return()) : MaybeReal();
    }

    // An amount, as it is told.
    Money money(MaybeReal amount) const { return {amount ? MaybeReal(slice_.scale * *amount) : amount}; }

    // How long so many bars last, where both are known.
    MaybeReal seconds(auto bars) const {
        if (!bars || !settings_.seconds_per_bar) return {};
        return *settings_.seconds_per_bar * static_cast<double>(*bars);
    }

private:
    template <class T>
    struct Fact {
        T value{};
        std::uint64_t run = 0;  // the number of the run that it tells of
    };
    template <class T>
    T& known(Fact<T>& fact, auto work_out) {
        if (fact.run != run_) work_out(fact.value);
        fact.run = run_;
        return fact.value;
    }
    std::span<const double> bar_returns();
    const Blotter& blotter();

    std::uint64_t run_ = 0;
    RunSlice slice_{};
    MetricSettings settings_;
    Fact<std::vector<double>> bar_returns_;
    Fact<Returns> returns_;
    Fact<Ranked> ranked_;
    Fact<Drawdowns> drawdowns_;
    Fact<double> ulcer_index_;
    Fact<Blotter> blotter_;
    Fact<Trades> trades_;
};

}  // namespace torvex
