// Some bars of one series as atoms.
#pragma once

#include <algorithm>

#include "market/atom.h"
#include "market/bars.h"

namespace torvex {

class Atoms {
public:
    Atoms(std::span<const Atom> atoms) : atoms_(atoms) {}
    // Of bars that have nothing but prices. In this room an atom is made whenever one is read, and most chains read none.
    Atoms(const Bars& bars, Atom* room) : atoms_(room, bars.size()), room_(room), bars_(bars) {}

    std::size_t size() const { return atoms_.size(); }
    bool empty() const { return atoms_.empty(); }
    const Atom& operator[](std::size_t i) const {
        if (bars_) room_[i].candle = (*bars_)[i];
        return atoms_[i];
    }

    // Their candles, if each has one.
    std::optional<Bars> bars() const {
        if (bars_) return bars_;
        if (empty() || !std::ranges::all_of(atoms_, &Atom::is_priceable)) return std::nullopt;
        return Bars(&*atoms_[0].candle, sizeof(Atom), size());
    }

private:
    std::span<const Atom> atoms_;
    Atom* room_ = nullptr;
    std::optional<Bars> bars_;
};

}  // namespace torvex
