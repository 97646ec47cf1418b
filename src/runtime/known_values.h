// What expressions give on each bar of a market. The runs of a search ask for the same averages again and again: the first
// of them works each out, and the others read it.
#pragma once

#include <map>
#include <mutex>
#include <string>

#include "runtime/chain.h"

namespace torvex {

class KnownValues {
public:
    using Chain = torvex::Chain<Snapshot, double>;

    // The bars are lent. Whoever asks has to be fed them all, and no others.
    explicit KnownValues(std::span<const Snapshot> bars) : bars_(bars) {}

    // A chain that reads what is known of an expression, by its text.
    std::optional<Chain> find(const std::string& expression) const;

    // The same for one that is new. Where it can't be known ahead, or there is no more room, it stays as it is.
    Chain add(std::string expression, Chain chain);

private:
    class Values;
    class Reader;

    std::span<const Snapshot> bars_;
    mutable std::mutex mutex_;
    std::map<std::string, std::shared_ptr<const Values>> known_;
};

}  // namespace torvex
