#include "live/outside.h"

#include <random>
#include <thread>

#include "http/transfers.h"

namespace torvex {

Outside Outside::real() {
    using namespace std::chrono;
    const http::Client client({.connecting = seconds(5), .silence = seconds(10)});
    return {
        .send = [client](http::Request request) { return http::Transfers(client).get(std::move(request)); },
        .now = [] { return floor<milliseconds>(system_clock::now().time_since_epoch()).count(); },
        .wait = [](milliseconds pause) { std::this_thread::sleep_for(pause); },
        .random =
            [] {
                std::random_device source;
                return std::uint64_t{source()} << 32 | source();
            },
    };
}

}  // namespace torvex
