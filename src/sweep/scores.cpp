#include "sweep/scores.h"

#include <algorithm>

#include "metrics/metrics.h"

namespace torvex {
namespace {

bool is_long_enough(std::uint64_t bars, std::uint64_t longest) {
    return bars > 0 && bars >= longest - longest / 2;
}

}  // namespace

Scores::Scores(std::size_t points, std::vector<Voice> voices)
    : voices_(std::move(voices)), is_ruined_(points * voices_.size()) {
    for (const Voice& voice : voices_) {
        starts_.push_back(width_);
        width_ += 1 + voice.parts.size();
        longest_ = std::max(longest_, voice.bars);
    }
    values_.resize(points * width_);
}

bool Scores::has_say(std::size_t voice) const { return is_long_enough(voices_[voice].bars, longest_); }

bool Scores::is_ruined(std::size_t point) const {
    const auto first = is_ruined_.begin() + point * voices_.size();
    return std::find(first, first + voices_.size(), 1) != first + voices_.size();
}

bool Scores::any() const { return std::ranges::any_of(values_, &MaybeReal::has_value); }

MaybeReal Scores::key(std::size_t point, Better better, double risk_aversion) const {
    if (is_ruined(point)) return {};
    std::vector<double> values;
    for (std::size_t voice = 0; voice < voices_.size(); ++voice) {
        const MaybeReal value = of(point, voice).front();
        if (value && has_say(voice)) values.push_back(*value);
    }
    const std::optional<MeanStd> pooled = mean_std(values);
    if (!pooled) return {};
    const double charge = pooled->std > 0.0 ? risk_aversion * pooled->std : 0.0;
    return if_finite(better == Better::lower ? pooled->mean + charge : pooled->mean - charge);
}

ScoreTable Scores::table() const {
    ScoreTable table(points(), voices_.size());
    for (std::size_t voice = 0; voice < voices_.size(); ++voice) {
        if (!has_say(voice)) continue;
        const std::vector<std::uint64_t>& parts = voices_[voice].parts;
        const std::uint64_t longest = parts.empty() ? 0 : std::ranges::max(parts);
        for (std::size_t point = 0; point < points(); ++point) {
            const std::span<const MaybeReal> values = of(point, voice);
            for (std::size_t part = 0; part < parts.size(); ++part) {
                const MaybeReal value = values[1 + part];
                if (value && is_long_enough(parts[part], longest)) table.push(point, voice, *value);
            }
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
