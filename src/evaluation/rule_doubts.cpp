#include "evaluation/rule_doubts.h"

#include <set>

#include "base/text.h"
#include "evaluation/outcome_doubts.h"
#include "evaluation/year_doubts.h"
#include "strategies/rule_facts.h"

namespace torvex {
namespace {

using Use = RuleFacts::Use;

struct Prices {
    double lowest = std::numeric_limits<double>::infinity(), highest = 0.0;
};
Prices prices_of(const Symbol& symbol, std::span<const Snapshot> bars) {
    Prices prices;
    for (const Snapshot& bar : bars) {
        const Candle* candle = bar.bar_of(symbol);
        if (!candle || !candle->has_price()) continue;
        prices.lowest = std::fmin(prices.lowest, candle->low);
        prices.highest = std::fmax(prices.highest, candle->high);
    }
    return prices;
}

// A stop of a long lies below the prices, and so does the take-profit of a short.
const char* fault_of(const RuleFacts& rule, const Prices& prices) {
    const bool lies_below = (rule.use == Use::stop) == (rule.side == Side::buy);
    const double level = *rule.constant;
    const bool is_passed = lies_below ? level > 2.0 * prices.highest : level < prices.lowest / 2.0;
    if (is_passed) return "which every price has passed: it closes them at once";
    const bool is_far = lies_below && level != 0.0 && level < prices.lowest / 10.0;  // 0 is none
    return is_far ? "which no price comes near" : nullptr;
}

// How many bars there are of the series that a rule goes by, and how many a year has.
struct Years {
    std::size_t bars = 0;
    std::optional<double> bars_a_year{};
};
Years year_of(const RuleFacts& rule, const BegunRun& run) {
    if (run.of_frame) return {run.of_frame->bars, run.of_frame->bars_a_year};
    const bool is_of_trades = rule.shape.series.is_none();
    if (rule.shape.series.has_several() || (is_of_trades && !rule.symbol)) return {};
    const SeriesSet series = is_of_trades ? PickedSeries::prices_of(*rule.symbol) : rule.shape.series;
    Years years;
    std::optional<Timestamp> first, last;
    for (const Snapshot& bar : run.market.bars()) {
        const Atom* timed = series.is_any_in(bar) ? bar.timed_atom() : nullptr;
        if (!timed) continue;
        ++years.bars;
        last = timed->time;
        if (!first) first = last;
    }
    years.bars_a_year = bars_a_year(years.bars, first, last);
    return years;
}

// A level apart from its run, for positions that began at any price.
class LevelProbe {
public:
    explicit LevelProbe(const RuleFacts& rule)
        : symbol_(*rule.symbol), side_(rule.side), position_(*rule.position), level_(*rule.level) {
        position_.join_run(cells_);
        level_.join_run(cells_);
    }

    MaybeReal take(const Snapshot& bar) { return level_->update(bar); }

    // What it is after one more bar, at which all is traded at a price.
    double at(double price, double entry, Snapshot bar) {
        Atom atom = *bar.atom_of(symbol_);
        atom.candle = Candle{price, price, price, price, atom.candle->volume};
        bar.assign({symbol_, {}}, std::move(atom));
        *position_ = {.size = toward(side_, 1.0), .entry = entry, .peak = entry, .trough = entry};
        return Chain<Snapshot, double>(level_)->update(bar).value_or(0.0);
    }

private:
    Symbol symbol_;
    Side side_;
    RunCells cells_;
    Joint<Position> position_;
    Chain<Snapshot, double> level_;
};

double share_of(const RuleFacts& rule, const Snapshot& bar, double price) {
    return LevelProbe(rule).at(price, price, bar) / price;
}

// Whether a level goes by the newest price alone, and next to no bar reaches it: it moves away from whatever comes slowly.
bool keeps_away(const RuleFacts& rule, std::span<const Snapshot> bars) {
    constexpr std::size_t most = 250;
    LevelProbe probe(rule);
    MaybeReal level;
    std::size_t passed = 0, reached = 0;
    const Snapshot* last = nullptr;
    for (const Snapshot& bar : bars) {
        const Candle* candle = bar.bar_of(*rule.symbol);
        if (!candle || !candle->has_price()) continue;
        if (level) ++passed, reached += candle->low <= *level && *level <= candle->high;
        level = probe.take(bar);
        last = &bar;
        if (passed == most) break;
    }
    if (!last || !level || 20 * reached > passed) return false;
    const double price = last->bar_of(*rule.symbol)->close, step = price / 1000.0;
    const double usual = probe.at(price, price, *last);
    return probe.at(price + step, price, *last) - usual > 0.7 * step &&
           probe.at(price, price + step, *last) == usual;
}

bool is_level(const RuleFacts& rule) { return rule.use == Use::stop || rule.use == Use::target; }

std::string name_of_level(const RuleFacts& rule) {
    return fill("the {} of {} positions in {}", rule.use == Use::stop ? "stop-loss" : "take-profit",
                rule.side == Side::buy ? "long" : "short", rule.symbol->str());
}
const char* usual_level(const RuleFacts& rule) {
    const bool lies_below = (rule.use == Use::stop) == (rule.side == Side::buy);
    return lies_below ? "`!mul {lhs: entry, rhs: 0.95}`" : "`!mul {lhs: entry, rhs: 1.05}`";
}

}  // namespace

Doubts odd_sizes(const BegunRun& run) {
    Doubts doubts;
    each_rule(run.strategy, [&](const RuleFacts& rule) {
        if (!doubts.empty() || rule.use != Use::size || !rule.constant) return;
        const double size = *rule.constant;
        // A real account may not have told what it can carry.
        const std::optional<double> most = run.account.leverage(rule.symbol ? *rule.symbol : Symbol(""));
        if (size < 0.0) {
            doubts.push_back(fill(
                "a size of {} counts as {}: whether to buy or to sell short is said by the side", size, -size));
        } else if (size * run.account.deployment() > 1.01 * most.value_or(1.0)) {
            doubts.push_back(fill("a size of {} is {} times the account{}: it is a fraction, and {} % is {}",
                                  size, size * run.account.deployment(), most ? ", more than it can carry" : "",
                                  size, size / 100.0));
        }
    });
    return doubts;
}

Doubts odd_levels(const BegunRun& run) {
    Doubts doubts;
    each_rule(run.strategy, [&](const RuleFacts& rule) {
        if (!doubts.empty() || !is_level(rule) || !rule.constant || !rule.symbol) return;
        const char* fault = fault_of(rule, prices_of(*rule.symbol, run.market.bars()));
        if (!fault) return;
        doubts.push_back(fill("{} is {}, {}. It is a price, such as {}", name_of_level(rule), *rule.constant,
                              fault, usual_level(rule)));
    });
    return doubts;
}

// Of many symbols the rules are alike.
Doubts chasing_levels(const BegunRun& run) {
    Doubts doubts;
    std::set<std::pair<Use, Side>> seen;
    each_rule(run.strategy, [&](const RuleFacts& rule) {
        const bool may_chase = is_level(rule) && !rule.constant && rule.symbol && rule.position;
        if (!may_chase || !seen.insert({rule.use, rule.side}).second) return;
        if (!keeps_away(rule, run.market.bars())) return;
        doubts.push_back(fill(
            "{} goes by the newest price, and keeps its distance from that: none but a sudden move reaches it. One that "
            "stays where it is goes by the entry, such as {}",
            name_of_level(rule), usual_level(rule)));
    });
    return doubts;
}

// 5 % of the entry are taken for 5 % below it.
Doubts far_stops(const BegunRun& run) {
    Doubts doubts;
    if (run.market.bars().empty()) return doubts;
    const Snapshot& bar = run.market.bars().front();
    each_rule(run.strategy, [&](const RuleFacts& rule) {
        const bool may_be_far = rule.use == Use::stop && rule.side == Side::buy && !rule.constant;
        if (!doubts.empty() || !may_be_far || !rule.symbol || !rule.position) return;
        const Candle* candle = bar.bar_of(*rule.symbol);
        if (!candle || !candle->has_price()) return;
        const double left = share_of(rule, bar, candle->close);  // 0 is none
        if (!(0.0 < left && left < 0.5)) return;
        // What earlier bars have reached is no share of the price.
        if (std::fabs(share_of(rule, bar, 2.0 * candle->close) / left - 1.0) > 1e-6) return;
        doubts.push_back(fill(
            "the stop-loss of long positions in {} lies at {} % of the price, where {} % are lost. One that is "
            "{} % below the entry is `!mul {lhs: entry, rhs: {}}`",
            rule.symbol->str(), std::round(100.0 * left), std::round(100.0 - 100.0 * left),
            std::round(100.0 * left), std::round(100.0 - 100.0 * left) / 100.0));
    });
    return doubts;
}

// The spread lies between what the left symbol costs and what the right one does, below zero.
Doubts vain_spreads(const BegunRun& run) {
    Doubts doubts;
    each_rule(run.strategy, [&](const RuleFacts& rule) {
        if (!doubts.empty() || !rule.constant || !rule.left || rule.use == Use::size) return;
        const double most = prices_of(*rule.left, run.market.bars()).highest,
                     least = -prices_of(*rule.right, run.market.bars()).highest;
        const bool is_known = least < 0.0 && 0.0 < most;
        if (!is_known || (least < *rule.constant && *rule.constant < most)) return;
        doubts.push_back(fill(
            "the {} of {} spreads is {}, and `close({}) - close({})` lies between {} and {}: it is a value of that, "
            "and no price",
            rule.use == Use::stop ? "stop-loss" : "take-profit", rule.side == Side::buy ? "long" : "short",
            *rule.constant, rule.left->str(), rule.right->str(), least, most));
    });
    return doubts;
}

std::string doubt_about_percent(std::string_view number) {
    return fill("the `{}` of a size is percent here, and counts as a fraction: 10 % is 0.1", number);
}
Doubts sizes_in_percent(const BegunRun& run) {
    const char* number = nullptr;
    each_rule(run.strategy, [&](const RuleFacts& rule) {
        if (rule.shape.in_percent) number = rule.shape.in_percent;
    });
    return number ? Doubts{doubt_about_percent(number)} : Doubts();
}

Doubts odd_years(const BegunRun& run) {
    Doubts doubts;
    std::set<double> known{0.0};  // all symbols of a strategy reckon with the same year
    each_rule(run.strategy, [&](const RuleFacts& rule) {
        const double reckoned = rule.shape.bars_per_year;
        if (!doubts.empty() || rule.shape.built_of > 1 || !known.insert(reckoned).second) return;
        const auto [bars, year] = year_of(rule, run);
        doubts = doubts_about_year(bars, year, reckoned, "what a rule reckons by the year depends on it");
    });
    return doubts;
}

const char* const kComparesInVain =
    "an indicator is compared with a number that it never reaches: `stochastic`, `stoch_rsi` and `percentile_rank` go "
    "from 0 to 1, `rsi` and `mfi` from 0 to 100, and `williams_r` from -100 to 0";

Doubts vain_comparisons(const BegunRun& run) {
    bool is_any = false;
    each_rule(run.strategy, [&](const RuleFacts& rule) { is_any |= rule.shape.compares_in_vain; });
    return is_any ? Doubts{kComparesInVain} : Doubts();
}

}  // namespace torvex
