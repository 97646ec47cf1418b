// What the rules of a symbol may read beside the bars: what is held of it, and how the strategy has done.
#pragma once

#include "strategies/book.h"
#include "strategies/position.h"

namespace torvex {

struct Scope {
    Symbol symbol;
    Joint<Book> book;
    Joint<Position> position{};
};

}  // namespace torvex
