// Ten bars to check indicators of whole bars against values that were computed elsewhere.
#pragma once

#include "every_indicator.h"
#include "runtime/component.h"

namespace torvex {

// With gaps between a close and the next open, turns in both directions, and one bar without a range.
inline const std::vector<Candle> sample_bars{
    {100.0, 102.0, 99.0, 101.0, 10.0},  {101.0, 103.5, 100.5, 103.0, 20.0}, {103.5, 104.0, 101.0, 101.5, 15.0},
    {101.0, 101.5, 98.0, 98.5, 30.0},   {98.0, 99.5, 96.5, 99.0, 25.0},     {99.0, 99.0, 99.0, 99.0, 0.0},
    {100.5, 103.0, 100.0, 102.5, 40.0}, {102.5, 105.0, 102.0, 104.0, 35.0}, {104.0, 104.5, 101.0, 101.5, 5.0},
    {101.5, 102.0, 100.0, 100.5, 12.0},
};

inline Chain<Candle, Candle> each_bar() { return Identity<Candle>(); }
inline Chain<Candle, double> each(BarField field) { return CandleField(field); }
inline Chain<Candle, double> line(std::size_t line, Chain<Candle, Lines> multi) {
    return over(Component{line}, std::move(multi));
}

// Compares what the chain gives for the sample bars, to nine digits; `none` is for nothing.
inline void expect_values(Chain<Candle, double> chain, const std::vector<double>& expected) {
    for (std::size_t bar = 0; bar < sample_bars.size(); ++bar) {
        const MaybeReal output = chain->update(sample_bars[bar]);
        ASSERT_EQ(output.has_value(), !std::isnan(expected.at(bar))) << "on bar " << bar;
        ASSERT_NEAR(output.value_or(0.0), output ? expected[bar] : 0.0, 1e-9 * std::fabs(output.value_or(0.0)))
            << "on bar " << bar;
    }
}

// The state of a chain after the first sample bars.
template <class Out>
std::string state_after(std::size_t bars, Chain<Candle, Out> chain) {
    for (const Candle& bar : std::span(sample_bars).first(bars)) chain->update(bar);
    return chain->save_state().write();
}

// Why a chain refuses a state.
template <class Out>
std::string refusal_of(Chain<Candle, Out> chain, std::string_view state) {
    const Status status = chain->load_state(*parse_json(state));
    return status ? "loaded" : status.error().text();
}

}  // namespace torvex
