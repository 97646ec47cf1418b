// What the builders of strategies of many symbols have in common.
#pragma once

#include "python/src/strategies/builders.h"
#include "python/src/strategies/run.h"
#include "python/src/wallet/account_classes.h"
#include "strategies/universe.h"

namespace torvex::python {

template <class Builder>
Builder rebalance_on(const Builder& self, Arguments& arguments) {
    Builder changed = copy_to_change(self);
    changed.rebalance = rooted(*arguments.take<Shared<AnySignal>>());
    return changed;
}
template <class Builder, auto universe>
Builder restrict_to(const Builder& self, Arguments& arguments) {
    Builder changed = copy_to_change(self);
    changed.universe = universe(arguments.take<std::vector<Symbol>>());
    return changed;
}

// Their methods, after their own.
template <class Builder>
std::vector<Callable> methods_of_many(std::vector<Callable> own) {
    own.insert(own.end(), {method<"all_of", "symbols", restrict_to<Builder, Universe::all_of>>(
                               "Trade exactly these symbols. A bar that lacks one of them ends the run."),
                           method<"any_of", "symbols", restrict_to<Builder, Universe::any_of>>(
                               "Trade only these symbols, on the bars that have them."),
                           run_method<Builder>()});
    return with_resumable_runs<resumable<Builder>>(std::move(own));
}

}  // namespace torvex::python
