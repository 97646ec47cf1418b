#include "snapshot/cadences.h"

#include <algorithm>
#include <limits>
#include <set>

#include "base/fields.h"
#include "snapshot/series.h"
#include "snapshot/symbol_index.h"

namespace torvex {
namespace {

// Of a symbol's prices in a row. None where one of them fits every cadence.
std::set<Frequency> cadences_of(const Snapshot& bar, const Symbol& symbol) {
    std::set<Frequency> cadences;
    for (const Snapshot::Entry& entry : bar.entries()) {
        if (entry.symbol != symbol || !entry.atom.has_price()) continue;
        const Result<Frequency> cadence = Frequency::from_str(entry.stream ? entry.stream->str() : "");
        if (!cadence) return {};
        cadences.insert(*cadence);
    }
    return cadences;
}

}  // namespace

// Gives whether shorter bars have told all that the row has of the symbol.
bool Cadences::OfSymbol::take(const Snapshot& bar, const Symbol& symbol) {
    const std::set<Frequency> cadences = cadences_of(bar, symbol);
    if (cadences.empty()) return false;
    const Frequency& shortest = *cadences.begin();
    const bool has_shorter = !are_told.empty() && are_told.begin()->first < shortest;
    const auto own = are_told.try_emplace(shortest, has_shorter).first;
    const bool is_late = own->second;
    if (!is_late) are_told.erase(are_told.begin(), own);  // shorter bars have ended
    for (auto longer = std::next(own); longer != are_told.end(); ++longer) longer->second = true;
    for (const Frequency& cadence : cadences) are_told[cadence] = false;
    return is_late;
}

void Cadences::note(const StreamId& stream) {
    if (!any_) any_ = stream;
    has_others_ |= any_ != stream;
}

bool Cadences::has_longer(const Symbol& symbol, const Snapshot& bar, const SeriesSet& read) const {
    const auto known = has_others_ ? known_.find(symbol) : known_.end();
    if (known == known_.end() || known->second.are_told.empty()) return false;
    const Frequency& own = known->second.are_told.begin()->first;
    return std::ranges::any_of(bar.entries(), [&](const Snapshot::Entry& entry) {
        if (!entry.stream || entry.stream == known->second.only || !read.takes(entry)) return false;
        const Result<Frequency> cadence = Frequency::from_str(entry.stream->str());
        return cadence && *cadence < own;
    });
}

std::vector<Symbol> Cadences::late_in(const Snapshot& bar) {
    std::vector<Symbol> late;
    ++row_;
    for (const auto& [symbol, stream, atom] : bar.entries()) {
        if (!symbol || !stream) continue;
        if (!atom.has_price()) {
            note(*stream);
            continue;
        }
        OfSymbol& known = known_[*symbol];
        if (known.only == stream) continue;
        note(*stream);
        if (std::exchange(known.row, row_) == row_) continue;
        if (known.take(bar, *symbol)) late.push_back(*symbol);
        known.only = known.are_told.size() > 1 ? std::nullopt : stream;
    }
    return late;
}

BarsAhead Cadences::look_at(const BarsAhead& bars) {
    const bool was_ahead = ahead_.data() < bars.data() && bars.data() < ahead_.data() + ahead_.size();
    ahead_ = bars;
    if (was_ahead || bars.empty()) return bars;  // it carries what the last one did
    const std::vector<Symbol> late = late_in(bars.now());
    if (late.empty()) return bars;
    traded_ = bars.now();
    constexpr double none = std::numeric_limits<double>::quiet_NaN();
    for (const Symbol& symbol : late) {
        traded_.push(symbol, StreamId(std::string(kUnpriced)), {Candle{none, none, none, none, none}, {}, {}});
    }
    return traded_;
}

Json Cadences::save() const {
    Json::Object symbols;
    for (const auto& [symbol, known] : known_) {
        Json::Object cadences;
        for (const auto& [cadence, is_told] : known.are_told) cadences.emplace(cadence.as_token(), is_told);
        if (!cadences.empty()) symbols.emplace(symbol.str(), std::move(cadences));
    }
    return symbols;
}

Status Cadences::load(const Json& saved) {
    std::map<std::string, std::map<std::string, bool>> symbols;
    if (Status status = torvex::load(saved, symbols); !status) return status;
    clear();
    for (const auto& [symbol, cadences] : symbols) {
        for (const auto& [token, is_told] : cadences) {
            const Result<Frequency> cadence = Frequency::from_str(token);
            if (!cadence) return std::unexpected(cadence.error());
            known_[Symbol(symbol)].are_told[*cadence] = is_told;
            note(StreamId(*cadence));
        }
    }
    return {};
}

}  // namespace torvex
