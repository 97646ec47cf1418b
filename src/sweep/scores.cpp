#include "sweep/scores.h"

#include <algorithm>

#include "metrics/metrics.h"

namespace torvex {
namespace {

// Half of the median, over all that have any bars.
std::uint64_t fewest_with_a_say(std::vector<std::uint64_t> bars) {
    std::erase(bars, 0);
    if (bars.empty()) return 1;
    std::ranges::sort(bars);
    const std::uint64_t median_twice = bars[(bars.size() - 1) / 2] + bars[bars.size() / 2];
    return (median_twice + 3) / 4;
}

// The values of those that are asked, unless most of them have none.
class Poll {
public:
    void ask(const MaybeReal& value) {
        ++asked_;
        if (value) values_.push_back(*value);
    }
    std::vector<double> values() && {
        if (2 * values_.size() < asked_) return {};
        return std::move(values_);
    }

private:
    std::size_t asked_ = 0;
    std::vector<double> values_;
};

}  // namespace

Scores::Scores(std::size_t points, std::vector<Voice> voices)
    : voices_(std::move(voices)), is_ruined_(points * voices_.size()) {
    std::vector<std::uint64_t> bars;
    for (const Voice& voice : voices_) {
        starts_.push_back(width_);
        width_ += 1 + voice.parts.size();
        bars.push_back(voice.bars);
    }
    fewest_bars_ = fewest_with_a_say(std::move(bars));
    values_.resize(points * width_);
}

bool Scores::has_say(std::size_t voice) const { return voices_[voice].bars >= fewest_bars_; }

bool Scores::is_ruined(std::size_t point) const {
    const auto first = is_ruined_.begin() + point * voices_.size();
    return std::find(first, first + voices_.size(), 1) != first + voices_.size();
}

std::vector<double> Scores::values_of(std::size_t point) const {
    Poll poll;
    for (std::size_t voice = 0; voice < voices_.size(); ++voice) {
        if (has_say(voice)) poll.ask(of(point, voice).front());
    }
    return std::move(poll).values();
}

bool Scores::any() const {
    for (std::size_t point = 0; point < points(); ++point) {
        if (!values_of(point).empty()) return true;
    }
    return false;
}

MaybeReal Scores::key(std::size_t point, Better better, double risk_aversion) const {
    if (is_ruined(point)) return {};
    const std::optional<MeanStd> pooled = mean_std(values_of(point));
    if (!pooled) return {};
    const double charge = pooled->std > 0.0 ? risk_aversion * pooled->std : 0.0;
    return if_finite(better == Better::lower ? pooled->mean + charge : pooled->mean - charge);
}

ScoreTable Scores::table() const {
    ScoreTable table(points(), voices_.size());
    std::vector<std::uint64_t> fewest;  // of each voice's parts
    for (const Voice& voice : voices_) fewest.push_back(fewest_with_a_say(voice.parts));
    for (std::size_t point = 0; point < points(); ++point) {
        if (values_of(point).empty()) continue;
        for (std::size_t voice = 0; voice < voices_.size(); ++voice) {
            if (!has_say(voice)) continue;
            const std::span<const MaybeReal> values = of(point, voice);
            const std::vector<std::uint64_t>& parts = voices_[voice].parts;
            Poll poll;
            for (std::size_t part = 0; part < parts.size(); ++part) {
                if (parts[part] >= fewest[voice]) poll.ask(values[1 + part]);
            }
            for (const double value : std::move(poll).values()) table.push(point, voice, value);
            if (table.cell(point, voice).empty() && values.front()) table.push(point, voice, *values.front());
        }
    }
    return table;
}

std::vector<std::optional<DemeanedScore>> demeaned_scores(const Decomposition& fit) {
    std::vector<std::optional<DemeanedScore>> scores(fit.demeaned.rows());
    for (std::size_t row = 0; row < scores.size(); ++row) {
        std::vector<double> values;
        for (std::size_t member = 0; member < fit.demeaned.members(); ++member) {
            if (const MaybeReal value = fit.demeaned.at(row, member)) values.push_back(*value);
        }
        if (const std::optional<MeanStd> pooled = mean_std(values)) {
            scores[row] = DemeanedScore{pooled->mean, pooled->std, values.size(), fit.demeaned.members()};
        }
    }
    return scores;
}

std::optional<PanelBreadth> selection_breadth(const Decomposition& fit) {
    const std::optional<Surface> shrunk = fit.shrunk();
    if (!shrunk) return std::nullopt;
    std::vector<KeyedSeries> surfaces(shrunk->members());
    for (std::size_t member = 0; member < surfaces.size(); ++member) {
        for (std::size_t row = 0; row < shrunk->rows(); ++row) {
            const MaybeReal value = shrunk->at(row, member);
            if (!value) continue;
            surfaces[member].keys.push_back(static_cast<std::int64_t>(row));
            surfaces[member].values.push_back(*value);
        }
    }
    return breadth_of(surfaces, 2);
}

}  // namespace torvex
