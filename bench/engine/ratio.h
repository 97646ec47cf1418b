// Speed as a ratio: the same work done by the engine and by its peer, a plain loop written by hand, in turns in
// one process. Absolute times differ between machines; ratios hold.
//
//     const Comparisons averages = [] {
//         compare("sma", 2.0, kBars, [&] { run(chain); }, [&] { loop_by_hand(); });
//     };
#pragma once

#include <cstddef>
#include <functional>
#include <string_view>
#include <thread>
#include <vector>

namespace torvex::bench {

// Prints how many times as long `ours` takes as `peer`, and whether that stays within the limit. `count` is the
// number of items that one call works through.
void compare(std::string_view name, double limit, std::size_t count, const std::function<void()>& ours,
             const std::function<void()>& peer);

// The same by the clock on the wall, for work that is spread over several cores.
void compare_by_clock(std::string_view name, double limit, std::size_t count, const std::function<void()>& ours,
                      const std::function<void()>& peer);

// The limit for what all cores do, against one. Many a core is one half of another.
inline const double kOnAllCores = 2.0 / std::thread::hardware_concurrency();

// A group of comparisons that registers itself and runs with all others.
struct Comparisons {
    Comparisons(std::function<void()> run);
};

inline constexpr std::size_t kBars = 1'000'000;

// A random walk of prices, the same in every run.
const std::vector<double>& prices();

// Keeps the compiler from dropping work whose result nobody reads.
template <class T>
void keep(const T& value) {
    asm volatile("" : : "r,m"(&value) : "memory");
}

}  // namespace torvex::bench
