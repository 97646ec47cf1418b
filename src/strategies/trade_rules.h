// The rules by which a symbol is traded, or a pair or a basket of them, and the orders that follow from them.
#pragma once

#include "runtime/leaves/constant.h"
#include "strategies/rule.h"
#include "strategies/said.h"
#include "wallet/wallet.h"

namespace torvex {

struct Position;

inline Signal constant_signal(bool value) { return Constant<Snapshot, bool>(value); }
inline Source constant_source(double value) { return Value<Snapshot>(value); }

// Whether a signal holds now: without a value it does not.
inline bool holds(const Signal& signal) { return signal.value().value_or(false); }
inline MaybeReal value_of(const std::optional<Source>& level) { return level ? level->value() : MaybeReal(); }

inline constexpr Side kSides[] = {Side::buy, Side::sell};  // long, and short

// When a position is opened and closed, and the levels that close it within a bar.
struct SideRules {
    Signal enter = constant_signal(false), exit = constant_signal(false);
    std::optional<Source> stop{}, target{};
};

// Submits the levels of a side, each for all that is held.
void protect(Wallet& account, const Symbol& symbol, const SideRules& rules);

// A rule has spoken against a side. What was to open a position there is taken back as long as it waits, and what was to turn
// one round only ends it.
void stay_out(Wallet& account, const Symbol& symbol, Side side);

// Who wants in again just stays. That takes back what would end his position.
void stay_in(Wallet& account, const Symbol& symbol, Position& position);

// The sides are bases, so that the rules of both can be listed as fields.
template <Side side>
struct RulesOf : SideRules {};

// Whether a strategy lists every one of its Rules, or says that it has no use for it. What they have beside
// are a few answers of yes and no, listed or not, which fill two words.
template <class T>
consteval bool lists_its_rules() {
    using Rules = typename T::Rules;
    std::size_t size = 2 * alignof(Rules);
    const auto add = [&]<class Owner, class Member, FieldKind kind>(const SavedField<Owner, Member, kind>&) {
        if (std::is_base_of_v<Owner, Rules> && sizeof(Member) >= alignof(Rules)) size += sizeof(Member);
    };
    const auto add_all = [&](const auto&... field) { (add(field), ...); };
    std::apply(add_all, T::fields());
    if constexpr (requires { T::unused(); }) std::apply(add_all, T::unused());
    return size == sizeof(Rules);
}

struct TradeRules : RulesOf<Side::buy>, RulesOf<Side::sell> {
    Source sizing = constant_source(1.0);  // the share of the account that an entry is for

    SeriesSet series{};              // whose bars count for them; before go_by, those of the traded symbols
    bool goes_with_symbols = false;  // all bars of the traded symbols do
    bool goes_with_prices = false;   // some of them do
    // Whether one has, where that can't be told before: a column that they read can ride on prices, or come alone.
    std::optional<bool> has_gone_with_prices{};

    // Of the current bar: whether it has a traded symbol, and whether it counts.
    bool has_symbol = true, has_bar = true;
    // Whether a traded symbol that it lacks has opened its next bar already. At that open nobody can trade any more, nor take
    // an order back: what the rules say then is heard once that bar is over.
    bool has_opened = false;
    std::optional<Said> unheard{};

    SideRules& on(Side side) { return const_cast<SideRules&>(std::as_const(*this).on(side)); }
    const SideRules& on(Side side) const {
        if (side == Side::buy) return static_cast<const RulesOf<Side::buy>&>(*this);
        return static_cast<const RulesOf<Side::sell>&>(*this);
    }
    SideRules& longs() { return on(Side::buy); }
    SideRules& shorts() { return on(Side::sell); }

    // The bars of all series that they read count, and those of a traded symbol itself where they read none of its series.
    // So rules over days are not asked every hour.
    void go_by(const auto& rules, std::initializer_list<Symbol> traded) {
        const SeriesSet own = std::exchange(series, {});
        each_chain(rules, [&](const auto& chain) { series |= chain->shape().series; });
        for (const Symbol& symbol : traded) {
            if (!series.reads(symbol)) series |= own.prices_of(symbol);
        }
        goes_with_symbols =
            std::ranges::all_of(traded, [&](const Symbol& symbol) { return series.has_all_of(symbol); });
        goes_with_prices =
            std::ranges::all_of(traded, [&](const Symbol& symbol) { return series.has_prices_of(symbol); });
    }
    // Whether a bar has a price of a symbol in a series that they pick, and none that it is traded at.
    bool has_late_price(const Symbol& symbol, const Snapshot& bar) const {
        const Atom* atom = bar.atom_of(symbol);
        return atom && !atom->has_price() && series.prices_of(symbol).is_any_in(bar);
    }
    // Whether a bar has anything for them.
    bool look_at(const Snapshot& bar, bool carries_symbol) {
        has_symbol = carries_symbol;
        has_bar = (has_symbol && goes_with_symbols) || series.is_any_in(bar);
        if (has_symbol && has_bar && !goes_with_prices) has_gone_with_prices = true;
        return has_symbol || has_bar;
    }

    // Takes a bar in. One that does not count moves only the levels that read no series: they follow the position.
    template <class T>
    void follow(T& rules, const BarsAhead& bars) {
        static_assert(lists_its_rules<T>(), "a rule that is missing among the fields is never updated");
        if (has_bar) return each_chain(rules, [&](auto& rule) { rule.update(bars); });
        for (const Side side : kSides) {
            for (std::optional<Source>* level : {&on(side).stop, &on(side).target}) {
                if (*level && !(**level)->shape().reads_input) (*level)->update(bars);
            }
        }
    }
    // Whether a position has a level that closes it; and on how many of the bars behind the current one they surely ask for
    // nothing else, while it stays as it is.
    bool guard(const Position& position) const;
    std::size_t quiet_bars(const Position& position) const;
    // Whether a signal holds on a bar that counts.
    bool say(const Signal& signal) const { return has_bar && holds(signal); }
    // Whether what they say has to wait. It is then noted, and so is what they say on the bar on which that is heard.
    bool must_wait(const auto& leaves) {
        if (has_opened || unheard) {
            const Said now{{say(longs().enter), say(shorts().enter)}, {leaves(Side::buy), leaves(Side::sell)}};
            const Said all = now.after(unheard.value_or(Said()));
            unheard = all == Said() ? std::nullopt : std::optional(all);
        }
        return has_opened;
    }

    // Whether a position gets a new size now, if the gate `fires` or has done so since its last bar. Without a bar of the
    // symbol that counts, or of what its size reads, it waits for the next.
    bool resize(Position& position, bool fires) const;

    // Entries come before exits, and both before everything else. An entry on the other side turns the position
    // round. On a bar without a size nothing is done.
    void trade(Wallet& account, const Symbol& symbol, Position& position, bool rebalances);

    // The fields of all shapes that trade by such rules. Their names have grown apart, and so has what becomes of a
    // level that the saved state lacks.
    static constexpr auto signals(const char* enter_long, const char* exit_long, const char* enter_short,
                                  const char* exit_short) {
        return std::tuple{part(enter_long, rule<Side::buy>(&SideRules::enter)),
                          part(exit_long, rule<Side::buy>(&SideRules::exit)),
                          part(enter_short, rule<Side::sell>(&SideRules::enter)),
                          part(exit_short, rule<Side::sell>(&SideRules::exit))};
    }
    static constexpr auto levels(auto field) {
        return std::tuple{field("long_stop", rule<Side::buy>(&SideRules::stop)),
                          field("long_target", rule<Side::buy>(&SideRules::target)),
                          field("short_stop", rule<Side::sell>(&SideRules::stop)),
                          field("short_target", rule<Side::sell>(&SideRules::target))};
    }
    static constexpr auto size() { return std::tuple{part("sizing", &TradeRules::sizing)}; }
    static constexpr auto read() {
        return std::tuple{parameter("series", &TradeRules::series),
                          part_as_built("has_gone_with_prices", &TradeRules::has_gone_with_prices),
                          part_as_built("unheard", &TradeRules::unheard)};
    }

    // Those of the rules of one symbol.
    static constexpr auto signals() { return signals("long", "close_long", "short", "close_short"); }
    static constexpr auto fields() { return std::tuple_cat(signals(), levels(part), size(), read()); }

private:
    template <Side side, class Rule>
    static constexpr Rule TradeRules::*rule(Rule SideRules::*member) {
        Rule RulesOf<side>::*own = member;
        return own;
    }
};

}  // namespace torvex
