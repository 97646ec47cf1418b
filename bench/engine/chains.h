// Runs of whole chains, as the comparisons time them.
#pragma once

#include "ratio.h"
#include "runtime/leaves/identity.h"
#include "runtime/over.h"

namespace torvex::bench {

inline Chain<double, double> price() { return Identity<double>(); }

// Compares a chain over the prices with a loop that writes one output for each price.
template <class Out>
void compare_chain(std::string_view name, double limit, Chain<double, Out> chain,
                   const std::function<void(double*)>& by_hand) {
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

template <class Core>
void compare_core(std::string_view name, double limit, Core core, const std::function<void(double*)>& by_hand) {
    compare_chain(name, limit, over(std::move(core), price()), by_hand);
}

}  // namespace torvex::bench
