// For code that breaks a promise of the engine.
#pragma once

#include <string>

#include "base/error.h"

namespace torvex {

// The text of the failure that an action ends with.
std::string failure_of(auto action) {
    try {
        action();
    } catch (const InvariantFailure& failure) {
        return failure.what();
    }
    return "nothing failed";
}

}  // namespace torvex
