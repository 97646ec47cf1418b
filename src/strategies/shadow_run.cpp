#include "strategies/shadow_run.h"

#include <limits>
#include <ranges>

#include "backtest/drive.h"

namespace torvex {

ShadowRun::ShadowRun(const Strategy& strategy, Symbol symbol)
    : strategy_(strategy.clone()), series_(strategy_->shape().series), symbol_(std::move(symbol)) {
    account_.set_retention(0);  // nobody asks for its orders
}
ShadowRun::ShadowRun(const ShadowRun& other)
    : strategy_(other.strategy_->clone()),
      series_(other.series_),
      symbol_(other.symbol_),
      account_(other.account_),
      cadences_(other.cadences_),
      equity_(other.equity_),
      last_return_(other.last_return_) {}

// The same bar with a symbol on every entry. A strategy over days trades by days, whatever hours come beside them.
const Snapshot& ShadowRun::own(const Snapshot& bar) {
    const auto is_own = [this](const Snapshot::Entry& entry) { return !series_.passes_over(entry); };
    const auto is_named = [&](const Snapshot::Entry& entry) { return entry.symbol && is_own(entry); };
    if (std::ranges::all_of(bar.entries(), is_named)) return bar;
    std::vector<Snapshot::Entry>& entries = own_.own_entries();
    entries.clear();
    for (const auto& [symbol, stream, atom] : bar.entries() | std::views::filter(is_own)) {
        entries.push_back({symbol.value_or(symbol_), stream, atom});
    }
    return own_;
}

bool ShadowRun::take(const Snapshot& given) {
    const Snapshot& own = this->own(given);
    if (own.size() == 0) return false;
    const BarsAhead traded = cadences_.look_at(own).with(cadences_);
    feed(*strategy_, account_, traded, symbol_bars_);
    if (!strategy_->update(traded)) return false;
    if (strategy_->is_ready()) strategy_->trade(account_);
    if (!strategy_->is_bar_of_rules()) return false;

    const double before = std::exchange(equity_, account_.equity());
    const bool had_nothing = std::fabs(before) <= std::numeric_limits<double>::epsilon();
    last_return_ = had_nothing ? 0.0 : (equity_ - before) / before;
    return true;
}

void ShadowRun::clear() {
    strategy_->reset();
    account_.reset();
    cadences_.clear();
    equity_ = opening_equity;
}

Json ShadowRun::save() const {
    Json::Object state{
        {"strategy", strategy_->save_state()}, {"wallet", account_.snapshot_state()}, {"prev_equity", equity_}};
    if (const Json cadences = cadences_.save(); !cadences.object()->empty())
        state.emplace("cadences", cadences);
    return state;
}
Status ShadowRun::load(const Json& saved) {
    if (Status status = expect_state_object(saved); !status) return within("engine: ", std::move(status));
    const auto load_part = [&](std::string_view place, std::string_view name, auto load) -> Status {
        Status status = is_written(saved, name) ? load(saved[name]) : Status();
        return status ? std::move(status) : within(std::string(place), std::move(status));
    };
    Status status =
        load_part("strategy > ", "strategy", [&](const Json& state) { return strategy_->load_state(state); });
    if (status) {
        status =
            load_part("wallet > ", "wallet", [&](const Json& state) { return account_.restore_state(state); });
    }
    if (status) {
        status = load_part("prev_equity: ", "prev_equity", [&](const Json& state) {
            return torvex::load(state, equity_, Reading::gappy_state);
        });
    }
    if (status) {
        status = load_part("cadences: ", "cadences", [&](const Json& state) { return cadences_.load(state); });
    }
    return status;
}

}  // namespace torvex
