"""Strategy documents: what they trade beside the same rules in Python, and what is told of those that cannot run."""

import threading

import pytest
import torvex
from helpers import raises
from samples import CANDLES, FRAME, SCHEMA, SNAPSHOTS
from torvex import Atom, OverlayInfo, PaperWallet, Snapshot, SpecError, Strategy, check_spec, load_spec
from torvex import atr, close, every, pick, rsi, sma, stddev

BARS = [{"BTC": candle} for candle in CANDLES]


def outcome(report):
    return report.equity_curve, [repr(fill) for fill in report.fills], report.ruin_bar


def run(spec, bars=BARS, funds=10_000.0):
    return spec.run(PaperWallet(funds), bars)


# --- one strategy, two fronts ---

RISES, FALLS = close() > sma(close(), 5), close() < sma(close(), 5)
TREND = Strategy("BTC").long_on(RISES, FALLS)
LONG = "{enter: !gt {lhs: close, rhs: !sma {period: 5}}, exit: !lt {lhs: close, rhs: !sma {period: 5}}}"
SHORT = LONG.replace("gt", "?").replace("lt", "gt").replace("?", "lt")
TREND_TEXT = f"{{root: BTC, long: {LONG}}}"
BAND = torvex.bollinger(close(), 20, 1.5).shared()
METRICS = {
    "sharpe": (torvex.sharpe_of(TREND, 20, 365, 0.05), 0, "{}, period: 20, bars_per_year: 365, risk_free_rate: 0.05"),
    "sortino": (torvex.sortino_of(TREND, 20, 365), 0.5, "{}, period: 20, bars_per_year: 365"),
    "volatility": (torvex.volatility_of(TREND, 20, 365), 0.1, "{}, period: 20, bars_per_year: 365"),
    "max_drawdown": (torvex.max_drawdown_of(TREND, 20), 0.02, "{}, period: 20"),
    "calmar": (torvex.calmar_of(TREND, 20, 365), 1, "{}, period: 20, bars_per_year: 365"),
}


def follower(metric):
    figure, level, fields = METRICS[metric]
    expression = f"!{metric} {{strategy: {fields.format(TREND_TEXT)}}}"
    text = f"{{root: BTC, long: {{enter: !gt {{lhs: {expression}, rhs: {level}}}, exit: !lt {{lhs: close, rhs: 95}}}}}}"
    return text, Strategy("BTC").long_on(figure > level, close() < 95)


PAIRS = {
    "one side": (TREND_TEXT, TREND),
    "both sides": (f"{{root: BTC, long: {LONG}, short: {SHORT}}}", TREND.short_on(FALLS, RISES)),
    "no exit": (
        "{root: BTC, long: {enter: !crosses_below {lhs: rsi, rhs: 30}}, short: {enter: !crosses_above {lhs: rsi, rhs: 70}}}",
        Strategy("BTC").long_on(rsi(close()).crosses_below(30)).short_on(rsi(close()).crosses_above(70)),
    ),
    "lines": (
        "{root: BTC, long: {enter: !gt {lhs: close, rhs: !bb_upper {period: 20, k: 1.5}}, exit: !lt {lhs: close, rhs: !bb_middle {period: 20, k: 1.5}}}}",
        Strategy("BTC").long_on(close() > BAND.upper(), close() < BAND.middle()),
    ),
    "sizing and a gate": (
        f"{{root: BTC, long: {LONG}, sizing: !div {{lhs: 1, rhs: !add {{lhs: 1, rhs: !atr {{period: 5}}}}}}, rebalance_on: !every 7}}",
        TREND.position_sizing(1 / (1 + atr(5))).rebalance_on(every(7)),
    ),
    "buy_and_hold": ("!buy_and_hold {root: BTC}", torvex.buy_and_hold("BTC")),
    "ma_crossover": ("!ma_crossover {root: BTC, fast: 5, slow: 20}", torvex.ma_crossover("BTC", 5, 20)),
    "rsi_reversal": (
        "{rsi_reversal: {root: BTC, period: 7, oversold: 30, exit: 60}}",
        torvex.rsi_reversal("BTC", 7, exit_level=60),
    ),
    "donchian_breakout": ("!donchian_breakout {root: BTC, period: 9}", torvex.donchian_breakout("BTC", 9)),
    "keltner_breakout": (
        "!keltner_breakout {root: BTC, ema_period: 9, atr_period: 5, multiplier: 1}",
        torvex.keltner_breakout("BTC", 9, 5, 1.0),
    ),
    **{metric: follower(metric) for metric in METRICS},
}


@pytest.mark.parametrize("text, strategy", PAIRS.values(), ids=PAIRS)
def test_a_document_trades_as_the_same_strategy_in_python(text, strategy):
    written, built = run(load_spec(text)), strategy.run(PaperWallet(10_000.0), FRAME)
    assert outcome(written) == outcome(built)
    assert written.fills


def test_stops_and_the_calendar_work_in_documents():
    """Which strategies in Python cannot say."""
    bars = [{"BTC": Atom(bar, time=time.value // 10**6)} for bar, time in zip(CANDLES, FRAME.index)]
    held = run(load_spec("{root: BTC, long: {enter: true, stop_loss: !mul {lhs: peak, rhs: 0.98}}}"), bars)
    assert {fill.order.kind for fill in held.fills} == {"market", "stop"}
    monthly = run(load_spec("{root: BTC, long: {enter: true}, sizing: 0.5, rebalance_on: monthly}"), bars)
    assert [FRAME.index[fill.bar - 1].day for fill in monthly.fills[1:]] == [1, 1, 1]


def test_expressions_read_other_series_and_columns():
    text = "{root: BTC, long: {enter: !gt {lhs: !get {key: funding}, rhs: 9}, exit: !lt {lhs: !close {source: !pick {symbol: ETH}}, rhs: 95}}}"
    spec = load_spec(text)
    report = run(spec, SNAPSHOTS)
    assert spec.reads == ["ETH"]
    assert {fill.order.side for fill in report.fills} == {"buy", "sell"}


def test_runs_on_several_threads_give_the_same():
    text, _ = follower("sharpe")
    spec = load_spec(text)
    expected, outcomes = outcome(run(spec)), []
    threads = [threading.Thread(target=lambda: outcomes.append(outcome(run(spec)))) for _ in range(4)]
    for thread in threads:
        thread.start()
    for thread in threads:
        thread.join()
    assert outcomes == [expected] * 4


# --- loading ---


def test_a_document_tells_of_itself():
    spec = load_spec("{root: !param S, meta: {b: [1, 2.0], a: !param A}}", params={"S": "BTC", "A": None}, kind="single")
    assert (repr(spec), spec.kind, spec.reads) == ("StrategySpec(kind='single')", "single", [])
    assert spec.meta == {"a": None, "b": [1, 2.0]} and list(spec.meta) == ["a", "b"]
    assert load_spec("!buy_and_hold {meta: x}").meta == "x"
    assert load_spec("{root: BTC}").meta is None
    with pytest.raises(TypeError):
        torvex.StrategySpec()


def test_a_document_is_put_together_from_files(tmp_path):
    (tmp_path / "trend.yml").write_text(LONG)
    text = "{root: BTC, long: !import trend.yml}"
    assert outcome(run(load_spec(text, base_dir=str(tmp_path)))) == outcome(run(load_spec(TREND_TEXT)))
    with raises(SpecError, "loading strategy: "):
        load_spec(text, base_dir=str(tmp_path), imports=False)


def test_a_document_without_a_root_trades_what_its_parameters_name():
    text = TREND_TEXT.replace("root: BTC, ", "")
    expected = outcome(run(load_spec(TREND_TEXT)))
    assert outcome(run(load_spec(text, kind="single", params={"SYMBOL": "BTC"}))) == expected
    with raises(SpecError, "`root:` names no symbol, so there is nothing to trade"):
        run(load_spec(text, kind="single"))


ONLY_SINGLE = "only single-asset documents and presets can be read"
ADVICE = " — write `root:` or pass `kind=\"single\"`"
MULTI = "{long: {enter: true}}"


@pytest.mark.parametrize(
    "call, error, text, note",
    [
        (lambda: load_spec(5, params=5), TypeError, "'int' object is not an instance of 'str'", "text"),
        (lambda: load_spec("{", kind=None), TypeError, "'None' is not an instance of 'str'", "kind"),
        (lambda: load_spec("{", params={1: 2}), TypeError, "`params` keys must be strings", None),
        (lambda: load_spec("{", kind="Single"), SpecError, "loading strategy: (inline):1:2: ", None),
        (
            lambda: load_spec("{}", kind="Single"),
            ValueError,
            "unknown strategy kind `Single` (expected auto/single/pairs/basket/multi/portfolio)",
            None,
        ),
        (lambda: load_spec(MULTI), SpecError, f"parsing multi strategy: {ONLY_SINGLE}{ADVICE}", None),
        (lambda: check_spec(MULTI), SpecError, f"checking strategy: {ONLY_SINGLE}{ADVICE}", None),
        (lambda: load_spec("{left: A, right: B}"), SpecError, f"parsing pairs strategy: {ONLY_SINGLE}", None),
        (lambda: check_spec("{children: []}"), SpecError, f"checking strategy: {ONLY_SINGLE}", None),
        (lambda: load_spec("{root: !param S}"), SpecError, "loading strategy: parameter `S` is not set", None),
        (lambda: load_spec("!buy_and_hold"), SpecError, "parsing single strategy: invalid type: unit value", None),
    ],
)
def test_refusals_of_texts(call, error, text, note):
    with raises(error, text, note):
        call()


# --- what a run needs ---

MISSING = """\
the document trades symbol `btc`, which is not in the input at all — the stream carries `BTC`.

Nothing would ever resolve for `btc`, so the run would report a full set of metrics over zero fills rather than an error. \
Check for a typo or a case mismatch against the series you passed, and note the match is exact.

A symbol that is merely absent from *some* bars — a shorter history, a delisting, a holiday — is fine and does not reach \
this: the strategy reads `None` on those bars and does not advance."""


@pytest.mark.parametrize(
    "text, wallet, bars, error, message",
    [
        ("{root: btc}", 5, 5, TypeError, "snapshot-rooted feed(): expected an iterable of Snapshot (or dict) values"),
        ("{root: btc}", 5, FRAME, TypeError, ""),
        ("{root: btc}", 5, BARS, TypeError, "wallet must be a PaperWallet, an OkxWallet, a CoinbaseWallet, or a Kraken"),
        ("{root: btc}", 0.0, BARS, SpecError, MISSING),
        ("{root: btc}", 1.0, [], SpecError, "the stream carries no symbols at all."),
        ("{root: BTC}", 0.0, BARS, SpecError, "initial equity must be strictly positive, but the account reports 0"),
        (
            "{root: BTC, long: {enter: !not {gt: {lhs: !get {key: x}, rhs: 1}}}}",
            1.0,
            BARS,
            SpecError,
            "additional (non-OHLCV) columns to attach overlays\n  at: !not > !gt > !get",
        ),
    ],
)
def test_refusals_of_runs(text, wallet, bars, error, message):
    if isinstance(wallet, float):
        wallet = PaperWallet(wallet)
    with raises(error, message):
        load_spec(text).run(wallet, bars)


def test_the_wallet_comes_back_from_a_run_that_was_refused():
    wallet = PaperWallet(1000.0)
    wallet.update("ETH", 50.0)
    wallet.set_position("ETH", 2)
    wallet.update("ETH", 50.0)
    for text in ("{root: btc}", "{root: BTC, sizing: !get {key: x}}"):
        with pytest.raises(SpecError):
            load_spec(text).run(wallet, BARS)
    assert wallet.position("ETH") == 2 and wallet.equity == 1000
    assert run(load_spec("!buy_and_hold {root: BTC}")).fills


# --- checks ---

HOLES = "{root: BTC, long: {enter: !gt {lhs: !sma {period: !param N}, rhs: !param {key: X, type: numeric}}}}"


@pytest.mark.parametrize(
    "text, types, built",
    [
        (TREND_TEXT, {}, True),
        ("!ma_crossover {root: BTC, fast: !param FAST, slow: 9}", {"FAST": "number"}, True),
        (HOLES, {"N": "number", "X": "numeric"}, False),
        ("{root: BTC, sizing: !variance_ratio {period: !param P, lag: 30}}", {"P": "number"}, False),
        ("{root: !pick {symbol: !param S, freq: !param F}}", {"S": "symbol", "F": "frequency"}, False),
        ("{root: BTC, long: !param SIDE}", {"SIDE": "table"}, False),
        ("{root: BTC, sizing: !max_drawdown {strategy: !param INNER, period: 3}}", {"INNER": "table"}, False),
        ("{root: BTC, sizing: !get {key: x}}", {}, False),
        ("{root: BTC, sizing: !undefined }", {}, False),
        ("{root: BTC, meta: !param NOTE}", {}, True),
    ],
)
def test_a_check_tells_what_placeholders_have_to_be(text, types, built):
    check = check_spec(text)
    assert (check.kind, check.param_types, check.built) == ("single", types, built)


def test_what_a_check_gives():
    check = check_spec("{sizing: !add {lhs: !close {source: !pick {symbol: ETH}}, rhs: !undefined }}", kind="single")
    assert repr(check) == 'SpecCheck(kind="single", holes=1, built=false)'
    assert check.reads == ["ETH"]
    (hole,) = check.holes
    assert repr(hole) == 'SpecHole(name="sizing.add.rhs", origin="undefined", required_type=Some("expression"))'
    assert (hole.demanded, hole.used, hole.declared) == ([], ["expression"], None)
    assert check_spec(HOLES, params={"N": 5, "X": 1}).holes == []


@pytest.mark.parametrize(
    "text, fault",
    [
        ("{root: BTC, sizing: !ema {}}", "!ema > missing field `period`"),
        ("{root: BTC, sizing: !linreg_slope {period: 1}}", "`period` must be at least 2, got 1 — a single point has no slope\n  at: !linreg_slope"),
        (
            "{root: BTC, sizing: !sma {period: !param P, source: !linreg_slope {period: 1}}}",
            "has no slope\n  at: !sma > !linreg_slope",
        ),
        ("{root: BTC, sizing: !sma {period: !param P, source: !close {source: !pick {symbol: !param P}}}}", "contradictory placeholder types: `P` is used as number and as symbol."),
        ("!ma_crossover {root: BTC, fast: 0, slow: !param P}", "invalid value: integer `0`, expected a positive integer"),
        (f"!ma_crossover {{root: BTC, fast: {10**15}, slow: 3}}", "not enough memory"),
        ("!buy_and_hold 5", "invalid type: integer `5`, expected struct variant StrategyPreset::BuyAndHold"),
        ("!buy_and_hold", "invalid type: unit value, expected struct variant StrategyPreset::BuyAndHold"),
    ],
)
def test_a_check_tells_what_is_wrong(text, fault):
    with raises(SpecError, fault) as caught:
        check_spec(text)
