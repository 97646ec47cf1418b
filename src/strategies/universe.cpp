#include "strategies/universe.h"

#include <algorithm>

#include "base/text.h"

namespace torvex {

bool Universe::admits(const Symbol& symbol) const {
    return !listed_ || std::ranges::find(*listed_, symbol) != listed_->end();
}

std::span<const Symbol> Universe::required() const {
    return is_strict_ ? std::span<const Symbol>(*listed_) : std::span<const Symbol>();
}

void Universe::check(const Snapshot& bar, std::string_view strategy) const {
    const auto is_there = [&](const Symbol& symbol) { return bar.find({symbol, {}}) != nullptr; };
    if (std::ranges::all_of(required(), is_there)) return;
    throw Stopped(fill(
        "{}: the installed strict universe requires every listed symbol to be present in every snapshot, but at "
        "least one is missing this bar. Either fix the data feed or install a lax universe (`any_of` / "
        "`Floating`) if silent skipping is what you want.",
        strategy));
}

}  // namespace torvex
