"""What a document's run was worth, and whether its symbols ever meet."""

import math
import random

import pytest
from helpers import raises
from torvex import Candle, MonteCarloConfig, PaperWallet, SpecError, evaluate_report, load_spec, measure_overlap
from samples import CANDLES

DAYS = [{"BTC": candle} for candle in CANDLES]
TREND = load_spec("!ma_crossover {root: BTC, fast: 3, slow: 9}")


def test_the_document_of_a_run():
    wallet = PaperWallet(1000.0)
    found = TREND.evaluate(wallet, DAYS, bars_per_year=365, windowed=100, montecarlo=MonteCarloConfig(permutations=50))
    assert list(found) == sorted(found)
    windowed, rolling, montecarlo = (found.pop(key) for key in ("windowed", "rolling", "montecarlo"))
    assert found == evaluate_report(TREND.run(PaperWallet(1000.0), DAYS), bars_per_year=365)
    assert [window["end_bar"] for window in windowed] == [99, 199, 299] and len(rolling) == 201
    # A long run has as many windows as bars, so they share the texts of their keys.
    assert all(key is same for key, same in zip(rolling[0]["metrics"]["run"], rolling[1]["metrics"]["run"]))
    assert [len(samples["rows"]) for samples in montecarlo["samples"]["sets"]] == [50, 50]
    assert all(0 < metric["p_value_rerun"] <= 1 for metric in montecarlo["metrics"])


# A levered run is compared with levered ones: it holds gold for good, as each rerun does, and so is no better.
def test_reruns_trade_on_an_account_like_the_observed_one():
    steady = [{"BTC": candle} for candle in CANDLES[:1] * 40]
    config = MonteCarloConfig(permutations=20, metrics=["returns.total_pct"])
    holder = load_spec("!buy_and_hold {root: BTC}")
    for days in steady, DAYS:
        wallet = PaperWallet(1000.0, leverage=3.0)
        (metric,) = holder.evaluate(wallet, days, montecarlo=config)["montecarlo"]["metrics"]
        assert metric["p_value_rerun"] > 0.1


# Within blocks of ten bars it earns what it always does.
def test_a_rule_with_a_short_memory_is_tested_by_single_bars():
    draw, price, drift, days = random.Random(2), 100.0, 0.0, []
    for _ in range(500):
        drift = 0.6 * drift + draw.gauss(0, 0.01)
        price *= math.exp(drift)
        days.append({"BTC": Candle(price, price, price, price, 1.0)})
    rule = load_spec(
        "{root: BTC, long: {enter: !gt {lhs: close, rhs: !sma {period: 2}}, exit: !lt {lhs: close, rhs: !sma {period: 2}}}}"
    )

    def p_value(**scheme):
        config = MonteCarloConfig(permutations=100, metrics=["sharpe"], **scheme)
        (metric,) = rule.evaluate(PaperWallet(1000.0), days, montecarlo=config)["montecarlo"]["metrics"]
        return metric["p_value_rerun"]

    assert p_value(scheme="iid") < 0.05 < p_value()


@pytest.mark.parametrize(
    "error, text, call",
    [
        (ValueError, "`windowed` must be positive", dict(windowed=0)),
        (SpecError, "nonsense", dict(montecarlo=MonteCarloConfig(metrics=["nonsense"]))),
    ],
)
def test_what_is_refused_before_the_account_trades(error, text, call):
    wallet = PaperWallet(1000.0)
    before = wallet.snapshot_state()
    with raises(error, text):
        TREND.evaluate(wallet, DAYS, **call)
    assert wallet.snapshot_state() == before


def test_overlap():
    a, b, c = CANDLES[:3]
    assert measure_overlap([{}, {"B": b}, {"C": c, "A": a}, {"A": a}, {"A": a, "C": c}]) == {
        "total": 3,
        "widest": 2,
        "widest_symbols": ["A", "C"],
        "at": 2,
        "isolated": ["B"],
        "snapshots": 4,
        "singletons": 2,
        "fragmented": True,
        "summary": "widest snapshot: 2 of 3 symbols",
    }
    assert list(measure_overlap([]).values()) == [0, 0, [], None, [], 0, 0, False, "widest snapshot: 0 of 0 symbols"]
