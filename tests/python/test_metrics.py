"""torvex.metrics and the document of a run, against numpy and against trades worked out by hand."""

import copy
import math
import pickle
from statistics import NormalDist

import numpy
import pandas
import pytest
import torvex
from helpers import raises
from torvex import Fill, Order, RunReport, evaluate_report, metrics

RETURNS = numpy.random.default_rng(3).normal(0.001, 0.01, 501)
CURVE = 100 * numpy.cumprod(1 + RETURNS)


def near(value):
    return pytest.approx(value, rel=1e-12)


def fills(*rows):
    """(bar, symbol, signed units, price), one for each fill."""
    return [
        Fill(bar, Order(symbol, "buy" if units > 0 else "sell", abs(units), price))
        for bar, symbol, units, price in rows
    ]


def trades(*pnls):
    rebuild = metrics._rebuild_trade
    return [rebuild(bar, bar + 2, "buy", 1, 100, 100 + pnl, pnl, pnl / 100) for bar, pnl in enumerate(pnls)]


# --- returns ---


def moment(power):
    return ((RETURNS - RETURNS.mean()) ** power).mean()


SHORTFALL = numpy.minimum(RETURNS - 0.05 / 252, 0)
OF_RETURNS = {
    "mean_return": ((), RETURNS.mean()),
    "median_return": ((), numpy.median(RETURNS)),
    "stddev_return": ((), RETURNS.std(ddof=1)),
    "best_return": ((), RETURNS.max()),
    "worst_return": ((), RETURNS.min()),
    "positive_bars_ratio": ((), (RETURNS > 0).mean()),
    "skewness": ((), moment(3) / moment(2) ** 1.5),
    "kurtosis": ((), moment(4) / moment(2) ** 2 - 3),
    "value_at_risk": ((0.95,), -numpy.quantile(RETURNS, 0.05)),
    "conditional_value_at_risk": ((0.95,), -numpy.sort(RETURNS)[:26].mean()),
    "tail_ratio": ((), abs(numpy.quantile(RETURNS, 0.95) / numpy.quantile(RETURNS, 0.05))),
    "annualized_return": ((252,), RETURNS.mean() * 252),
    "annualized_volatility": ((252,), RETURNS.std(ddof=1) * math.sqrt(252)),
    "sharpe": ((0.05, 252), (RETURNS.mean() * 252 - 0.05) / RETURNS.std(ddof=1) / math.sqrt(252)),
    "sortino": ((0.05, 252), (RETURNS.mean() * 252 - 0.05) / math.sqrt((SHORTFALL**2).mean() * 252)),
    "omega": ((0.002,), numpy.maximum(RETURNS - 0.002, 0).sum() / numpy.maximum(0.002 - RETURNS, 0).sum()),
}


@pytest.mark.parametrize("name", OF_RETURNS)
def test_returns(name):
    arguments, expected = OF_RETURNS[name]
    function = getattr(metrics, name)
    for series in (RETURNS, RETURNS.tolist(), pandas.Series(RETURNS)):
        assert function(series, *arguments) == pytest.approx(expected, rel=1e-10)


@pytest.mark.parametrize("name", OF_RETURNS)
def test_few_returns(name):
    """Undefined is None, and never NaN or a number that rounding made."""
    arguments = OF_RETURNS[name][0]
    function = getattr(metrics, name)
    plain = name not in ("skewness", "kurtosis", "tail_ratio", "sharpe", "sortino", "omega")
    assert function([], *arguments) == (0.0 if plain else None)
    if name in ("stddev_return", "annualized_volatility", "skewness", "kurtosis", "sharpe"):
        for equal in ([0.25], [0.1] * 3):
            assert function(equal, *arguments) == (0.0 if plain else None)


def test_steady_growth_does_not_vary():
    """An account that grows by the same share each bar differs from it by roundings alone."""
    returns = metrics.per_bar_returns(100 * 1.001 ** numpy.arange(1, 500), 100)
    assert len(set(returns)) > 1
    assert metrics.sharpe(returns, 0, 252) is metrics.skewness(returns) is None
    assert metrics.sharpe([0.001, 0.001 + 1e-12] * 9, 0, 252) > 1e9


def test_roundings_are_no_losses():
    """In a market that never falls, an equity is still a rounding lower now and then."""
    document = evaluate_report(RunReport([100, math.nextafter(100, 0), 101, 102], 100))
    assert document["drawdown"]["count"] == 0
    assert document["risk_adjusted"].keys() == {"sharpe", "probabilistic_sharpe", "ulcer_index"}


def test_ranks_near_a_whole_number():
    """1 - 0.95 is a little more than 0.05, which shows where the rank of 21 values is a whole one."""
    returns = [x / 100 for x in range(-10, 11)]
    assert metrics.conditional_value_at_risk(returns, 0.95) == near(0.095)
    assert metrics.tail_ratio(returns) == near(1)


@pytest.mark.filterwarnings("ignore:the series has NaN")
def test_no_value_makes_a_function_fail():
    for returns in ([math.nan], [0.1, math.nan, 0.2], [math.inf, -math.inf, 0.1]):
        for name, (arguments, _) in OF_RETURNS.items():
            getattr(metrics, name)(returns, *arguments)
    assert metrics.best_return([0.1, math.nan, 0.2]) == 0.2 and math.isnan(metrics.mean_return([0.1, math.nan]))
    assert metrics.omega([0.1, math.nan, -0.1], 0) is None
    for name in ("median_return", "value_at_risk", "conditional_value_at_risk", "tail_ratio"):
        assert math.isnan(getattr(metrics, name)([math.nan, *RETURNS], *OF_RETURNS[name][0])), name
    tiny = [1e-120, 2e-120, 4e-120]  # whose cubes are nothing
    assert metrics.skewness(tiny) is metrics.kurtosis(tiny) is None


# --- Sharpe ratios ---


def test_sharpe_inference():
    stats = 2.0, 0.0, 0.0, 252, 252
    assert metrics.probabilistic_sharpe_from_stats(*stats, 0) == pytest.approx(0.976603, abs=1e-6)
    assert metrics.probabilistic_sharpe_from_stats(*stats, 2) == 0.5
    assert metrics.deflated_sharpe_from_stats(*stats, 10, 0.04) == pytest.approx(0.953043, abs=1e-6)
    assert metrics.probabilistic_sharpe_from_stats(2.0, None, 0.0, 252, 252, 0) is None

    year = 0.05, 252
    stats = metrics.sharpe(RETURNS, *year), metrics.skewness(RETURNS), metrics.kurtosis(RETURNS), len(RETURNS), 252
    assert metrics.probabilistic_sharpe(RETURNS, *year, 1) == metrics.probabilistic_sharpe_from_stats(*stats, 1)
    assert metrics.deflated_sharpe(RETURNS, *year, 9, 0.1) == metrics.deflated_sharpe_from_stats(*stats, 9, 0.1)
    assert metrics.probabilistic_sharpe([0.1] * 3, *year, 0) is None


def test_the_luck_of_many_trials():
    assert metrics.expected_max_sharpe(2, 1.0) == pytest.approx(0.519755, abs=1e-6)
    normal = NormalDist()
    for trials in (100, 10**6, 2**53, 2**64 - 1):
        best, rarer = -normal.inv_cdf(1 / trials), -normal.inv_cdf(1 / (trials * math.e))
        gamma = 0.5772156649015329
        assert metrics.expected_max_sharpe(trials, 4.0) == near(2 * ((1 - gamma) * best + gamma * rarer))
    assert metrics.expected_max_sharpe(1, 1.0) is metrics.expected_max_sharpe(2, math.inf) is None


# --- equity curves ---


def test_growth():
    assert metrics.per_bar_returns(CURVE, 100) == pytest.approx(RETURNS, abs=1e-14)
    assert metrics.per_bar_returns([5, 6], 0) == [0.0, near(0.2)]
    assert metrics.total_return([110, 121], 100) == near(0.21) == metrics.cagr([110, 121], 100, 2)
    assert (metrics.total_return([], 100), metrics.total_return([5], 0)) == (0.0, 0.0)
    assert metrics.cagr([50, 0], 100, 252) == -1.0
    for curve, initial, year in (([50, -1], 100, 252), ([], 100, 252), ([1], 0, 252), ([1], 1, 0)):
        assert metrics.cagr(curve, initial, year) is None


def test_growth_beside_risk():
    peaks = numpy.maximum.accumulate(CURVE)
    below = (CURVE - peaks) / peaks
    growth = (CURVE[-1] / 100) ** (252 / 501) - 1
    ulcer = math.sqrt((below**2).mean())
    assert metrics.ulcer_index(CURVE) == near(ulcer)
    assert metrics.calmar(CURVE, 100, 252) == near(growth / -below.min())
    assert metrics.recovery_factor(CURVE, 100) == near((CURVE[-1] / 100 - 1) / -below.min())
    assert metrics.ulcer_performance_index(CURVE, 100, 0.05, 252) == near((growth - 0.05) / ulcer)
    rising = [1, 2, 3]
    assert metrics.calmar(rising, 1, 1) is metrics.recovery_factor(rising, 1) is None
    assert metrics.ulcer_performance_index(rising, 1, 0, 1) is None


@pytest.mark.filterwarnings("ignore:the series has NaN")
def test_drawdown_segments():
    first, second = metrics.drawdown_segments([100, 90, 80, 100, 120, 110])
    assert repr(first) == (
        "DrawdownSegment(peak_bar=0, trough_bar=2, depth_ratio=0.2, duration_bars=2, underwater_bars=2)"
    )
    assert (second.peak_bar, second.trough_bar, second.depth_ratio) == (4, 5, near(1 / 12))
    assert metrics.drawdown_segments([1, 1, 2]) == []
    # A gap in the data hides nothing of what comes after it.
    (after_gap,) = metrics.drawdown_segments([math.nan, 100, 50, math.nan, 75])
    assert (after_gap.peak_bar, after_gap.depth_ratio, after_gap.underwater_bars) == (1, 0.5, 2)


def test_functions_of_drawdowns():
    segments = metrics.drawdown_segments([100, 90, 80, 100, 120, 90])
    assert (metrics.max_drawdown(segments), metrics.average_drawdown(segments)) == (0.25, 0.225)
    assert (metrics.max_drawdown_duration(segments), metrics.average_drawdown_duration(segments)) == (2, 1.5)
    assert (metrics.drawdown_count(segments), metrics.time_in_drawdown_ratio(segments, 6)) == (2, 0.5)
    assert (metrics.max_drawdown([]), metrics.average_drawdown([])) == (0.0, None)
    assert metrics.time_in_drawdown_ratio(segments, 0) == 0.0


# --- trades ---


def test_what_fills_close():
    (trade,) = metrics.reconstruct_trades(fills((0, "A", 1, 100), (1, "A", 1, 110), (3, "A", -2, 120)))
    assert repr(trade) == (
        "Trade(entry_bar=0, exit_bar=3, side='buy', units=2, entry_price=105, exit_price=120, pnl=30, "
        f"return_ratio={30 / 210})"
    )
    assert trade.bars_held == 3
    assert metrics.reconstruct_trades(fills((0, "A", 1, 100), (1, "B", -1, 100))) == []


def test_an_average_price_is_not_lost_by_a_rounding():
    """Three times 0.1 is a little more than 0.3: such a loss would make a profit factor of 10^17."""
    (trade,) = metrics.reconstruct_trades(fills(*[(bar, "A", 1, 0.1) for bar in range(3)], (3, "A", -3, 0.1)))
    assert trade.entry_price != 0.1 and trade.pnl == trade.return_ratio == 0


def test_partial_exits_keep_the_entry():
    half, rest = metrics.reconstruct_trades(fills((0, "A", 2, 100), (3, "A", -1, 110), (5, "A", -1, 120)))
    assert (half.pnl, rest.pnl, rest.entry_bar, rest.entry_price) == (10, 20, 0, 100)


def test_a_reversal_opens_at_its_own_price():
    long, short = metrics.reconstruct_trades(fills((0, "A", 1, 100), (2, "A", -3, 90), (4, "A", 2, 80)))
    assert (long.side, long.units, long.pnl) == ("buy", 1, -10)
    assert (short.side, short.units, short.pnl, short.entry_bar) == ("sell", 2, 20, 2)


def test_fills_of_nothing_change_nothing():
    traded = [(2, "A", 1, 100), (5, "A", -1, 110)]
    nothing = [(0, "A", 0, 90), (1, "A", 0, 90), traded[0], (3, "A", 0, 90), traded[1]]
    assert repr(metrics.reconstruct_trades(fills(*nothing))) == repr(metrics.reconstruct_trades(fills(*traded)))


def test_exposure_is_that_of_any_symbol():
    opened = (2, "A", 1, 100)
    assert metrics.exposure_ratio(fills(opened, (5, "A", -1, 100)), 10) == 0.3
    assert metrics.exposure_ratio(fills(opened), 10) == 0.8
    assert metrics.exposure_ratio(fills(opened, (2, "B", -1, 100), (6, "A", -1, 100)), 10) == 0.8
    by_symbol = fills((0, "A", 1, 100), (9, "A", -1, 100), (0, "B", 1, 100), (9, "B", -1, 100))
    assert metrics.exposure_ratio(by_symbol, 10) == 0.9
    assert metrics.exposure_ratio(fills(opened), 0) == metrics.exposure_ratio([], 10) == 0.0


PNLS = 4, 2, 0, -3, -1, 3, 1, 2
OF_TRADES = {
    "total_trades": 8, "winning_trades": 5, "losing_trades": 2, "flat_trades": 1, "long_trades": 8, "short_trades": 0,
    "max_consecutive_wins": 3, "max_consecutive_losses": 2, "win_rate": 0.625, "profit_factor": 3.0,
    "payoff_ratio": 1.2, "expectancy": 1.0, "kelly_fraction": 0.3125, "average_win": 2.4, "average_loss": -2.0,
    "largest_win": 4.0, "largest_loss": -3.0, "average_trade_return": 0.01, "average_bars_held": 2.0,
    "min_bars_held": 2, "max_bars_held": 2,
}  # fmt: skip


def test_functions_of_trades():
    found = {name: getattr(metrics, name)(trades(*PNLS)) for name in OF_TRADES}
    assert found == {name: pytest.approx(value) for name, value in OF_TRADES.items()}
    for name in OF_TRADES:
        counts = name.endswith("_trades") or name.startswith("max_consecutive")
        assert getattr(metrics, name)([]) == (0 if counts else None)


def test_trades_that_all_end_alike():
    assert str(metrics.profit_factor(trades(-1, -2))) == "-0.0" and metrics.largest_win(trades(-1)) is None
    for undefined in (metrics.profit_factor, metrics.kelly_fraction, metrics.average_loss):
        assert undefined(trades(1)) is None


def test_trades_and_segments_pickle():
    (trade,), (segment,) = trades(1.5), metrics.drawdown_segments([3, 1])
    for value in (trade, segment):
        assert repr(pickle.loads(pickle.dumps(value))) == repr(copy.deepcopy(value)) == repr(value)
        assert type(value).__module__ == "torvex.metrics"
    assert metrics._rebuild_trade(0, 1, "SHORT", 1, 1, 1, 1, 1).side == "sell"
    with raises(ValueError, "side must be 'buy' or 'sell'"):
        metrics._rebuild_trade(0, 1, "flat", 1, 1, 1, 1, 1)


def test_refused_arguments():
    with raises(TypeError, "'series' must be a 1-D sequence of numbers", note="returns"):
        metrics.mean_return("0.1")
    with raises(TypeError, "must be real number, not str", note="initial_equity"):
        metrics.total_return([1], "1")
    with raises(TypeError, "Can't extract `str` to `Vec`", note="trades"):
        metrics.win_rate("trades")
    with pytest.raises(OverflowError):
        metrics.expected_max_sharpe(-1, 1)


# --- the document ---


def test_the_document_of_a_run():
    traded = fills((10, "A", 2, 100), (40, "A", -1, 110), (90, "A", -1, 90), (95, "B", 1, 5))
    report = RunReport(CURVE, 100, fills=traded)
    document = evaluate_report(report, risk_free_rate=0.05, seconds_per_bar=60)
    closed = metrics.reconstruct_trades(report.fills)
    segments = metrics.drawdown_segments(CURVE)
    year = 0.05, 252
    expected = {
        "run": {"bars": 501, "initial_equity": 100.0, "final_equity": CURVE[-1], "risk_free_rate": 0.05},
        "returns": {
            "total_pct": 100 * metrics.total_return(CURVE, 100),
            "cagr_pct": 100 * metrics.cagr(CURVE, 100, 252),
            "median_bar": numpy.median(RETURNS),
            "var_95": metrics.value_at_risk(RETURNS, 0.95),
            "cvar_95": metrics.conditional_value_at_risk(RETURNS, 0.95),
            "annualized_volatility_pct": 100 * metrics.annualized_volatility(RETURNS, 252),
        },
        "risk_adjusted": {
            "sharpe": metrics.sharpe(RETURNS, *year),
            "sortino": metrics.sortino(RETURNS, *year),
            "omega": metrics.omega(RETURNS, 0.05 / 252),
            "calmar": metrics.calmar(CURVE, 100, 252),
            "ulcer_performance_index": metrics.ulcer_performance_index(CURVE, 100, *year),
            "probabilistic_sharpe": metrics.probabilistic_sharpe(RETURNS, *year, 0),
        },
        "drawdown": {
            "max_pct": 100 * metrics.max_drawdown(segments),
            "avg_duration_bars": metrics.average_drawdown_duration(segments),
            "time_in_drawdown_pct": 100 * metrics.time_in_drawdown_ratio(segments, 501),
        },
        "trades": {
            "total": 2, "total_fills": 4, "wins": 1, "win_rate_pct": 50.0, "expectancy": 0.0,
            "exposure_pct": 100 * (80 + 406) / 501, "average_bars": 55.0, "min_bars": 30, "max_seconds": 4800.0,
            "average_return_pct": 100 * metrics.average_trade_return(closed),
        },
    }  # fmt: skip
    for section, values in expected.items():
        assert {name: document[section][name] for name in values} == {
            name: pytest.approx(value, rel=1e-9) for name, value in values.items()
        }
    assert type(document["trades"]["total"]) is int and type(document["trades"]["average_bars"]) is float


def test_what_is_undefined_has_no_key():
    document = evaluate_report(RunReport([], 100))
    assert document["run"] == {
        "bars": 0, "bars_per_year": 252.0, "final_equity": 100.0, "initial_equity": 100.0, "risk_free_rate": 0.0,
    }  # fmt: skip
    assert list(document) == ["drawdown", "returns", "risk_adjusted", "run", "trades"]
    assert document["risk_adjusted"] == {"ulcer_index": 0.0}
    assert set(document["returns"].values()) == {0.0} and "skewness" not in document["returns"]
    assert "average_seconds" not in evaluate_report(RunReport([1], 1), seconds_per_bar=60)["trades"]


def test_percents_of_counts_are_exact():
    document = evaluate_report(RunReport([*range(101, 130)] + [129] * 71, 100))
    assert document["returns"]["positive_bars_pct"] == 29.0 != 100 * 0.29


def test_a_ruined_run():
    document = evaluate_report(RunReport([50, 0, 0], 100, ruin_bar=1))
    assert (document["returns"]["total"], document["returns"]["cagr_pct"], document["run"]["ruin_bar"]) == (-1, -100, 1)


def test_a_gap_in_the_equity_is_told():
    returns = evaluate_report(RunReport([1, math.nan, 2], 1))["returns"]
    assert returns["mean_bar"] is None and returns["total"] == 1.0


def test_a_report_is_asked_for():
    with raises(TypeError, "'list' object is not an instance of 'RunReport'", note="report"):
        evaluate_report([1, 2])
    with raises(TypeError, "must be real number, not str", note="bars_per_year"):
        evaluate_report(RunReport([1], 1), bars_per_year="252")


def test_documentation():
    assert metrics.__doc__.startswith("Standalone performance metrics, one function per metric.")
    assert torvex.metrics.sharpe.__text_signature__ == "(returns, risk_free_rate, bars_per_year)"
