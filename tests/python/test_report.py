"""What a run leaves behind, as Python sees it and pickles it."""

import math
import pickle

import numpy
import pytest
import torvex
from helpers import raises
from torvex import Candle, Fill, Order, PaperWallet, RunReport, load_spec

BUY = Order("BTC", "buy", 1, 100, id=4, commission=0.5, requested_units=2)


def test_a_report_made_by_hand():
    report = RunReport([100, 101.5], 100)
    assert repr(report) == "RunReport(bars=2, fills=0, rejections=0, initial_equity=100, ruin_bar=None)"
    assert (report.equity_curve, report.fills, report.rejections) == ([100.0, 101.5], [], [])
    assert (report.attribution, report.carry_coverage, report.materially_fitted) == (None, None, None)

    report = RunReport(numpy.array([100.0]), -5, fills=(Fill(3, BUY),), ruin_bar=10)
    assert report.ruin_bar == 10 and repr(report).endswith("initial_equity=-5, ruin_bar=Some(10))")
    assert repr(report.fills[0].order) == repr(BUY) and report.fills[0] is not report.fills[0]


def test_the_equity_array_is_the_callers_own():
    report = RunReport([1, math.nan, 3], 1)
    array = report.equity_array
    array[0] = 7
    assert array.dtype == numpy.float64 and math.isnan(array[1])
    assert report.equity_array[0] == report.equity_curve[0] == 1
    assert RunReport([], 1).equity_array.shape == (0,)


def test_refused_reports():
    with raises(TypeError, "Can't extract `str` to `Vec`", note="equity_curve"):
        RunReport("12", 1)
    with raises(TypeError, "'Order' object is not an instance of 'Fill'", note="fills"):
        RunReport([1], 1, fills=[BUY])
    with pytest.raises(OverflowError):
        RunReport([1], 1, ruin_bar=-1)
    with raises(TypeError, "'str' object is not an instance of 'Order'", note="order"):
        Fill(0, "BTC")
    with raises(TypeError, "cannot create 'torvex.Rejected' instances"):
        torvex.Rejected()


def test_fills():
    fill = Fill(bar=0, order=Order("BTC", "buy", 1, 100))
    assert repr(fill) == "Fill(bar=0, order=Order(symbol='BTC', side='buy', units=1, price=100, kind='market'))"
    again = pickle.loads(pickle.dumps(Fill(3, BUY)))
    assert again.bar == 3 and repr(again.order) == repr(BUY)


def test_materially_fitted():
    sizes = [(0.5, 1.0), (0.98, 1.0), (0.99, 1.0), (1.0, None), (0.0, 0.0)]
    fills = [Fill(0, Order("BTC", "buy", units, 1, requested_units=wanted)) for units, wanted in sizes]
    assert RunReport([], 1, fills=fills).materially_fitted == (2, 0.5)


def portfolio_report():
    """A report as a portfolio's run leaves it, from the values that its pickle holds."""
    refusal = (5, 7, "BTC", "insufficient funds for this buy", "stop")
    children = (["a", "b"], [(1, 0, BUY, True)], [60.0, 40.0, 61.0, 42.0], [0.0, 0.0, 3.0, -3.0])
    details = ([refusal], children, (8, 6), [("ETH", -2.0, 30.0)])
    return torvex._rebuild_run_report([100, 103], 100, [Fill(0, BUY)], None, details)


def test_refusals():
    (refused,) = portfolio_report().rejections
    assert repr(refused) == "Rejected(bar=5, symbol='BTC', error='insufficient funds for this buy', kind='stop')"
    assert refused.id == 7
    with pytest.raises(TypeError):
        pickle.dumps(refused)


def test_attribution():
    attribution = portfolio_report().attribution
    assert repr(attribution) == "Attribution(children=[a, b], bars=2, fills=1)"
    assert (attribution.child_count, attribution.equity) == (2, [[60.0, 40.0], [61.0, 42.0]])
    assert attribution.moved == [[0.0, 0.0], [3.0, -3.0]]
    assert attribution.child_equity(1) == [40.0, 42.0]
    with raises(IndexError, "child index 2 out of range (portfolio has 2 children)"):
        attribution.child_equity(2)
    (fill,) = attribution.fills
    assert (fill.child, fill.bar, fill.crossed, repr(fill.order)) == (1, 0, True, repr(BUY))
    order = "Order(symbol='BTC', side='buy', units=1, price=100)"
    assert repr(fill) == f"ChildFill(child=1, bar=0, crossed=True, order={order})"


def test_reports_pickle_whole():
    report = portfolio_report()
    again = pickle.loads(pickle.dumps(report))
    assert again.carry_coverage == report.carry_coverage == (8, 6)
    assert pickle.dumps(again) == pickle.dumps(report)  # all of it, whether or not Python can read it


def test_older_pickles():
    report = torvex._rebuild_run_report([1.0], 1.0, None, 3)
    assert (report.ruin_bar, report.rejections, report.attribution) == (3, [], None)
    report = torvex._rebuild_run_report([1.0], 1.0, None, None, ([], (["a"], [], [1.0]), None, []))
    assert report.attribution.moved == [[0.0]]


def test_each_run_tells_of_its_own_bars_how_many_had_a_carry_rate():
    wallet = PaperWallet(1000.0)
    wallet.set_costs_for("A", {"carry": {"funding": {"column": "funding_rate"}}})
    for _ in range(2):
        report = load_spec("!buy_and_hold {root: A}").run(wallet, [{"A": Candle(9, 9, 9, 9, 1)}] * 5)
        assert report.carry_coverage == (3, 0)
        wallet.reset()
