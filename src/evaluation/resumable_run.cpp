#include "evaluation/resumable_run.h"

#include <ranges>

#include "base/text.h"
#include "evaluation/run_document.h"

namespace torvex {
namespace {

std::unexpected<Refusal> worded(const Refusal& refusal) { return std::unexpected(refusal.with_tags_below()); }

// What is wrong with an instruction is told as faults of documents are, but has no place in the text.
std::unexpected<Refusal> refuse_instruction(std::string_view name, std::string reason) {
    return refuse(Refusal(std::move(reason)).within_tag(name).text_above_tags());
}
std::unexpected<Refusal> refuse_state(std::string reason) {
    return refuse_instruction("resume", std::move(reason));
}

// --- overlay columns --------------------------------------------------------------------------------------

// The bars of a part may lack columns that earlier ones had. All are saved with the strategy that reads them, and each
// part is built for them.
constexpr std::string_view kColumns = "columns";

Json with_columns(const Json& strategy, const SeriesColumns& columns) {
    if (columns.of()->size() == 0) return strategy;
    Json::Object object = *strategy.object();
    object.emplace(kColumns, columns.save());
    return object;
}

ColumnsPtr with_saved_columns(SeriesColumns columns, const Json& strategy) {
    columns.add_saved(strategy[kColumns]);
    return std::make_shared<const SeriesColumns>(std::move(columns));
}

// ----------------------------------------------------------------------------------------------------------

// The bar of a day may come after those of its hours, though it opened before them.
std::optional<std::int64_t> last_time(std::span<const Snapshot> bars) {
    std::optional<std::int64_t> last;
    for (const Snapshot& bar : bars | std::views::reverse) {
        const Atom* timed = bar.timed_atom();
        if (!timed || !timed->time) continue;
        if (last && timed->time->milliseconds <= *last) break;
        last = timed->time->milliseconds;
    }
    return last;
}

// To hold what neither the bars nor the account know, such as "gold" for "GOLD", would change nothing.
Status expect_known(const Closeout& closeout, const Market& market, const Wallet& account) {
    std::set<std::string> known = carried_symbols(market);
    for (const Units& held : account.positions()) known.insert(held.symbol.str());
    for (const auto& [symbol, units] : closeout.targets) {
        if (known.contains(symbol.str()) || account.price(symbol)) continue;
        const std::string others = known.empty() ? "" : fill(", which have `{}`", joined(known, "`, `"));
        return refuse_instruction(
            "hold", fill("`{}` is neither in the bars nor on the account{}", symbol.str(), others));
    }
    return {};
}

// Ends the run on its account, in whichever way it comes to an end.
struct EndOfRun {
    Wallet& account;
    ~EndOfRun() { account.end_run(); }
};

}  // namespace

Result<ResumableRun> ResumableRun::create(Blueprint blueprint, const Market& market, const RunState* resumed) {
    ResumableRun run(std::move(blueprint), market, resumed);
    run.columns_ = market.columns();
    if (resumed) {
        if (Status status = run.resume(); !status) return worded(status.error());
    }
    return run;
}

Status ResumableRun::resume() {
    const std::string_view kind = kind_name(blueprint_.kind);
    if (resumed_->format_version != RunState::version) {
        return refuse_state(fill("state format version {} does not match this build's {}",
                                 resumed_->format_version, RunState::version));
    }
    if (resumed_->kind != kind) {
        return refuse_state(
            fill("state is for a `{}` strategy but this {} is `{}`", resumed_->kind, blueprint_.word, kind));
    }
    columns_ = with_saved_columns(*columns_, resumed_->strategy);
    // What it was built with is replaced by what was saved.
    Result<std::unique_ptr<Strategy>> strategy = blueprint_.build(columns_, 1.0);
    if (!strategy) return std::unexpected(std::move(strategy.error()));
    strategy_ = std::move(*strategy);
    Status status = strategy_->load_state(resumed_->strategy);
    if (!status) return refuse_state("strategy > " + status.error().text());
    if (resumed_->cadences) status = cadences_.load(*resumed_->cadences);
    if (!status) return refuse_state("cadences > " + status.error().text());
    return {};
}

Status ResumableRun::open(Wallet& account, const DriveOptions& options) {
    const bool rebalances_at_once = options.closeout.rebalances && market_.bars().empty();
    if (resumed_) {
        if (Status status = account.restore_state(resumed_->wallet); !status) {
            return within("!resume > wallet > ", std::move(status));
        }
        account.begin_run(strategy_->owned_positions());
    } else {
        account.begin_run({});
        const bool needs_symbols = options.trades && !rebalances_at_once;
        Status status = needs_symbols ? check_symbols(blueprint_.word, blueprint_.trades, market_) : Status();
        if (!status) return worded(status.error());
    }
    if (Status status = expect_known(options.closeout, market_, account); !status) return status;
    // A strategy that goes on has its book already; an account with nothing left is refused all the same.
    double equity = account.equity();
    if (!blueprint_.needs_money && !(equity > 0.0)) equity = 1.0;
    if (!strategy_ || equity <= 0.0) {
        Result<std::unique_ptr<Strategy>> strategy = blueprint_.build(columns_, equity);
        if (!strategy) return worded(strategy.error());
        strategy_ = std::move(*strategy);
    }
    if (!rebalances_at_once || strategy_->is_ready()) return {};
    return refuse_instruction(
        "rebalance",
        "the strategy has not finished warming up, so it has no sizing target to rebalance to — drive "
        "the missing bars first (a resumed state carries the warm-up with it), or pass the bars along with the "
        "instruction");
}

Result<ResumableRun::Part> ResumableRun::drive(Wallet& account, BarSource& bars, DriveOptions options) && {
    const EndOfRun end{account};
    if (Status status = open(account, options); !status) return std::unexpected(std::move(status.error()));
    options.cadences = &cadences_;
    RunReport report = torvex::drive(*strategy_, bars, account, options);
    return Part{std::move(report), state(account)};
}

RunState ResumableRun::state(const Wallet& account) const {
    const RunState before = resumed_ ? *resumed_ : RunState();
    const std::optional<std::int64_t> last_bar = last_time(market_.bars());
    const Json cadences = cadences_.save();
    return {.kind = std::string(kind_name(blueprint_.kind)),
            .last_bar = std::max(last_bar, before.last_bar),
            .bars_seen = before.bars_seen + market_.bars().size(),
            .strategy = with_columns(strategy_->save_state(), *columns_),
            .wallet = account.snapshot_state(),
            .cadences = cadences.object()->empty() ? std::nullopt : std::optional(cadences)};
}

}  // namespace torvex
