// What every indicator promises, whatever it computes. A family of indicators adds itself with a table:
//
//     const IndicatorRow averages[] = {{"sma", [] { return over(Sma(5), close()); }}, ...};
//     INSTANTIATE_TEST_SUITE_P(Averages, EveryIndicator, testing::ValuesIn(averages), row_name);
//
// The chains read atoms. Some of the bars that they are fed have no candle, and some prices repeat.
#pragma once

#include <functional>
#include <gtest/gtest.h>
#include <variant>

#include "reals.h"
#include "runtime/leaves/bar_field.h"
#include "runtime/leaves/identity.h"
#include "runtime/over.h"

namespace torvex {

using TestedChain =
    std::variant<Chain<Atom, double>, Chain<Atom, bool>, Chain<Atom, Lines>, Chain<Atom, Candle>>;

struct IndicatorRow {
    const char* name;
    std::function<TestedChain()> build;
    bool waits = false;
};
inline constexpr bool waits_for_data = true;  // the first value may come later than the readiness says
inline void PrintTo(const IndicatorRow& row, std::ostream* out) { *out << row.name; }

class EveryIndicator : public testing::TestWithParam<IndicatorRow> {};

inline std::string row_name(const testing::TestParamInfo<IndicatorRow>& info) { return info.param.name; }

inline Chain<Atom, double> field(BarField field) {
    return over(Field{field}, Chain<Atom, Atom>(Identity<Atom>()));
}
inline Chain<Atom, double> close() { return field(BarField::close); }
inline Chain<Atom, Candle> bars() { return over(CurrentBar{}, Chain<Atom, Atom>(Identity<Atom>())); }

inline constexpr double none = nan;  // in lists of reals: no value

// What a core gives bar by bar, "-" for nothing. Each of its sources is a series with gaps:
//     EXPECT_EQ(outputs_of(Lag(1))({1, 2, std::nullopt}), "- 1 -");
template <class Core, class Out, class... Ins>
auto outputs_of(const Core& core, Out (*)(Ins...)) {
    return [op = make_operator(core)](const std::vector<Maybe<Ins>>&... series) {
        std::vector<std::string> outputs(std::min({series.size()...}));
        for (std::size_t bar = 0; bar < outputs.size(); ++bar) {
            const Maybe<Out> output = op->push(series[bar]...);
            outputs[bar] = output ? plain(*output) : "-";
        }
        return joined(outputs, " ");
    };
}
template <class Core>
auto outputs_of(const Core& core) {
    return outputs_of(core, static_cast<typename Core::Step*>(nullptr));
}

// The values of a chain of reals over a series of plain numbers; NaN where it has none.
template <class Core>
std::vector<double> values_over(Core core, const std::vector<double>& series) {
    auto chain = over(std::move(core), Chain<double, double>(Identity<double>()));
    std::vector<double> values(series.size());
    update_slice_flat(*chain, std::span<const double>(series), values.data());
    return values;
}

}  // namespace torvex
