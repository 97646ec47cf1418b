// All that a live account needs of the world around it. Tests hand in a world of their own.
#pragma once

#include <chrono>
#include <functional>

#include "http/message.h"

namespace torvex {

struct Outside {
    std::function<Result<http::Response>(http::Request)> send;
    std::function<std::int64_t()> now;  // in milliseconds since 1970
    std::function<void(std::chrono::milliseconds)> wait;
    std::function<std::uint64_t()> random;

    // The network and the clock of this machine. A request is neither given up on Ctrl-C nor waited for without
    // end.
    static Outside real();
};

}  // namespace torvex
