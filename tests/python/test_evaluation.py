"""What a document's run was worth, and whether its symbols ever meet."""

import pytest
from helpers import raises
from torvex import MonteCarloConfig, PaperWallet, SpecError, evaluate_report, load_spec, measure_overlap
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
