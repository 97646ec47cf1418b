// The saved state of a node that wraps another one and keeps the value which that gave last.
#pragma once

#include "base/fields.h"
#include "runtime/chain.h"

namespace torvex {

template <class In, class Out>
Json save_wrapped(const Chain<In, Out>& source, const Maybe<Out>& last) {
    Json::Object state{{"source", source->save_state()}};
    if constexpr (is_reading<Out>) save_reading(last, state);
    return state;
}

template <class In, class Out>
Status load_wrapped(const Json& saved, Chain<In, Out>& source, Maybe<Out>& last) {
    if (Status status = expect_state_object(saved); !status) return status;
    if (Status status = source->load_state(saved["source"]); !status) {
        return within_child("source", std::move(status));
    }
    if constexpr (is_reading<Out>) load_reading(saved, last);
    return {};
}

}  // namespace torvex
