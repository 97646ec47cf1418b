// The runs of a search: one document with the values of each point of a grid, on each member of a panel.
#pragma once

#include "base/parallel.h"
#include "evaluation/outcome_doubts.h"
#include "evaluation/run_document.h"
#include "metrics/settings.h"
#include "sweep/grid.h"

namespace torvex {

struct PanelMember {
    std::string name;
    Market market;
    Json key = {};  // what the placeholder of the panel's axis stands for
};

// Why a search ended, and the point of its grid that was the cause, where one was.
struct SearchRefusal {
    SearchRefusal(Refusal reason, std::optional<std::size_t> point = {})
        : reason(std::move(reason)), point(point) {}

    Refusal reason;
    std::optional<std::size_t> point;
};
template <class T>
using SearchResult = std::expected<T, SearchRefusal>;
using SearchStatus = SearchResult<void>;

struct Trials {
    // One of the runs: a point on a member.
    struct Pair {
        std::size_t point, member;
        auto operator<=>(const Pair&) const = default;
    };

    Json document;  // as loaded, with its placeholders
    DocumentKind kind;
    Grid grid;
    std::vector<PanelMember> members;  // at least one
    bool is_panel = false;             // a single stream of bars is one member, too, but needs no name
    std::optional<std::string> panel_axis = {};
    AccountSettings account = {};
    MetricSettings metrics = {};
    std::size_t most_threads = kAllThreads;

    // Of a panel's members, and what each has beside the values of a point; none for a single stream.
    std::vector<std::string> names() const;
    std::vector<Params> keys() const;

    // Refuses what would make every run impossible.
    Status check() const { return account.check(); }

    // `slippage`, if asked for, becomes what spread and slippage had taken before each bar, and in the end.
    Result<RunReport> run(const Pair& pair, const std::atomic<bool>& stop,
                          std::vector<double>* slippage = nullptr) const;

    // What the caller may not have meant by one of the runs, as its outcome shows.
    Result<Doubts> doubts_about(const Pair& pair, const std::atomic<bool>& stop) const;

    // The strategy that one of the runs begins with, once it has taken a bar in. Some make the rules of a symbol only when
    // they meet it: `opening` is a bar that has them all.
    Result<std::unique_ptr<Strategy>> begin(const Pair& pair, const Snapshot& opening) const;

    // Works on many pairs on all threads, until one is refused. Of several that are it is the first, however many
    // threads there are.
    SearchStatus each(std::size_t count, const std::function<Pair(std::size_t)>& pair_at,
                      const std::function<Status(const Pair&)>& work, const std::atomic<bool>& stop) const;
    // On all pairs that there are.
    SearchStatus each(const std::function<Status(const Pair&)>& work, const std::atomic<bool>& stop) const;

private:
    Params key_of(std::size_t member) const;
    Result<StrategyDocument> document_of(const Pair& pair) const;
};

}  // namespace torvex
