#include "ratio.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <ctime>
#include <limits>
#include <random>
#include <string>
#include <sys/wait.h>
#include <unistd.h>

namespace torvex::bench {
namespace {

std::vector<std::function<void()>>& groups() {
    static std::vector<std::function<void()>> groups;
    return groups;
}

// The time on processors, of all threads together: other processes may use the machine meanwhile.
double on_processors() { return static_cast<double>(std::clock()) / CLOCKS_PER_SEC; }

double on_the_wall() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

std::string_view wanted;  // a part of the names to compare
std::vector<std::string> too_slow;

void compare_in(double (*now)(), std::string_view name, double limit, std::size_t count,
                const std::function<void()>& ours, const std::function<void()>& peer) {
    if (!name.contains(wanted)) return;
    const auto seconds = [now](const std::function<void()>& work) {
        const double start = now();
        work();
        return now() - start;
    };
    // The fastest of several turns is the one that other processes disturbed least. Some disturb for seconds, and ours more
    // than its peer: so what seems too slow is given more time.
    double our_time = std::numeric_limits<double>::infinity(), peer_time = our_time, ratio = our_time;
    const double start = on_the_wall();
    for (int turn = 0; turn < 25 || on_the_wall() < start + (ratio > limit ? 20 : 0.2); ++turn) {
        our_time = std::min(our_time, seconds(ours));
        peer_time = std::min(peer_time, seconds(peer));
        ratio = our_time / peer_time;
    }
    if (ratio > limit) too_slow.emplace_back(name);
    std::printf("%-44.*s %7.2f  (at most %5.2f)%s  %8.2f ns against %8.2f\n", static_cast<int>(name.size()),
                name.data(), ratio, limit, ratio > limit ? " OVER" : "     ", our_time / count * 1e9,
                peer_time / count * 1e9);
}

}  // namespace

Comparisons::Comparisons(std::function<void()> run) { groups().push_back(std::move(run)); }

void compare(std::string_view name, double limit, std::size_t count, const std::function<void()>& ours,
             const std::function<void()>& peer) {
    compare_in(on_processors, name, limit, count, ours, peer);
}

void compare_by_clock(std::string_view name, double limit, std::size_t count, const std::function<void()>& ours,
                      const std::function<void()>& peer) {
    compare_in(on_the_wall, name, limit, count, ours, peer);
}

const std::vector<double>& prices() {
    static const std::vector<double> prices = [] {
        std::mt19937 random(1);
        std::normal_distribution<double> step(0.0, 0.1);
        std::vector<double> walk(kBars);
        double price = 1000.0;
        for (double& value : walk) value = price += step(random);
        return walk;
    }();
    return prices;
}

}  // namespace torvex::bench

int main(int count, char** arguments) {
    using namespace torvex::bench;
    if (count > 1) wanted = arguments[1];
    std::puts("how many times as long as a plain loop");
    for (const auto& run : groups()) run();
    if (count > 1) return !too_slow.empty();
    // Where a process keeps its memory can double the time of a loop, so what is too slow in one is timed anew in another.
    const auto is_slow_again = [&](const std::string& name) {
        std::fflush(stdout);
        const pid_t child = fork();
        if (child == 0) {
            execl("/proc/self/exe", arguments[0], name.c_str(), nullptr);
            _exit(1);
        }
        int status = 1;
        return waitpid(child, &status, 0) != child || status != 0;
    };
    return std::ranges::count_if(too_slow, is_slow_again) > 0;
}
