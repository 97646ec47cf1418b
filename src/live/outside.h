// All that a live account needs of the world around it. Tests hand in a world of their own.
#pragma once

#include <chrono>
#include <functional>

#include "http/message.h"

namespace torvex {

struct Outside {
    using Question = std::function<bool()>;

    // These two end early where they are to be given up.
    std::function<Result<http::Response>(http::Request, const Question& is_given_up)> send;
    std::function<void(std::chrono::milliseconds, const Question& is_given_up)> wait;
    std::function<std::int64_t()> now;  // in milliseconds since 1970
    std::function<std::uint64_t()> random;
    Question is_interrupted = [] { return false; };  // whether the program is to end

    // The network and the clock of this machine. No request is waited for without end.
    static Outside real(Question is_interrupted = [] { return false; });
};

}  // namespace torvex
