#include "evaluation/newest_bar.h"

#include "base/text.h"
#include "live/checks.h"
#include "strategies/rule_facts.h"

namespace torvex {
namespace {

constexpr std::int64_t kMinute = 60'000, kDay = 24 * 60 * kMinute;
constexpr std::int64_t kLongestBar = 40 * kDay;

// "3 days", of some milliseconds.
std::string written(std::int64_t length) {
    constexpr std::pair<std::int64_t, const char*> units[] = {
        {kDay, "days"}, {60 * kMinute, "hours"}, {kMinute, "minutes"}};
    for (const auto& [unit, name] : units) {
        if (length >= 2 * unit) return fill("{} {}", length / unit, name);
    }
    return "a minute";
}

}  // namespace

Status refuse_old_bars() {
    return refuse(
        "a real account can only trade the newest bar: on older ones it would follow every old signal at today's "
        "prices. Let the strategy take in earlier bars by `warm_up`, and run it over the last bar with `run_resumable`");
}

Status NewestBar::check() const {
    // Local times may be told for those of UTC.
    if (opened > now + kDay) {
        return refuse(fill("the bar begins in {}: times are milliseconds since 1970", written(opened - now)));
    }
    return now - opened > kLongestBar ? refuse_old_bars() : Status();
}

Doubts NewestBar::doubts() const {
    const std::int64_t age = now - opened, step = last_bar ? opened - *last_bar : 0;
    if (step <= 0 || age < 0) return {};
    if (age > 3 * step + 10 * kMinute) {
        return {fill(
            "the bar began {} ago, and {} after the one before it: newer ones are missing, and a real account trades "
            "at the prices of now",
            written(age), written(step))};
    }
    // Months differ by a tenth.
    if (10 * age >= 9 * step || step - age <= kMinute) return {};
    return {fill(
        "the bar began {} ago, and {} after the one before it: it isn't over yet, or some in between are missing",
        written(age), written(step))};
}

Status check_sizes(const BegunRun& run) {
    std::optional<std::string> fault;
    if (run.wallet || run.account.can_short()) return {};
    each_rule(run.strategy, [&](const RuleFacts& rule) {
        if (rule.use == RuleFacts::Use::size && rule.constant && !fault) fault = fault_of_share(*rule.constant);
    });
    return fault ? refuse(*fault) : Status();
}

}  // namespace torvex
