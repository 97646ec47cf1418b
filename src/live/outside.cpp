#include "live/outside.h"

#include <random>
#include <thread>

#include "http/transfers.h"

namespace torvex {

Outside Outside::real(Question is_interrupted) {
    using namespace std::chrono;
    const http::Client client({.connecting = seconds(5), .silence = seconds(10)});
    return {
        .send =
            [client](http::Request request, const Question& is_given_up) {
                return http::Transfers(client, is_given_up).get(std::move(request));
            },
        .wait =
            [](milliseconds pause, const Question& is_given_up) {
                constexpr milliseconds between_looks(100);
                for (; pause.count() > 0 && !is_given_up(); pause -= between_looks)
                    std::this_thread::sleep_for(std::min(pause, between_looks));
            },
        .now = [] { return floor<milliseconds>(system_clock::now().time_since_epoch()).count(); },
        .random =
            [] {
                std::random_device source;
                return std::uint64_t{source()} << 32 | source();
            },
        .is_interrupted = std::move(is_interrupted),
    };
}

}  // namespace torvex
