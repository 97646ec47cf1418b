#include "sweep/folds.h"

#include "base/text.h"

namespace torvex {

Result<std::vector<Fold>> lay_out_folds(std::uint64_t bars, std::uint64_t skipped, const FoldSizes& sizes) {
    const auto [chosen_on, judged_on, embargo] = sizes;
    if (skipped >= bars) {
        return refuse(
            fill("walkforward: prefix skip ({} bars) is >= total bars ({}); the strategy grid's readiness "
                 "period doesn't fit in the input",
                 skipped, bars));
    }
    const std::uint64_t usable = bars - skipped;
    if (chosen_on > usable || judged_on > usable - chosen_on) {
        const auto both = static_cast<unsigned __int128>(chosen_on) + judged_on;
        return refuse(
            fill("walkforward: one IS+OOS fold ({}+{} = {} bars) doesn't fit into the usable range ({} "
                 "bars, after skipping {} for readiness) — shrink the windows or extend the input",
                 chosen_on, judged_on, static_cast<double>(both), usable, skipped));
    }
    if (embargo >= judged_on) {
        return refuse(
            fill("walkforward: embargo ({} bars) >= OS ({} bars) — the entire out-of-sample window would be "
                 "embargoed",
                 embargo, judged_on));
    }
    std::vector<Fold> folds((usable - chosen_on) / judged_on);
    std::uint64_t start = skipped;
    for (Fold& fold : folds) {
        const std::uint64_t end = start + chosen_on;
        fold = {{start, end}, {end + embargo, end + judged_on}};
        start += judged_on;
    }
    folds.back().out_of_sample.end = bars;
    return folds;
}

}  // namespace torvex
