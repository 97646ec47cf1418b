// What expressions give on each bar of a market. The runs of a search ask for the same averages again and again: the first
// of them works each out, and the others read it. There is room for some, and no run can tell whether it was among them.
#pragma once

#include <array>
#include <atomic>
#include <mutex>
#include <string>

#include "runtime/chain.h"
#include "snapshot/bars_ahead.h"

namespace torvex {

class KnownValues {
public:
    using Chain = torvex::Chain<Snapshot, double>;

    // An expression is worked out at once, which of more bars than these would be long for a single run.
    static constexpr std::size_t most_bars = 50'000;

    // The bars are lent. Whoever asks has to be fed them all, and no others, and must not outlive this.
    explicit KnownValues(const BarsAhead& bars) : bars_(bars) {}
    KnownValues(const KnownValues&) = delete;
    ~KnownValues();

    // The bars, with their candles, which the first who asks lays out. None if there was no room for these.
    BarsAhead bars();

    // A chain that reads what is known of an expression, by its text, and of how many expressions that is made.
    struct Known {
        Chain chain;
        std::size_t expressions;
    };
    std::optional<Known> find(const std::string& expression) const;

    // The same for one that is new. Where it can't be known ahead, or there is no more room, it stays as it is, and so it
    // does where `stop` ends the work: some take seconds.
    Chain add(std::string expression, Chain chain, std::size_t expressions, const std::atomic<bool>& stop);

private:
    // For so many values, until it ends.
    class Room {
    public:
        explicit Room(std::size_t values);
        ~Room();
        Room(const Room&) = delete;
        bool is_there() const;

    private:
        std::int64_t values_;
    };
    class Values;
    class Reader;

    BarsAhead bars_;
    // By the hash of the expression, the last that was found and behind it the others. They are only added: short runs ask
    // so often that threads would wait for each other at a lock.
    std::array<std::atomic<const Values*>, 1024> known_{};
    std::once_flag once_;
    std::optional<Room> room_for_candles_;
    CandleRows candles_;
};

// What one run reads of them, and adds to them until it is to stop. It may have none.
class KnownAhead {
public:
    KnownAhead() = default;
    KnownAhead(KnownValues* values, const std::atomic<bool>& stop) : values_(values), stop_(&stop) {}

    explicit operator bool() const { return values_ != nullptr; }
    std::optional<KnownValues::Known> find(const std::string& expression) const {
        return values_->find(expression);
    }
    KnownValues::Chain add(std::string expression, KnownValues::Chain chain, std::size_t expressions) const {
        return values_->add(std::move(expression), std::move(chain), expressions, *stop_);
    }

private:
    KnownValues* values_ = nullptr;
    const std::atomic<bool>* stop_ = nullptr;
};

}  // namespace torvex
