// What a live account must know beside what its venue tells: all of it is saved, so that another process goes on
// from there. Nobody has to save it in time: whatever was ordered later is found by the mark of the orders.
#pragma once

#include "live/live_order.h"
#include "wallet/ledger.h"
#include "wallet/protective.h"

namespace torvex {

// A stop or a take-profit, as it was asked for. An order at the venue stands for it as well as it can.
struct Guard {
    double trigger = 0.0;
    Size size = Size::position_fraction(1.0);
    OrderId id{};
    std::optional<Side> side{};  // of the position that it is for, if there was one

    bool is_for(double position) const { return !side || toward(*side, position) > 0.0; }

    static constexpr const char* name = "struct Guard";
    static constexpr auto fields() {
        return std::tuple{state("trigger", &Guard::trigger), state("size", &Guard::size),
                          state("id", &Guard::id), added("side", &Guard::side)};
    }
};

using Guards = Protective<Guard>;
template <>
inline const char* const Guards::name = "struct Guards";

// A position that a run has asked for, until its order is known to have reached the venue.
struct Wish {
    OrderId id{};
    Side side = Side::buy;
    Size size = Size::units(0.0);
    bool is_fitted = false;                // to what its owners can carry
    std::optional<OrderId> ends_guards{};  // those up to this one go with the order
    std::optional<double> held{};          // when it was tried, and nobody knows whether the order has arrived
    bool is_sent = false;                  // whether it may have
    bool is_gathered = false;              // by a strategy, which speaks on every bar

    static constexpr const char* name = "struct Wish";
    static constexpr auto fields() {
        return std::tuple{state("id", &Wish::id),
                          state("side", &Wish::side),
                          state("size", &Wish::size),
                          state("is_fitted", &Wish::is_fitted),
                          state("ends_guards", &Wish::ends_guards),
                          state("held", &Wish::held),
                          state("is_sent", &Wish::is_sent),
                          defaulted("is_gathered", &Wish::is_gathered)};
    }
};

// What somebody holds of a position and guards for himself: what a run held at its end, until it goes on or the position is
// gone, or what a child of a portfolio holds.
struct LiveHolding {
    // Of the ended run. The orders that guard the holding keep it: by it the run finds them again.
    std::string mark{};
    std::uint64_t owner = 0;  // the child
    Symbol symbol{""};
    double units = 0.0;  // signed
    Guards guards{};
    bool is_leaving = false;  // and guarded until the order that closes it has traded

    // Whether an order closes it.
    bool has(OrderId order) const {
        const auto id = [](const Guard& guard) { return guard.id; };
        return guards.stop.transform(id) == order || guards.take_profit.transform(id) == order;
    }

    static constexpr const char* name = "struct LeftPosition";
    static constexpr auto fields() {
        return std::tuple{
            state("mark", &LiveHolding::mark),       state("symbol", &LiveHolding::symbol),
            state("units", &LiveHolding::units),     state("guards", &LiveHolding::guards),
            defaulted("owner", &LiveHolding::owner), defaulted("is_leaving", &LiveHolding::is_leaving)};
    }
};

// Whoever trades on the account: its user, or a run.
struct LiveTrader {
    SymbolTable<Guards> guards{};
    std::vector<LiveHolding> holdings{};  // that runs have left with the user, or of the children of a run

    static constexpr const char* name = "struct LiveTrader";
    static constexpr auto fields() {
        return std::tuple{state("guards", &LiveTrader::guards), state("left", &LiveTrader::holdings)};
    }
};

// What the last order in a symbol was for.
struct Aim {
    double units = 0.0;     // to be held
    std::int64_t sent = 0;  // as its client id says

    static constexpr const char* name = "struct Aim";
    static constexpr auto fields() {
        return std::tuple{state("units", &Aim::units), state("sent", &Aim::sent)};
    }
};

// A run that trades on the account, beside what its user holds and trades himself.
struct LiveRun : LiveTrader {
    Ledger own{};              // what the run owns, as far as its strategy was told
    double others_cash = 0.0;  // what of the account's cash is not the run's
    double drawn = 0.0;        // what is not there of its own cash, because its user has taken it
    // What of it is too little to be sold. Its strategy holds nothing then, or it would never enter again. The next order
    // takes it along.
    SymbolTable<double> remainders{};
    SymbolTable<Aim> aims{};
    double brought = 0.0;                          // by its user, and not taken again
    std::optional<std::uint64_t> last_transfer{};  // of his that was seen
    bool is_from_paper = false;                    // and has brought positions along that were never here

    static constexpr const char* name = "struct LiveRun";
    static constexpr auto fields() {
        return std::tuple{state("own", &LiveRun::own),
                          state("others_cash", &LiveRun::others_cash),
                          defaulted("drawn", &LiveRun::drawn),
                          defaulted("remainders", &LiveRun::remainders),
                          defaulted("aims", &LiveRun::aims),
                          defaulted("guards", &LiveRun::guards),
                          defaulted("parts", &LiveRun::holdings),
                          defaulted("brought", &LiveRun::brought),
                          defaulted("is_from_paper", &LiveRun::is_from_paper),
                          added("last_transfer", &LiveRun::last_transfer)};
    }
};

// The wishes that are open. Nobody but Wishes, which knows when they end, gets at them.
class OpenWishes {
public:
    Json save() const { return by_symbol_.save(); }
    Status load(const Json& saved) { return by_symbol_.load(saved); }

private:
    friend class Wishes;
    SymbolTable<Wish> by_symbol_;
};

// Ids, each with a time in milliseconds since 1970.
struct Times {
    std::map<std::string, std::int64_t> by_id{};

    Json save() const { return Json::Object(by_id.begin(), by_id.end()); }
    Status load(const Json& saved) { return torvex::load(saved, by_id); }

    bool contains(const std::string& id) const { return by_id.contains(id); }
    void forget_before(std::int64_t time, auto is_needed) {
        std::erase_if(by_id, [&](const auto& entry) { return entry.second < time && !is_needed(entry.first); });
    }
};

// Units of assets.
struct Amounts {
    std::map<std::string, double> by_asset{};

    Json save() const { return Json::Object(by_asset.begin(), by_asset.end()); }
    Status load(const Json& saved) { return torvex::load(saved, by_asset); }
};

// Which of the account's executions have been seen: all before a time, and those of the ids.
struct SeenFills {
    std::optional<std::int64_t> since{};  // none before the first look
    Times ids{};

    static constexpr const char* name = "struct SeenFills";
    static constexpr auto fields() {
        return std::tuple{state("since", &SeenFills::since), state("ids", &SeenFills::ids)};
    }
};

struct LiveState {
    std::string venue{};
    std::optional<bool> is_demo{};  // nothing in older states, nor whose it is
    std::string owner{};
    std::string mark{};           // what the client ids of the orders begin with
    std::int64_t last_stamp = 0;  // what the last of them ends with
    // What tells them from those of a second process for the same run. Once this one knows of the other, it waits for its turn
    // on each bar.
    std::string process{};
    std::int64_t turn = 0;    // how long it waits
    std::int64_t met_at = 0;  // when the other has last ordered something
    OrderId next_id{};
    std::vector<LiveOrder> orders{};  // that are not over, or whose trades were not all told
    OpenWishes wishes{};
    LiveTrader user{};
    std::optional<LiveRun> run{};  // that is on
    SymbolTable<double> prices{};  // the last that were fed
    Amounts held{};                // of each asset, by the last reading and what has traded since
    Times missing{};               // the assets of which a reading has lacked some, and since when
    SeenFills seen{};
    Times own_ids{};                        // the venue's ids of our orders, and when they were last needed
    Times users_ids{};                      // and of those that seemed to be the user's during a run
    std::vector<VenueFill> others_fills{};  // that were seen, and nobody was told of

    // Who trades now: the user does nothing here while a run is on.
    LiveTrader& trader() { return run ? *run : user; }
    const LiveTrader& trader() const { return run ? *run : user; }
    LiveTrader& trader_of(const LiveOrder& order) { return order.is_of_run ? trader() : user; }

    static constexpr const char* name = "struct LiveState";
    static constexpr auto fields() {
        return std::tuple{state("venue", &LiveState::venue),
                          added("is_demo", &LiveState::is_demo),
                          defaulted("owner", &LiveState::owner),
                          state("mark", &LiveState::mark),
                          state("last_stamp", &LiveState::last_stamp),
                          state("next_id", &LiveState::next_id),
                          state("orders", &LiveState::orders),
                          defaulted("wishes", &LiveState::wishes),
                          defaulted("user", &LiveState::user),
                          state("run", &LiveState::run),
                          state("marks", &LiveState::prices),
                          defaulted("held", &LiveState::held),
                          defaulted("missing", &LiveState::missing),
                          state("seen", &LiveState::seen),
                          state("own_ids", &LiveState::own_ids),
                          defaulted("others_fills", &LiveState::others_fills),
                          defaulted("users_ids", &LiveState::users_ids),
                          defaulted("process", &LiveState::process),
                          defaulted("turn", &LiveState::turn),
                          defaulted("met_at", &LiveState::met_at)};
    }
};

}  // namespace torvex
