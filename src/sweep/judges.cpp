#include "sweep/judges.h"

#include <algorithm>

#include "metrics/run_slice.h"

namespace torvex {
namespace {

// A run, and its twin on an account without costs where that was asked for.
struct Runs {
    RunReport run;
    std::optional<RunReport> free = {};
    std::vector<double> slippage = {};  // what it had taken from the run before each bar, and in the end
};

// Cuts both at the same bars, each time further on.
class Cuts {
public:
    explicit Cuts(const Runs& runs) : runs_(runs), run_(runs.run) {
        if (runs.free) free_.emplace(*runs.free);
    }

    RunSlice cut(std::uint64_t start, std::uint64_t end) {
        RunSlice slice = run_.cut(start, end);
        if (!free_) return slice;
        const double slippage = runs_.slippage[end] - runs_.slippage[start];
        CostsPaid& paid = slice.costs.emplace(CostsPaid{0.0, slippage, free_->cut(start, end).total_return()});
        for (const BarFill& fill : slice.fills) paid.commission += fill.fill.commission;
        return slice;
    }

private:
    const Runs& runs_;
    Slicer run_;
    std::optional<Slicer> free_;
};

std::vector<std::uint64_t> window_lengths(std::uint64_t bars, std::uint64_t length) {
    if (length == 0) return {};
    std::vector<std::uint64_t> lengths(bars / length, length);
    if (bars % length > 0) lengths.push_back(bars % length);
    return lengths;
}

std::vector<Metric> all_metrics() {
    std::vector<Metric> metrics;
    for (std::size_t place = 0; place < kMetrics.size(); ++place) metrics.push_back(Metric(place));
    return metrics;
}

// Of each metric the mean, over all windows that have it.
Metrics mean_of(std::span<const Metrics> windows) {
    Metrics means;
    std::vector<double> values;
    for (std::size_t place = 0; place < kMetrics.size(); ++place) {
        values.clear();
        for (const Metrics& window : windows) {
            if (const MaybeReal value = window[Metric(place)]) values.push_back(*value);
        }
        if (const std::optional<MeanStd> together = mean_std(values)) means[Metric(place)] = together->mean;
    }
    return means;
}

}  // namespace

// --- what is told of a point --------------------------------------------------------------------------------

std::vector<Metric> SweepSettings::columns() const { return named.empty() ? all_metrics() : named; }

std::vector<Metric> SweepSettings::window_columns() const {
    if (!best_by) return columns();
    std::vector<Metric> columns = {best_by->metric};
    std::ranges::remove_copy(named, std::back_inserter(columns), best_by->metric);
    if (best_by->metric.row().is_money && !std::ranges::count(named, kBefore)) columns.push_back(kBefore);
    return columns;
}

bool SweepSettings::asks_for_costs() const {
    return std::ranges::any_of(named, is_cost) || (best_by && is_cost(best_by->metric));
}

std::optional<PooledMetric> Judgement::pooled(Metric metric) const {
    if (documents.size() == 1) {
        const MaybeReal value = documents.front()[metric];
        return value ? std::optional(PooledMetric{{*value, 0.0}, 1, 1}) : std::nullopt;
    }
    std::vector<double> values;
    for (const Metrics& document : documents) {
        if (document[metric]) values.push_back(*document[metric]);
    }
    const std::optional<MeanStd> pooled = mean_std(values);
    return pooled ? std::optional(PooledMetric{*pooled, values.size(), documents.size()}) : std::nullopt;
}

std::optional<std::uint64_t> Judgement::ruin_bar() const {
    for (const Metrics& document : documents) {
        const MaybeReal bar = document["run.ruin_bar"];
        if (bar) return static_cast<std::uint64_t>(*bar);
    }
    return std::nullopt;
}

// --- Judges -------------------------------------------------------------------------------------------------

Judges::Judges(const Trials& trials, const SweepSettings& settings)
    : trials_(trials),
      window_(settings.window),
      by_window_(window_ > 0 && !trials.is_panel),
      kept_(settings.window_columns()),
      read_(trials.is_panel ? all_metrics() : settings.columns()) {
    read_.push_back("run.ruin_bar");
    if (settings.best_by) {
        read_.push_back(settings.best_by->metric);
        if (settings.best_by->metric.row().is_money) read_.push_back(kBefore);
        if (needed_losses(settings.best_by->metric)) read_.push_back("returns.total");
    }
    if (settings.asks_for_costs()) free_.emplace(trials).account.costs = {};
}

// A thread keeps its arrays from one run to the next.
Metrics Judges::judged(RunSlice run) const {
    static thread_local RunFacts facts;
    facts.turn_to(std::move(run), trials_.metrics);
    Metrics metrics;
    for (const Metric metric : read_) metrics[metric] = metric.row().value(facts);
    return metrics;
}

std::vector<Scores::Voice> Judges::voices() const {
    std::vector<Scores::Voice> members, windows;
    for (const PanelMember& member : trials_.members) {
        const std::uint64_t bars = member.market.bars().size();
        members.push_back({bars, window_lengths(bars, window_)});
    }
    if (!by_window_) return members;
    for (const std::uint64_t bars : members[0].parts) windows.push_back({bars, {}});
    return windows;
}

Judgement Judges::room() const {
    Judgement judgement{std::vector<Metrics>(trials_.members.size())};
    if (window_ > 0) judgement.windows.resize(trials_.members.size());
    return judgement;
}

std::size_t Judges::bytes_a_point() const {
    std::size_t values = 0;
    for (const PanelMember& member : trials_.members) {
        values += kMetrics.size();
        values += kept_.size() * window_lengths(member.market.bars().size(), window_).size();
    }
    return sizeof(Judgement) + values * sizeof(MaybeReal);
}

Status Judges::judge(const Trials::Pair& pair, Judgement& judgement, const std::atomic<bool>& stop) const {
    std::vector<double> slippage;
    Result<RunReport> report = trials_.run(pair, stop, free_ ? &slippage : nullptr);
    if (!report) return std::unexpected(std::move(report.error()));
    Runs runs{.run = std::move(*report), .slippage = std::move(slippage)};
    if (free_) {
        Result<RunReport> free = free_->run(pair, stop);
        if (!free) return std::unexpected(std::move(free.error()));
        runs.free = std::move(*free);
    }
    Metrics& document = judgement.documents[pair.member];
    const std::uint64_t bars = runs.run.equity_curve.size();
    if (!by_window_) document = judged(Cuts(runs).cut(0, bars));
    if (window_ == 0) return {};

    std::vector<Metrics> windows;
    Cuts cuts(runs);
    std::uint64_t start = 0;
    for (const std::uint64_t length : window_lengths(bars, window_)) {
        windows.push_back(judged(cuts.cut(start, start + length)));
        start += length;
    }
    for (const Metrics& window : windows) {
        for (const Metric metric : kept_) judgement.windows[pair.member].push_back(window[metric]);
    }
    if (!by_window_) return {};
    document = mean_of(windows);
    if (runs.run.ruin_bar) document["run.ruin_bar"] = static_cast<double>(*runs.run.ruin_bar);
    return {};
}

}  // namespace torvex
