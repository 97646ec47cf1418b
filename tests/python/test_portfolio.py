"""Portfolios: several strategies on one account."""

import pytest
from helpers import raises
from samples import CANDLES, FRAME, OTHER_CANDLES, OTHER_FRAME
from torvex import BasketStrategy, Candle, MultiAssetStrategy, PairsStrategy, PaperWallet, Portfolio, Strategy
from torvex import buy_and_hold, close, every, identity, ma_crossover, pick, sma, value

BARS = [{"A": candle, "B": other} for candle, other in zip(CANDLES, OTHER_CANDLES)]


def rises(symbol):
    return close(pick(symbol)) > sma(close(pick(symbol)), 5)


def falls(symbol):
    return ~rises(symbol)


TREND = Strategy("A").long_on(rises("A"), falls("A")).rebalance_on(every(7))
CHILDREN = {
    "one": TREND,
    "preset": ma_crossover("B", 3, 9),
    "pair": PairsStrategy("A", "B").on(rises("A"), falls("A")),
    "each": MultiAssetStrategy().long_on(rises, falls).position_sizing(lambda symbol: value(0.4)),
    "basket": BasketStrategy().scored_by(lambda symbol: close(pick(symbol))).sized_by(lambda symbol: value(0.3))
    .top_bottom(1, 1).rebalance_on(every(5)),
}  # fmt: skip


def portfolio_of(children):
    portfolio = Portfolio()
    for name, child in children.items():
        portfolio = portfolio.add(name, child)
    return portfolio


def trades(report):
    return [
        (fill.bar, fill.order.symbol, fill.order.side, round(fill.order.units, 6), round(fill.order.price, 6))
        for fill in report.fills
    ]


@pytest.mark.parametrize("name", CHILDREN)
def test_an_only_child_trades_as_it_would_alone(name):
    frames = {"one": FRAME, "preset": OTHER_FRAME}  # a strategy of one symbol runs on a frame
    alone = CHILDREN[name].run(PaperWallet(1000.0), frames.get(name, BARS))
    report = Portfolio().add(name, CHILDREN[name]).run(PaperWallet(1000.0), BARS)
    assert trades(report) == trades(alone) != []
    assert report.equity_curve == pytest.approx(alone.equity_curve)


def test_a_child_that_only_holds_invests_nothing_that_it_is_given():
    bars = [{"A": Candle(*[100 + day] * 4, 1), "B": Candle(*[100] * 4, 1)} for day in range(30)]

    def invested(child):
        portfolio = Portfolio().add("A", buy_and_hold("A")).add("B", child).rebalance_on(every(10))
        report = portfolio.run(PaperWallet(1000.0), bars)
        units = sum(fill.order.signed_units for fill in report.attribution.fills if fill.child == 1)
        return units * 100 / report.attribution.child_equity(1)[-1]

    assert invested(buy_and_hold("B")) < 0.95
    assert invested(buy_and_hold("B").rebalance_on(every(3))) == pytest.approx(1, rel=1e-3)


def test_children_share_the_account():
    portfolio = portfolio_of(CHILDREN).weights([3, 1, 1, 1, 2]).rebalance_on(every(20))
    report = portfolio.rebalance_policy("largest_first").run(PaperWallet(8000.0), BARS)
    children = report.attribution
    assert children.names == list(CHILDREN)
    assert children.equity[0] == [3000, 1000, 1000, 1000, 2000]
    assert [sum(row) for row in children.equity] == pytest.approx(report.equity_curve)
    assert {fill.child for fill in children.fills} == set(range(5))

    again = portfolio.rebalance_policy("largest_first").run(PaperWallet(8000.0), BARS)
    assert again.equity_curve == report.equity_curve


def test_methods_give_changed_copies_and_texts_are_no_weights():
    empty = Portfolio()
    both = empty.add("trend", TREND).add("again", TREND)
    assert (repr(empty), repr(both)) == ("Portfolio(children=[])", "Portfolio(children=[trend, again])")
    with raises(TypeError, "Can't extract `str` to `Vec`", "weights"):
        both.weights("12")


@pytest.mark.parametrize(
    "call, error, message",
    [
        (lambda one: one.add("one", one), ValueError, "Portfolio.add: duplicate child name `one`"),
        (lambda one: one.add("two", one), ValueError, "Portfolio.add: a Portfolio cannot be a child of a Portfolio"),
        (lambda one: one.add("two", 2), ValueError, "Portfolio.add: strategy must be a Strategy, PairsStrategy, "),
        (lambda one: one.weights([1, -2]), ValueError, "Portfolio.weights: weights must be non-negative"),
        (lambda one: one.weights([float("nan")]), ValueError, "Portfolio.weights: weights must be non-negative"),
        (lambda one: one.weights([float("inf")]), ValueError, "Portfolio.weights: weights must be non-negative"),
        (lambda one: one.rebalance_on(identity() > 0), ValueError, "a strategy signal must be candle- or snapshot-"),
        (lambda one: one.rebalance_policy("Proportional"), ValueError,
         "Portfolio.rebalance_policy: expected 'proportional' or 'largest_first', got 'Proportional'"),
        (lambda one: Portfolio().run(None, BARS), TypeError, "wallet must be a PaperWallet"),
        (lambda one: one.run(None, [1]), TypeError, ""),
        (lambda one: Portfolio().run(PaperWallet(1.0), BARS), ValueError,
         "Portfolio.run: add at least one child strategy first"),
        (lambda one: one.weights([1, 2]).run(PaperWallet(1.0), BARS), ValueError,
         "Portfolio.weights: 2 weights for 1 children"),
        (lambda one: one.weights([0]).run(PaperWallet(1.0), BARS), ValueError,
         "Portfolio.weights: weights must not sum to zero"),
        (lambda one: one.run(PaperWallet(0.0), BARS), ValueError,
         "PortfolioBuilder::with_initial_equity: equity must be strictly positive"),
        (lambda one: one.add("two", TREND).weights([1, 0]).run(PaperWallet(1.0), BARS), ValueError,
         "initial_equity must be strictly positive"),
    ],
)  # fmt: skip
def test_refusals(call, error, message):
    with raises(error, message):
        call(Portfolio().add("one", TREND))
