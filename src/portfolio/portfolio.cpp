#include "portfolio/portfolio.h"

#include <algorithm>
#include <numeric>

#include "portfolio/ledger_wallet.h"

namespace torvex {
namespace {

// Equal weights where none are given.
std::vector<double> weights_for(const Children& children, std::vector<double> weights) {
    ensure(!children.empty(), "a portfolio needs at least one child");
    if (weights.empty()) weights.assign(children.size(), 1.0);
    ensure(weights.size() == children.size(), "a portfolio needs a weight for each child");
    return weights;
}

}  // namespace

Portfolio::Portfolio(Joint<Book> book, Children children, Setup setup)
    : StrategyOf(std::move(book)),
      children_(std::move(children)),
      weights_(weights_for(children_, std::move(setup.weights))),
      clearing_(split(book_->equity(), weights_)),
      moving_weights_(std::move(setup.moving_weights)),
      rebalance_(std::move(setup.rebalance)),
      scale_down_(setup.scale_down),
      moved_(children_.size()) {
    ensure(moving_weights_.empty() || moving_weights_.size() == children_.size(),
           "a portfolio needs a share for each child");
    patience_.add(rebalance_);
    for (std::size_t row = 0; row < moving_weights_.size(); ++row) {
        patience_.add(moving_weights_[row], children_[row].strategy->shape().series);
    }
    for (const PortfolioChild& child : children_) attribution_.names.push_back(child.name);
}

bool Portfolio::update(const BarsAhead& bars) {
    const Snapshot& bar = bars.now();
    deliver(clearing_.update(bar), true);
    deliver_rejections();
    has_gate_bar_ = rebalance_->shape().series.is_any_in(bar);
    for (const Source& share : moving_weights_) has_gate_bar_ |= share->shape().series.is_any_in(bar);
    bool has_bar = has_gate_bar_;
    for (PortfolioChild& child : children_) {
        has_bar |= child.has_bar = child.strategy->update(bars);
        has_gate_bar_ = has_gate_bar_ || (child.has_bar && child.strategy->is_bar_of_rules());
    }
    double whole = 0.0;
    is_any_ruined_ = false;
    for (const Ledger& ledger : clearing_.children()) {
        const double equity = attribution_.equity.emplace_back(ledger.equity(clearing_.marks));
        is_any_ruined_ |= equity <= 0.0;
        whole += equity;
    }
    // What was moved once the last bar of a report had been told begins the next.
    if (attribution_.moved.empty()) moved_ = clearing_.moved;
    attribution_.moved.insert(attribution_.moved.end(), moved_.begin(), moved_.end());
    std::ranges::fill(clearing_.moved, 0.0);
    if (!has_gate_bar_) return has_bar;
    book_->mark_equity(whole);
    move_capital();
    for (Source& share : moving_weights_) share.update(bars);
    rebalance_.update(bars);
    patience_.take(bar);
    return true;
}

bool Portfolio::is_ready() const {
    if (has_begun_) return true;
    const auto is_ready = [](const PortfolioChild& child) { return child.strategy->is_ready(); };
    return patience_.is_over() && std::ranges::all_of(children_, is_ready);
}

std::size_t Portfolio::quiet_bars() const {
    if (!has_begun_ || !has_gate_bar_ || !clearing_.is_at_rest()) return 0;
    std::size_t quiet = rebalance_.bars_until_one_holds(kSlice);
    for (const auto& [name, child, has_bar] : children_) {
        if (!has_bar) continue;  // nor have the bars that are known behind this one
        if (!child->is_ready() || child->guards()) return 0;
        quiet = std::min(quiet, child->quiet_bars());
    }
    return quiet;
}

bool Portfolio::pass_guarded(const BarsAhead& quiet, Wallet& account, std::vector<double>& worth) {
    is_any_ruined_ = false;
    for (BarsAhead left = quiet; !left.empty() && !is_any_ruined_; left = left.next()) {
        const std::size_t before = worth.size();
        account.add_worth_after(left.first(1), worth);
        if (worth.size() == before) return false;
        update(left);
    }
    return true;
}

void Portfolio::trade(Wallet& account) {
    has_begun_ = true;
    clearing_.ask_for_what_waits(account);
    for (std::size_t row = 0; row < children_.size(); ++row) {
        const auto& [name, child, has_bar] = children_[row];
        if (!has_bar || !child->is_ready()) continue;
        LedgerWallet ledger(clearing_, row, account);
        child->trade(ledger);
    }
    const bool is_due = has_gate_bar_ && holds(rebalance_);
    if (is_due || forced_.is_set()) rebalance(account, is_due);
    if (is_any_ruined_) close_ruined(account);
    clearing_.submit_orders(account);
    clearing_.submit_triggers(account);
    deliver_rejections();
}

// Alone, a child that ends a bar of its rules with nothing left would be ruined. What it holds must not cost its siblings any
// more. It trades again once a rebalance has given it money.
void Portfolio::close_ruined(Wallet& account) {
    for (std::size_t row = 0; row < children_.size(); ++row) {
        const PortfolioChild& child = children_[row];
        LedgerWallet ledger(clearing_, row, account);
        if (ledger.equity() > 0.0 || !child.has_bar || !child.strategy->is_bar_of_rules()) continue;
        clearing_.requests[row].clear();
        ledger.flatten();
    }
}

// A child whose share can't be told, for want of a bar, is left with what it has.
bool Portfolio::keeps_capital(std::size_t row) const {
    return !moving_weights_.empty() && lacks_bar(moving_weights_[row].value());
}

// What a child keeps is its weight, and the others share the rest. If none of them has a weight, the sum is no number,
// and nothing moves.
std::vector<double> Portfolio::weights() const {
    const auto worth = [&](std::size_t row) { return clearing_.ledgers[row].equity(clearing_.marks); };
    std::vector<double> weights;
    double told = 0.0, rest = 0.0;
    bool is_any_kept = false;
    for (std::size_t row = 0; row < moving_weights_.size(); ++row) {
        weights.push_back(std::fmax(moving_weights_[row].value().value_or(0.0), 0.0));
        told += weights[row];
        if (keeps_capital(row)) {
            is_any_kept = true;
        } else {
            rest += worth(row);
        }
    }
    if (!is_any_kept) return told > 0.0 ? weights : weights_;
    for (std::size_t row = 0; row < moving_weights_.size(); ++row) {
        weights[row] = keeps_capital(row) ? worth(row) : weights[row] * rest / told;
    }
    return weights;
}

void Portfolio::rebalance(const Wallet& account, bool is_due) {
    const std::vector<double> weights = this->weights();
    const double whole = std::accumulate(weights.begin(), weights.end(), 0.0);
    if (!(whole > 0.0 && std::isfinite(whole))) return;
    clearing_.dues = dues_of(clearing_.children(), clearing_.marks, weights);
    for (std::size_t row = 0; row < children_.size(); ++row) {
        const Ledger& ledger = clearing_.ledgers[row];
        const double due = clearing_.dues[row];
        if (keeps_capital(row) || !(due < 0.0)) continue;
        const double share = ledger.gross(clearing_.marks) / ledger.equity(clearing_.marks);
        double most = std::numeric_limits<double>::infinity();  // times what it owns
        std::vector<Holding> held;
        for (const auto& [symbol, units] : ledger.held()) {
            most = std::fmin(most, account.ceiling(symbol, Size::value_fraction(share)).multiple);
            if (is_due || forced_.covers(symbol)) held.push_back({symbol, units, clearing_.marks(symbol)});
        }
        // Prices may have brought it above that. It is no reason to trade, and so it only pays for what it gives.
        const Remains remains = remains_of(ledger, clearing_.marks, due, std::fmax(most, share));
        clearing_.least_cash[row] = remains.cash;
        for (const Units& smaller : scale_down_(held, remains.excess)) clearing_.scale_down(row, smaller);
    }
    move_capital();
}

// As far as there is money for it. The rest stays owed until the children have sold as much.
void Portfolio::move_capital() {
    const std::vector<double> moved = pay(clearing_.children(), clearing_.dues, clearing_.least_cash);
    for (std::size_t row = 0; row < moved.size(); ++row) {
        if (moved[row] == 0.0) continue;
        for (std::vector<double>* sum : {&moved_, &clearing_.moved}) (*sum)[row] += moved[row];
        children_[row].strategy->set_capital(clearing_.ledgers[row].equity(clearing_.marks));
    }
}

void Portfolio::deliver(const std::vector<FillShare>& orders, bool crossed) {
    for (const auto& [row, order] : orders) {
        attribution_.fills.push_back({row, attribution_.bars(), order, crossed});
        children_[row].strategy->on_fill(order);
    }
}

void Portfolio::deliver_rejections() {
    for (const auto& [row, rejection] : std::exchange(clearing_.rejections, {})) {
        if (row < children_.size()) children_[row].strategy->on_reject(rejection);
        rejections_.push_back(rejection);
    }
}

const SymbolTable<OwnersTarget>& Portfolio::targets_at_open(const BarsAhead& bars, Wallet& account) {
    const auto open_children = [&] {
        for (std::size_t row = 0; row < children_.size(); ++row) {
            LedgerWallet ledger(clearing_, row, account);
            children_[row].strategy->open(bars, ledger);
        }
    };
    clearing_.settle_at_open(bars.now(), account, std::cref(open_children));  // a reference takes no memory
    deliver_rejections();
    return clearing_.targets;
}

void Portfolio::on_fill(const Fill& fill) {
    deliver(clearing_.on_fill(fill), false);
    deliver_rejections();
}

void Portfolio::on_reject(const Rejection& rejection) {
    if (!clearing_.on_reject(rejection)) rejections_.push_back(rejection);
    deliver_rejections();
}

void Portfolio::close_out(bool was_flattened) {
    if (was_flattened) deliver(clearing_.close_out(), true);
    clearing_.is_closing = false;
    clearing_.told_to_hold = {};
    for (const auto& [symbol, units] : clearing_.ledgers.back().held()) clearing_.told_to_hold[symbol] = units;
    if (attribution_.equity.empty()) return;
    std::ranges::fill(clearing_.moved, 0.0);  // the last bar tells of it now
    const auto children = static_cast<std::ptrdiff_t>(children_.size());
    auto last = attribution_.equity.end() - children;
    for (const Ledger& ledger : clearing_.children()) *last++ = ledger.equity(clearing_.marks);
    std::ranges::copy(moved_, attribution_.moved.end() - children);
}

bool Portfolio::trades(const Symbol& symbol) const {
    return std::ranges::any_of(children_,
                               [&](const PortfolioChild& child) { return child.strategy->trades(symbol); });
}

std::vector<Units> Portfolio::owned_positions() const {
    SymbolTable<double> owned;
    for (const Ledger& ledger : clearing_.ledgers) {
        for (const auto& [symbol, held] : ledger.positions) owned[symbol] += held.units;
    }
    std::vector<Units> positions;
    for (const auto& [symbol, units] : owned) {
        if (!is_flat(units)) positions.push_back({symbol, units});
    }
    return positions;
}

Attribution Portfolio::take_attribution() {
    return std::exchange(attribution_, {attribution_.names, {}, {}, {}});
}

void Portfolio::reset() {
    StrategyOf::reset();
    rejections_.clear();
    take_attribution();
}

Shape Portfolio::shape() const {
    std::vector<Shape> shapes{rebalance_->shape()};
    for (const Source& share : moving_weights_) shapes.push_back(share->shape());
    for (const PortfolioChild& child : children_) shapes.push_back(child.strategy->shape());
    return Shape::over(shapes);
}

Status Portfolio::BarCount::load(const Json& saved) {
    Status status = Patience::load(saved);
    return status ? std::move(status) : within("bars_seen: ", std::move(status));
}

}  // namespace torvex
