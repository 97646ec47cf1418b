// Runs of whole chains, as the comparisons time them.
#pragma once

#include "ratio.h"
#include "runtime/leaves/identity.h"
#include "runtime/over.h"

namespace torvex::bench {

// Compares a core over the prices with a loop that writes one output for each price.
template <class Core>
void compare_core(std::string_view name, double limit, Core core, const std::function<void(double*)>& by_hand) {
    auto chain = over(std::move(core), Chain<double, double>(Identity<double>()));
    std::vector<double> outputs(kBars);
    compare(
        name, limit, kBars,
        [&] {
            chain->reset();
            update_slice_flat(*chain, std::span<const double>(prices()), outputs.data());
            keep(outputs);
        },
        [&] {
            by_hand(outputs.data());
            keep(outputs);
        });
}

}  // namespace torvex::bench
