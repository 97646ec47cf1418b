// What the chains of a run share with those of other runs: the lines of a multi-output indicator, the position
// and the book of a strategy. A run takes a copy of each for itself, and joins all readers to the copy.
#pragma once

#include <map>
#include <memory>
#include <optional>

namespace torvex {

class RunCells {
public:
    enum class Taken {
        everything,
        lines,  // positions and books stay those of the strategy
    };
    explicit RunCells(Taken taken = Taken::everything) : taken_(taken) {}

    // The run's own cell in place of one that is shared: a new one of what cell.for_run(cells) gives, the first
    // time.
    template <class Cell>
    std::shared_ptr<Cell> own(const std::shared_ptr<Cell>& cell) {
        if (taken_ == Taken::lines && !Cell::holds_lines) return cell;
        std::shared_ptr<void>& copy = copies_[cell];
        if (!copy) copy = cell->for_run(*this);
        return std::static_pointer_cast<Cell>(copy);
    }

private:
    Taken taken_;
    // The keys keep the cells that were copied, so that no later cell can lie at their address.
    std::map<std::shared_ptr<void>, std::shared_ptr<void>> copies_;
};

}  // namespace torvex
