// One strategy of each shape that trades often, by rules that read prices, positions and the book; and a market
// to trade them on.
#pragma once

#include <map>

#include "rules.h"
#include "strategies/scope.h"

namespace torvex {

struct Shaped {
    std::unique_ptr<Strategy> strategy;
    Joint<Book> book;
    std::shared_ptr<std::map<Symbol, Joint<Position>>> positions;  // of the symbols that it has met
};

struct ShapeRow {
    const char* name;
    Shaped (*build)(double equity);
    std::size_t chooses_every = 0;  // so many bars
};
extern const std::vector<ShapeRow> shapes;

// Random walks of five symbols, of which some bars are missing. Each bar may open so much above or below the last.
std::vector<Snapshot> market(std::uint64_t seed, std::size_t bars, double gap = 0.01);

}  // namespace torvex
