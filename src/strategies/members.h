// The symbols that a strategy has met, each with rules and a position of its own. They are made on the first
// bar that names the symbol, and stay until a reset.
#pragma once

#include <algorithm>
#include <functional>

#include "snapshot/bars_ahead.h"
#include "strategies/rule_facts.h"
#include "strategies/scope.h"
#include "strategies/universe.h"
#include "wallet/symbol_table.h"

namespace torvex {

// A Member is made of the rules of one symbol and their scope, and lists its chains and its position as fields.
template <class Member>
class Members {
public:
    // Makes the rules of a symbol, in the middle of a run.
    using Make = std::function<typename Member::Rules(const Scope& scope)>;

    Members(Make make, Universe universe, Joint<Book> book)
        : make_(std::move(make)), universe_(std::move(universe)), book_(std::move(book)) {}

    // Meets the symbols of a bar; `strategy` is named where a required one is missing.
    void meet(const Snapshot& bar, std::string_view strategy) {
        universe_.check(bar, strategy);
        for (const auto& entry : bar.entries()) {
            if (entry.symbol && !find(*entry.symbol)) add(*entry.symbol);
        }
    }

    // Has each look at a bar, with the candles that it has of symbols, and then take it in. Gives whether it counts for the
    // rules of any.
    bool look_at(const BarsAhead& ahead, std::span<const SymbolBar> candles) {
        const Snapshot& bar = ahead.now();
        for (const auto& [symbol, candle] : candles) {
            if (Member* member = find(symbol)) member->candle = &candle;
        }
        bool counts = false;
        each([&](const Symbol& symbol, Member& member) {
            member.look_at(bar, member.candle || member.has_late_price(symbol, bar));
            counts |= member.has_bar;
            member.has_opened = member.has_bar && !member.candle && ahead.has_opened(symbol, member.series);
        });
        return counts;
    }
    void take(const BarsAhead& ahead) {
        each([&](const Symbol&, Member& member) {
            member.take(ahead);
            member.candle = nullptr;
        });
    }

    // Whether the bar has a price of any.
    bool is_any_priced() const {
        return std::ranges::any_of(table_, [](const auto& entry) { return entry.second->has_symbol; });
    }

    // Whether a bar has something for any.
    bool is_any_in(const Snapshot& bar, std::span<const SymbolBar> candles) const {
        const auto is_member = [&](const SymbolBar& candle) { return find(candle.symbol) != nullptr; };
        const auto reads = [&](const auto& entry) { return entry.second->series.is_any_in(bar); };
        return std::ranges::any_of(candles, is_member) || std::ranges::any_of(table_, reads);
    }

    SeriesSet traded() const { return universe_.series(); }
    std::size_t size() const { return table_.size(); }

    // Whether every required symbol is there and ready.
    bool are_ready(auto is_ready) const {
        return std::ranges::all_of(universe_.required(), [&](const Symbol& symbol) {
            const Member* member = find(symbol);
            return member && is_ready(*member);
        });
    }

    // In the order of the symbols' texts.
    void each(auto action) {
        for (auto& [symbol, member] : table_) action(symbol, *member);
    }
    void each(auto action) const {
        for (const auto& [symbol, member] : table_) action(symbol, *member);
    }
    const Member* find(const Symbol& symbol) const {
        const std::optional<Member>* member = table_.find(symbol);
        return member ? &**member : nullptr;
    }
    Member* find(const Symbol& symbol) { return const_cast<Member*>(std::as_const(*this).find(symbol)); }

    void each_rule(const TellRule& tell) const {
        each([&](const Symbol& symbol, const Member& member) { tell_rules(member, &symbol, tell); });
    }

    void clear() { table_.clear(); }
    void join_run(RunCells& cells) {
        book_.join_run(cells);
        each([&](const Symbol&, Member& member) { join_fields(member, cells); });
    }

    Json save() const { return table_.save(); }
    // What the universe no longer admits is passed over.
    Status load(const Json& saved) {
        if (!saved.object()) return refuse(fill("symbols: {}", invalid_type(saved, "a map")));
        for (const auto& [text, state] : *saved.object()) {
            Member* member = find(Symbol(text));
            if (!member) member = add(Symbol(text));
            if (!member) continue;
            const std::string place = fill("symbols[{}]", torvex::in_quotes(text));
            if (!state.object()) return refuse(fill("{}: expected an object, got {}", place, state.write()));
            if (Status status = load_parts(state, *member); !status) {
                return within(place + " > ", std::move(status));
            }
        }
        return {};
    }

private:
    Member* add(const Symbol& symbol) {
        if (!universe_.admits(symbol)) return nullptr;
        const Scope scope{symbol, book_};
        Member member(make_(scope), scope);
        member.go_by(member, {symbol});
        return &table_[symbol].emplace(std::move(member));
    }

    Make make_;
    Universe universe_;
    Joint<Book> book_;
    SymbolTable<std::optional<Member>> table_;
};

}  // namespace torvex
