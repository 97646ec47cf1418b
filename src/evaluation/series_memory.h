// What is remembered of each series while bars are looked through. Most bars carry the same ones in the same order, so that
// each is found right behind the last.
#pragma once

#include <deque>
#include <unordered_map>

#include "snapshot/snapshot.h"

namespace torvex {

// A Memory begins with its series: Memory{Selector}. It stays where it is.
template <class Memory>
class SeriesMemory {
public:
    Memory& of(const Snapshot::Entry& entry) {
        constexpr std::size_t some = 4;  // of which a bar may lack a few
        std::size_t place = next_;
        for (std::size_t look = 0; look < some && look < all_.size(); ++look, ++place) {
            if (place >= all_.size()) place = 0;
            const Selector& series = all_[place].series;
            if (series.symbol == entry.symbol && series.stream == entry.stream) return at(place);
        }
        const auto [known, is_new] = places_.emplace(Selector{entry.symbol, entry.stream}, all_.size());
        if (is_new) all_.push_back(Memory{known->first});
        return at(known->second);
    }

    auto begin() { return all_.begin(); }
    auto end() { return all_.end(); }

private:
    struct Hash {
        std::size_t operator()(const Selector& series) const {
            const std::size_t symbol = series.symbol ? series.symbol->hash() : 0;
            return series.stream ? fx_step(symbol, fx_hash(series.stream->str())) : symbol;
        }
    };

    Memory& at(std::size_t place) {
        next_ = place + 1;
        return all_[place];
    }

    std::deque<Memory> all_;
    std::unordered_map<Selector, std::size_t, Hash> places_;
    std::size_t next_ = 0;
};

}  // namespace torvex
