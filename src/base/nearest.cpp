#include "base/nearest.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "base/text.h"

namespace torvex {
namespace {

// How many letters have to be put in, left out or changed, or swapped with the next.
std::size_t distance(std::string_view left, std::string_view right) {
    std::vector<std::size_t> before, above, row(right.size() + 1);
    std::ranges::generate(row, [next = std::size_t{0}]() mutable { return next++; });
    for (std::size_t i = 0; i < left.size(); ++i) {
        before = std::exchange(above, std::exchange(row, std::vector(row.size(), i + 1)));
        for (std::size_t j = 0; j < right.size(); ++j) {
            const std::size_t changed = above[j] + (left[i] != right[j]);
            row[j + 1] = std::min({changed, row[j] + 1, above[j + 1] + 1});
            const bool is_swapped = i > 0 && j > 0 && left[i] == right[j - 1] && left[i - 1] == right[j];
            if (is_swapped) row[j + 1] = std::min(row[j + 1], before[j - 1] + 1);
        }
    }
    return row.back();
}

}  // namespace

std::string nearest_names(std::string_view unknown, std::span<const std::string_view> known,
                          std::span<const std::string_view> written) {
    constexpr std::size_t longest = 40, most = 3;
    if (unknown.size() > longest) return "";
    const std::string wanted = lower_case(unknown);
    std::vector<std::pair<std::size_t, std::string_view>> near;
    for (std::size_t i = 0; i < known.size(); ++i) {
        const std::string name = lower_case(known[i]);
        const bool is_long = std::min(wanted.size(), name.size()) > 2;  // `or` is a part of many words
        const bool is_part = is_long && (name.contains(wanted) || wanted.contains(name));
        const std::size_t steps = distance(wanted, name);
        if (is_part || steps <= std::max(wanted.size(), name.size()) / 3) near.emplace_back(steps, written[i]);
    }
    if (near.empty()) return "";
    std::ranges::stable_sort(near, {}, [](const auto& entry) { return entry.first; });
    std::vector<std::string_view> names;
    for (const auto& [steps, name] : near) {
        if (names.size() < most) names.push_back(name);
    }
    return fill("the nearest names: `{}`", joined(names, "`, `"));
}

}  // namespace torvex
