"""Strategies of several symbols: pairs, one rule for many, and baskets."""

import pytest
from helpers import raises
from samples import CANDLES, FRAME, SCHEMA
from torvex import Atom, BasketStrategy, Candle, MultiAssetStrategy, OverlayInfo, PairsStrategy, PaperWallet, Portfolio, Strategy
from torvex import close, day, every, everything, identity, load_spec, monthly, never, pick, quantile, sma, threshold, top_bottom, value


def bars(**prices):
    """One dict of candles a bar; a symbol without a price on it is absent."""
    candles = {price: Candle(price, price, price, price, 1) for row in prices.values() for price in row if price}
    return [{name: candles[price] for name, price in zip(prices, row) if price} for row in zip(*prices.values())]


def trades(strategy, snapshots):
    """(bar, symbol, signed units) of each fill, on an account of 1000."""
    report = strategy.run(PaperWallet(1000.0), snapshots)
    signs = {"buy": 1, "sell": -1}
    return [(fill.bar, fill.order.symbol, signs[fill.order.side] * round(fill.order.units, 6)) for fill in report.fills]


# --- pairs ---

SPREAD = close(pick("A")) - close(pick("B"))
PAIR = PairsStrategy("A", "B")
# The spread:       0   5    5    0   -5  -5  0    0
APART = bars(A=[100, 105, 105, 100, 95, 95, 100, 100], B=[100] * 8)
LONG = [(2, "B", -5), (2, "A", 4.761905)]
SHORT = [(5, "A", -5.263158), (5, "B", 5)]


def closed(bar, legs):
    return [(bar, symbol, -units) for _, symbol, units in legs]


@pytest.mark.parametrize(
    "strategy, expected",
    [
        (PAIR, []),
        (PAIR.on(SPREAD > 4, SPREAD < 4), LONG + closed(4, LONG)),
        (PAIR.on(SPREAD > 4, SPREAD < 4).long_spread_on(SPREAD > 4), LONG),
        (PAIR.short_spread_on(SPREAD < -4, SPREAD > -4), SHORT + closed(7, SHORT)),
        (PAIR.on(SPREAD > 4).long_spread_stop_loss(value(1)), LONG + closed(4, LONG)),
        (PAIR.on(SPREAD > 4).spread_stop_loss(value(-1)), LONG + closed(5, LONG)),
        (PAIR.on(SPREAD > 4).spread_take_profit(value(5)), LONG + closed(3, LONG)),
        (PAIR.short_spread_on(SPREAD < -4).short_spread_stop_loss(value(-1)), SHORT + closed(7, SHORT)),
        (PAIR.short_spread_on(SPREAD < -4).short_spread_take_profit(value(-5)), SHORT + closed(6, SHORT)),
        (PAIR.on(SPREAD > 4).position_sizing(value(0.5)), [(2, "B", -2.5), (2, "A", 2.380952)]),
    ],
)
def test_pairs(strategy, expected):
    assert sorted(trades(strategy, APART)) == sorted(expected)


@pytest.mark.parametrize(
    "right, expected",
    [
        ([100, 100, 100, 0, 0, 0, 0], []),  # gone from the day of the entry on
        ([100, 100, 0, 0, 0, 0, 0], []),
        ([0, 0, 0, 0, 0, 100, 100], []),  # not listed yet
        ([100, 100, 0, 0, 100, 100, 100], [(4, "A", 10), (4, "B", -5)]),  # at rest
        ([100, 100, 100, 1, 100, 100, 100], [(4, "A", 10), (4, "B", -5)]),  # opens at no price of its day
    ],
)
@pytest.mark.filterwarnings("ignore:bar 3 of B opens at 1")
def test_the_legs_of_a_pair_are_opened_together(right, expected):
    legs = bars(A=[90, 90, 110, 110, 50, 50, 50], B=right)
    if right[3] == 1:
        legs[3]["B"] = Candle(1, 100, 100, 100, 1)
    pair = PAIR.on(close(pick("A")).crosses_above(value(100)))
    assert sorted(trades(pair, legs)) == expected
    portfolio = Portfolio().add("pair", pair).add("idle", PAIR.on(close(pick("A")) < value(0)))
    halved = [(bar, symbol, units / 2) for bar, symbol, units in expected]
    assert sorted(trades(portfolio, legs)) == halved


def test_legs_that_come_by_turns_are_opened_one_after_the_other():
    rows = [{symbol: Candle(100, 100, 100, 100, 1)} for symbol in "ABABABAB"]
    assert trades(load_spec("{left: A, right: B, long_spread: {enter: true}}"), rows) == [(2, "A", 5), (3, "B", -5)]


@pytest.mark.parametrize("document", ["{root: A, long: SIDE}", "{universe: !any_of [A], long: SIDE}"])
@pytest.mark.parametrize("equity", ["equity", "!mul {lhs: 1, rhs: equity}"])
def test_rules_read_the_book_of_their_own_bar(document, equity):
    side = f"{{enter: !every 9, exit: !lt {{lhs: {equity}, rhs: 950}}}}"
    falling = bars(A=[100] * 10 + [90, 80, 80])
    assert trades(load_spec(document.replace("SIDE", side)), falling) == [(9, "A", 10), (11, "A", -10)]


# --- orders that wait ---

UP, DOWN = (f"!crosses_{way} {{lhs: !close {{source: !pick {{symbol: COIN}}}}, rhs: 100}}" for way in ("above", "below"))
RISES, FALLS = f"{{enter: {UP}, exit: {DOWN}}}", f"{{enter: {DOWN}, exit: {UP}}}"


@pytest.mark.parametrize(
    "document",
    [
        "{root: STOCK, long: RISES, short: FALLS}",
        "{universe: !any_of [STOCK], long: RISES, short: FALLS}",
        "{left: STOCK, right: BOND, long_spread: RISES, short_spread: FALLS}",
        "{children: [{strategy: {root: STOCK, long: RISES, short: FALLS}}]}",
        "{children: [{strategy: {left: STOCK, right: BOND, long_spread: RISES, short_spread: FALLS}}, {strategy: {root: STOCK, long: RISES}}]}",
        "{children: [{strategy: {root: STOCK, long: RISES, short: FALLS}}, {strategy: {root: STOCK, long: RISES, sizing: 0.5}}]}",
    ],
)
def test_a_rule_takes_back_an_order_that_waits_for_its_symbol(document):
    """The stock and the bond rest on the fifth and the sixth day, when the coin still trades."""

    def traded(sides, coin):
        rules = document.replace("RISES", RISES).replace("FALLS", FALLS if sides == 2 else "{enter: false}")
        resting = [100] * 4 + [0] * 2 + [100] * 2
        fills = trades(load_spec(rules), bars(COIN=coin, STOCK=resting, BOND=resting))
        return [(bar, units > 0) for bar, symbol, units in fills if symbol == "STOCK"]

    stays, leaves = [90, 110, 110, 90, 110, 110, 110, 110], [90, 90, 90, 110, 90, 90, 90, 90]
    assert traded(2, stays) == traded(1, stays) == [(2, True)]
    assert traded(2, leaves) == [(6, False)] and traded(1, leaves) == []


# --- one rule for many ---


def rises(symbol):
    return close(pick(symbol)) > sma(close(pick(symbol)), 5)


def falls(symbol):
    return close(pick(symbol)) < sma(close(pick(symbol)), 5)


EACH = MultiAssetStrategy().long_on(rises, falls).position_sizing(lambda symbol: value(0.4))


def test_a_symbol_alone_trades_as_by_a_strategy_of_its_own():
    alone = Strategy("A").long_on(rises("A"), falls("A")).position_sizing(value(0.4)).rebalance_on(every(7))
    expected = alone.run(PaperWallet(1000.0), FRAME)
    report = EACH.rebalance_on(every(7)).run(PaperWallet(1000.0), [{"A": candle} for candle in CANDLES])
    assert report.equity_curve == expected.equity_curve
    assert len(report.fills) == len(expected.fills) > 50


def test_rules_are_made_once_for_each_symbol():
    made = []

    def rule(name, handle):
        return lambda symbol: made.append(name + symbol) or handle

    strategy = MultiAssetStrategy().position_sizing(rule("size ", value(0.1)))
    strategy = strategy.short_on(rule("short ", never()), rule("cover ", never())).long_on(rule("long ", ~never()))
    assert trades(strategy, bars(B=[100] * 5, A=[0, 0, 50, 50, 50])) == [(1, "B", 1), (3, "A", 2)]
    assert made == [kind + symbol for symbol in "BA" for kind in ("long ", "short ", "cover ", "size ")]


# --- baskets ---

SCORES = {"A": 4, "B": 3, "C": 2, "D": 1}
BASKET = BasketStrategy().scored_by(lambda symbol: value(SCORES[symbol])).sized_by(lambda symbol: value(0.1))


def held(basket):
    """The units that a basket buys first, on bars at 100 with an account of 1000."""
    flat = bars(A=[100] * 3, B=[100] * 3, C=[100] * 3, D=[100] * 3)
    return {symbol: units for _, symbol, units in trades(basket, flat)}


@pytest.mark.parametrize(
    "basket, expected",
    [
        (BASKET, {}),
        (BASKET.top_bottom(1, 1), {"A": 1, "D": -1}),
        (BASKET.top_bottom(9, 0), {"A": 1, "B": 1, "C": 1, "D": 1}),
        (BASKET.threshold(3, 1), {"A": 0.5, "B": 0.5, "D": -1}),
        (BASKET.threshold(3, 1).balance_sides(False), {"A": 1, "B": 1, "D": -1}),
        (BASKET.threshold(3, 1).balance_sides(False).balance_sides(), {"A": 0.5, "B": 0.5, "D": -1}),
        (BASKET.threshold(float("nan"), 2), {"C": -1, "D": -1}),
        (BASKET.quantile(0.25, 0.3), {"A": 1, "C": -0.5, "D": -0.5}),
        (BASKET.quantile(1.5, 0), {"A": 1, "B": 1, "C": 1, "D": 1}),
        (BASKET.selection(everything()), {"A": 1, "B": 1, "C": 1, "D": 1}),
        (BASKET.selection(top_bottom(2, 0, of=threshold(4, 0))), {"A": 1}),
        (BASKET.threshold(4, 0).top_bottom(2, 0), {"A": 1, "B": 1}),  # the later rule alone counts
        (BASKET.top_bottom(1, 1, of=quantile(0.5, 0.5)).any_of(["B", "C"]), {"B": 1, "C": -1}),
        (BASKET.top_bottom(1, 1).all_of(["B"]).all_of([]), {}),
        (BASKET.top_bottom(1, 1).sized_by(lambda symbol: value(0)), {}),
        (BASKET.top_bottom(1, 1).rebalance_on(never()), {}),
    ],
)
def test_what_a_basket_holds(basket, expected):
    assert held(basket) == expected


# --- which bars a rule reads ---

IN_TURN = bars(A=[101, 0, 102, 0, 103, 0], B=[0, 99, 0, 98, 0, 97])


def test_a_rule_without_a_series_reads_its_own_symbol():
    above = MultiAssetStrategy().long_on(lambda symbol: close() > 100).position_sizing(lambda symbol: value(0.1))
    assert {symbol for _, symbol, _ in trades(above, IN_TURN)} == {"A"}


def test_a_symbol_stays_in_a_basket_on_bars_that_lack_it():
    quoted = BASKET.scored_by(lambda symbol: close(pick(symbol))).top_bottom(9, 0)
    one_after_another = bars(A=[100, 100, 100, 0, 100, 100], B=[100, 100, 100, 100, 0, 100])
    assert [(bar, symbol) for bar, symbol, _ in trades(quoted, one_after_another)] == [(1, "A"), (1, "B")]


def test_an_order_waits_over_a_row_without_prices():
    leaves = Strategy("A").long_on(close() > 99, close().eq(95))
    closes = [100, 100, 95, float("nan"), 90, 50]
    rows = dict.fromkeys(("open", "high", "low", "close"), closes) | {"volume": [1] * 6}
    assert trades(leaves, rows) == [(1, "A", 10), (4, "A", -10)]


def test_rows_without_prices_are_passed_over():
    """As a frame has them that was joined to another: the rule trades as if they were not there."""
    average = sma(close(), 3)
    rule = Strategy("A").long_on(close() > average, close() < average)
    closes = [10, 9, 8, 9, 10, 11, 10, 8, 7, 8, 9, 10]
    gappy = [price for pair in zip(closes, [float("nan")] * len(closes)) for price in pair]
    expected = [(2 * bar, symbol, units) for bar, symbol, units in trades(rule, {"close": closes})]
    assert trades(rule, {"close": gappy}) == expected != []


def test_a_bar_without_prices_steps_no_rule():
    rising = BASKET.scored_by(lambda symbol: close().diff()).top_bottom(1, 0)
    snapshots = bars(A=[100, 101, 102])
    snapshots[1:1] = [{"A": Atom(None, OverlayInfo(SCHEMA, [0.5, True, "calm"]))}]
    assert trades(rising, snapshots) == trades(rising, [snapshots[0], {}, *snapshots[2:]]) != []


def test_a_rule_without_a_series_stops_on_a_bar_with_several():
    with raises(ValueError, 'this bar carries 2 priceable series'):
        MultiAssetStrategy().long_on(lambda symbol: close() > 1).run(PaperWallet(1.0), APART)


def test_gates_that_read_no_bar_count_all_of_them():
    """Two symbols quote on each bar of the first data, and by turns in the second."""
    late = BASKET.top_bottom(1, 0).rebalance_on(every(4))
    assert trades(late, bars(A=[100] * 6, B=[100] * 6)) == [(4, "A", 1)]
    assert trades(late, bars(A=[100, 0] * 3, B=[0, 100] * 3)) == [(5, "B", 1)]
    pair = PAIR.on(SPREAD > 4).position_sizing(value(0.5)).rebalance_on(every(6))
    assert [bar for bar, _, _ in trades(pair, APART)] == [2, 2, 6, 6]


@pytest.mark.filterwarnings("ignore:nothing was traded")
def test_a_month_begins_whoever_trades_on_its_first_day():
    """A gate that names no symbol goes by the time of the bars, and not by the days of one of them."""
    days = [
        {name: Atom(Candle(*[10] * 5), time=day * 86_400_000) for name in ("A", "B") if name == "B" or day < 25}
        for day in range(40)
    ]
    best = BASKET.top_bottom(1, 0)
    assert [(bar, symbol) for bar, symbol, _ in trades(best.rebalance_on(monthly()), days)] == [(32, "B")]
    assert trades(best.rebalance_on(monthly(pick("A"))), days) == []


def test_gates_read_the_times_of_snapshots():
    hours = [{"A": Atom(candle, time=hour * 3_600_000)} for hour, candle in enumerate(CANDLES[:49])]
    daily = BASKET.top_bottom(1, 0).rebalance_on(day(pick("A")).changed())
    assert [bar for bar, _, _ in trades(daily, hours)] == [25]


# --- refusals ---

FACTORY = (
    "{0}() takes a per-symbol factory — a callable `sym -> {1}` — but got {2}. Each symbol needs its own chain, rooted "
    "on that symbol, so the argument has to be a function of the symbol: `.{0}(lambda sym: rsi(close(pick(sym)), 14))`."
)
UNNAMED = "a pairs strategy privileges neither leg, so this {} has no series to read: it is candle-rooted and the bar"


@pytest.mark.parametrize(
    "call, error, text, note",
    [
        (lambda: PairsStrategy("A"), TypeError, "missing 1 required positional argument: 'right'", None),
        (lambda: PAIR.on(SPREAD > 1, close() > 1), ValueError, UNNAMED.format("signal"), None),
        (lambda: PAIR.rebalance_on(day().changed()), ValueError, UNNAMED.format("signal"), None),
        (lambda: PAIR.position_sizing(close()), ValueError, UNNAMED.format("source"), None),
        (lambda: PAIR.spread_stop_loss(identity()), ValueError, "a sizing source must be candle- or snapshot-", None),
        (lambda: PAIR.spread_stop_loss(2.0), TypeError, "'float' object is not an instance of 'Indicator'", "level"),
        (lambda: EACH.long_on(5, 6), TypeError, FACTORY.format("long_on", "Signal", "int"), None),
        (lambda: EACH.short_on(rises, rises("A")), TypeError, FACTORY.format("short_on", "Signal", "Signal"), None),
        (lambda: EACH.position_sizing(0.5), TypeError, FACTORY.format("position_sizing", "Indicator", "float"), None),
        (lambda: BASKET.scored_by(None), TypeError, FACTORY.format("scored_by", "Indicator", "NoneType"), None),
        (lambda: BASKET.sized_by(1), TypeError, FACTORY.format("sized_by", "Indicator", "int"), None),
        (lambda: BASKET.rebalance_on(identity() > 1), ValueError, "a strategy signal must be candle- or snapsh", None),
        (lambda: BASKET.all_of("BTC"), TypeError, "Can't extract `str` to `Vec`", "symbols"),
        (lambda: EACH.any_of(["BTC", 5]), TypeError, "'int' object is not an instance of 'str'", "symbols"),
        (lambda: BASKET.balance_sides(1), TypeError, "'int' object is not an instance of 'bool'", "balance"),
        (lambda: BASKET.selection(None), TypeError, "'None' is not an instance of 'Selection'", "rule"),
        (lambda: top_bottom(1, 2.0), TypeError, "", "shorts"),
        (lambda: top_bottom(-1, 2), OverflowError, "", "longs"),
        (lambda: threshold("a", 1), TypeError, "", "long_min"),
        (lambda: quantile(0.2, 0.2, of=5), TypeError, "'int' object is not an instance of 'Selection'", "of"),
        (lambda: PAIR.run(5, 5), TypeError, "snapshot-rooted feed(): expected an iterable of Snapshot (or d", None),
        (lambda: EACH.run(5, FRAME), TypeError, "this indicator consumes a Snapshot; pass a Snapshot or a di", None),
        (lambda: BASKET.run(5, []), TypeError, "wallet must be a PaperWallet, an OkxWallet, a CoinbaseW", None),
        (lambda: BASKET.run(PaperWallet(0), []), ValueError, "initial_equity must be strictly positive", None),
    ],
)
def test_refusals(call, error, text, note):
    with raises(error, text, note):
        call()


@pytest.mark.parametrize(
    "strategy, text, cause",
    [
        (EACH.long_on(lambda _: [][0]), "signal factory raised for symbol 'A': IndexError: list index out", IndexError),
        (EACH.long_on(lambda _: None), "signal factory for symbol 'A' must return a torvex.Signal", None),
        (EACH.long_on(lambda _: identity() > 1), "signal factory for symbol 'A': ValueError: a strat", ValueError),
        (BASKET.sized_by(rises), "source factory for symbol 'A' must return a torvex.Indicator", None),
        (BASKET.scored_by(lambda _: identity()), "source factory for symbol 'A': ValueError: a sizing", ValueError),
        (BASKET.all_of(["A", "Z"]), "BasketStrategy: the installed strict universe requires every listed", None),
        (EACH.all_of(["Z"]), "MultiAssetStrategy: the installed strict universe requires every listed", None),
    ],
)
def test_what_ends_a_run(strategy, text, cause):
    with pytest.raises(ValueError) as caught:
        strategy.run(PaperWallet(1000.0), APART)
    assert str(caught.value).startswith(text)
    assert type(caught.value.__cause__) is (cause or type(None))


def test_a_run_says_which_symbol_its_bar_lacks():
    bar = {"A": Atom(Candle(1, 1, 1, 1, 1), time=0)}
    with pytest.raises(ValueError, match="strict universe") as caught:
        BASKET.all_of(["A", "Z"]).run(PaperWallet(1000.0), [bar])
    assert caught.value.__notes__ == ["the bar of 1970-01-01T00:00:00Z lacks `Z`"]
