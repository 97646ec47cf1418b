// Whether a changed copy of a strategy was thrown away. `strategy.position_sizing(…)` without `strategy = ` changes nothing,
// and a run goes without it.
#pragma once

#include <exception>
#include <memory>

#include "python/src/toolkit/errors.h"

namespace torvex::python {

class Fate {
public:
    // That of a changed copy. Whoever changes one further has not thrown it away.
    Fate of_copy() const {
        if (!state_) state_ = std::make_shared<State>();
        state_->is_used = true;
        Fate copy;
        copy.state_ = std::make_shared<State>();
        copy.state_->origin = state_;
        return copy;
    }

    // Before a strategy is built.
    void use() const {
        if (!state_) return;
        state_->is_used = true;
        if (!state_->has_lost_copy) return;
        warn(
            "a changed copy of this strategy was thrown away, and it is as it was before: no method changes a strategy, "
            "each gives a copy, as in `strategy = strategy.position_sizing(…)`");
    }

private:
    struct State {
        std::weak_ptr<State> origin{};
        bool is_used = false, has_lost_copy = false;

        // A method that fails gives no copy.
        ~State() {
            const auto changed = origin.lock();
            if (changed && !is_used && std::uncaught_exceptions() == 0) changed->has_lost_copy = true;
        }
    };
    mutable std::shared_ptr<State> state_{};  // none before the first copy
};

// For the methods of strategies, which change it and give it.
template <class Builder>
Builder copy_to_change(const Builder& builder) {
    Builder copy = builder;
    copy.fate = builder.fate.of_copy();
    return copy;
}

}  // namespace torvex::python
