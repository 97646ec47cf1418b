#include "strategies/book.h"

#include "rules.h"

namespace torvex {
namespace {

struct BarFill {
    Symbol symbol;
    double units, price;
};

// What the last trade made, as its two figures tell it.
std::string last_trade(const Joint<Book>& book) {
    const Snapshot bar;
    const MaybeReal pnl = trade_pnl_of(book)->update(bar), earned = trade_return_of(book)->update(bar);
    return pnl ? fill("{} or {}", std::round(*pnl * 1e6) / 1e6, std::round(*earned * 1e6) / 1e6) : "none";
}

TEST(Book, ReckonsWhatEachTradeMade) {
    const struct {
        const char* name;
        std::vector<BarFill> first, then;  // on one bar each
        const char* trade;
    } cases[] = {
        {"at once", {{btc, 10, 100}}, {{btc, -10, 120}}, "200 or 0.02"},
        {"in parts", {{btc, 10, 100}, {btc, -5, 120}}, {{btc, -5, 130}}, "250 or 0.025"},
        {"of units bought twice", {{btc, 10, 100}, {btc, 10, 110}}, {{btc, -20, 120}}, "300 or 0.03"},
        {"short", {{btc, -10, 100}}, {{btc, 4, 90}, {btc, 6, 110}}, "-20 or -0.002"},
        {"within a bar", {}, {{btc, 10, 100}, {btc, -10, 120}}, "200 or 0.02"},
        {"turned round", {{btc, 10, 100}}, {{btc, -15, 90}}, "-100 or -0.01"},
        {"turned round by a small one", {{btc, 1e-4, 1e6}}, {{btc, -2e-4, 2e6}}, "100 or 0.01"},
        {"still open", {{btc, 10, 100}}, {{btc, -5, 120}}, "none"},
        {"of two symbols", {{btc, 10, 100}, {eth, -10, 50}}, {{btc, -10, 110}, {eth, 10, 40}}, "200 or 0.02"},
        {"of two that turn", {{btc, 10, 100}, {eth, -10, 50}}, {{btc, -20, 110}, {eth, 20, 40}}, "200 or 0.02"},
        {"with one still open", {{btc, 10, 100}, {eth, -10, 50}}, {{btc, -10, 110}}, "none"},
        {"with another that opens", {{btc, 10, 100}}, {{eth, 10, 50}}, "none"},
        {"with another in its place", {{btc, 10, 100}}, {{btc, -10, 110}, {eth, 10, 50}}, "100 or 0.01"},
    };
    for (auto [name, first, then, trade] : cases) {
        // What fills first on a bar says nothing.
        for (int order = 0; order < 2; ++order, std::ranges::reverse(then)) {
            const Joint book(Book(10'000));
            for (const std::vector<BarFill>* fills : {&first, &then}) {
                for (const auto& [symbol, units, price] : *fills) book->apply(filled(symbol, units, price));
                EXPECT_EQ(last_trade(book), "none") << name << ": before the bar";
                book->update(btc, flat(100));
            }
            EXPECT_EQ(last_trade(book), trade) << name;
            book->update(btc, flat(100));
            EXPECT_EQ(last_trade(book), "none") << name << ": on the bar after";
        }
    }
}

TEST(Book, IsMarkedBarByBar) {
    const Joint book(Book(10'000));
    const auto figures = [&] {
        std::vector<std::string> texts;
        for (const auto& figure :
             {equity_of(book), equity_peak_of(book), drawdown_of(book), return_per_bar_of(book)}) {
            const MaybeReal value = figure->update(Snapshot());
            texts.push_back(value ? plain(std::round(*value * 1e6) / 1e6) : "-");
        }
        return joined(texts, " ");
    };
    EXPECT_EQ(figures(), "10000 10000 0 -");
    book->apply(filled(btc, 10, 100));
    EXPECT_EQ(figures(), "10000 10000 0 -") << "not before the bar";
    book->update(btc, flat(110));
    EXPECT_EQ(figures(), "10100 10100 0 -") << "the first bar has no return";
    const SymbolBar bars[] = {{btc, flat(90)}, {eth, flat(50)}};
    book->update(bars);
    EXPECT_EQ(figures(), "9900 10100 -0.019802 -0.019802");
    book->update(btc, flat(nan));
    EXPECT_EQ(figures(), "9900 10100 -0.019802 0") << "a missing price leaves the last one";
    book->mark_equity(0);
    book->mark_equity(10);
    EXPECT_EQ(figures(), "10 10100 -0.99901 -") << "nothing has no return";
    book->set_capital(1000);
    EXPECT_EQ(figures(), "1000 1010000 -0.99901 -") << "moved capital is neither profit nor loss";
    book->mark_equity(1100);
    EXPECT_EQ(figures(), "1100 1010000 -0.998911 0.1");
}

// A strategy over days has prices every hour, and who reads its book may lack some of its days.
TEST(Book, TellsEachReaderOfABarOnce) {
    const Joint book(Book(1000));
    const auto earned = return_per_bar_of(book), closed = trade_pnl_of(book), read_rarely = trade_pnl_of(book);
    const auto news = [](const Chain<Snapshot, double>& figure) {
        const MaybeReal value = figure->update(Snapshot());
        return value ? plain(std::round(*value * 1e6) / 1e6) : value.lacks_bar() ? "no bar" : "-";
    };
    book->update(btc, flat(100));
    EXPECT_EQ(news(earned) + news(closed) + news(read_rarely), "---");
    book->apply(filled(btc, 10, 100));
    for (const double price : {150, 50}) book->update(btc, flat(price), false);
    EXPECT_EQ(book->equity(), 1000) << "of its last bar";
    EXPECT_EQ(news(earned), "no bar");
    book->set_capital(1000);
    book->update(btc, flat(60));
    EXPECT_EQ(news(earned), "-0.45") << "half of it is lost before more is given, and then a tenth is earned";
    EXPECT_EQ(news(earned), "no bar");
    EXPECT_EQ(book->equity_peak(), 2000) << "the highest hour is none of its bars";

    book->apply(filled(btc, -10, 60));
    std::string told;
    for (int day = 0; day < 3; ++day) {
        book->update(btc, flat(60));
        told += news(closed) + " ";
    }
    EXPECT_EQ(told, "-400 - - ");
    for (const double units : {10, -10}) {
        book->apply(filled(btc, units, 60 - units));
        book->update(btc, flat(60));
    }
    EXPECT_EQ(news(read_rarely), "-200") << "both trades together: 200 were earned with the second";
    EXPECT_EQ(news(read_rarely), "no bar");
}

TEST(Book, TellsWhatItHolds) {
    Book book(100);
    for (const Symbol& symbol : {eth, sol, btc}) book.apply(filled(symbol, -2, 1));
    book.apply(filled(sol, 2 - 5e-9, 1));
    std::string held;
    for (const auto& [symbol, units] : book.owned_positions()) held += fill("{} {};", symbol.str(), units);
    EXPECT_EQ(held, "BTC -2;ETH -2;");
}

TEST(Book, IsLoadedWholeOrNotAtAll) {
    Joint book(Book(100));
    book->apply(filled(btc, 1, 10));
    const Json saved = book.save();
    EXPECT_EQ(book.load(*parse_json(R"({"initial_equity":1,"cash":1})")).error().text(),
              "book: missing field `legs`");
    EXPECT_EQ(book.save(), saved);
    Joint other(Book(7));
    ASSERT_TRUE(other.load(saved));
    EXPECT_EQ(other.save(), saved);
    other.clear();
    EXPECT_EQ(other->equity(), 100) << "the saved one opened with as much";
}

}  // namespace
}  // namespace torvex
