"""Expressions of documents against the same indicators built in Python, over the columns that both compute."""

import re

import numpy
import pytest
import torvex as t
from helpers import raises
from samples import CANDLES, FRAME, SCHEMA
from torvex import Atom, Candle, OverlayInfo, Snapshot, compute_overlays, pick

# Every bar has everything: where a signal has no value, Python reads false, and a document nothing.
BARS = [
    Atom(candle, OverlayInfo(SCHEMA, [row / 7 - 9, row % 3 == 0, "ab"[row % 2]]), FRAME.index[row].value // 1_000_000)
    for row, candle in enumerate(CANDLES)
]

close, high, low = t.close(), t.high(), t.low()
up = close > t.open()
funding, halted, venue = (t.get(SCHEMA, key) for key in SCHEMA)
macd, bands, channel = t.macd(close).shared(), t.bollinger(close).shared(), t.keltner(close).shared()
donchian, adx, dmi = t.donchian(high, low).shared(), t.adx().shared(), t.dmi(5).shared()
aroon, fit = t.aroon().shared(), t.linreg(high, 9).shared()

UP = "!gt {lhs: !close, rhs: !open}"
SAME = {
    "close": close, "high": high, "low": low, "open": t.open(), "volume": t.volume(), "typical": t.typical(),
    "median": t.median(), "!value 70": t.value(70), "!value bull": t.value_str("bull"),
    "!get {key: funding}": funding, "!get {key: halted}": halted, "!get {key: venue}": venue, "true": t.value(1) > 0,
    # averages and statistics
    "!ema {period: 5}": t.ema(close, 5), "!sma {period: 5, source: high}": t.sma(high, 5),
    "!rma {period: 5}": t.rma(close, 5), "!wma {period: 5}": t.wma(close, 5), "!hma {period: 9}": t.hma(close, 9),
    "rsi": t.rsi(close), "!stddev {period: 5}": t.stddev(close, 5), "!skewness {period: 5}": t.skewness(close, 5),
    "!kurtosis {period: 5}": t.kurtosis(close, 5), "!zscore {period: 5}": t.zscore(close, 5),
    "!percentile {period: 5, pct: 0.3}": t.percentile(close, 5, 0.3),
    "!percentile_rank {period: 5}": t.percentile_rank(close, 5),
    f"!bars_since {{source: {UP}}}": t.bars_since(up), "!bars_since_high {period: 5}": t.bars_since_high(close, 5),
    "!bars_since_low {period: 5}": t.bars_since_low(close, 5),
    "!correlation {lhs: close, rhs: volume, period: 9}": t.correlation(close, t.volume(), 9),
    "!covariance {lhs: close, rhs: volume, period: 9}": t.covariance(close, t.volume(), 9),
    "!beta {lhs: close, rhs: volume, period: 9}": t.beta(close, t.volume(), 9),
    "!linreg_slope {period: 9, source: high}": fit["slope"],
    "!linreg_intercept {period: 9, source: high}": fit["intercept"],
    "!linreg_value {period: 9, source: high}": fit["value"], "!linreg_r2 {period: 9, source: high}": fit["r2"],
    "!variance_ratio {period: 12, lag: 3}": t.variance_ratio(close, 12, 3), "cci": t.cci(close),
    "stochastic": t.stochastic(close), "!stoch_rsi {rsi_period: 5, stoch_period: 9}": t.stoch_rsi(close, 5, 9),
    # lines
    "macd_line": macd["macd"], "macd_signal": macd["signal"], "macd_histogram": macd["histogram"],
    "bb_upper": bands["upper"], "bb_middle": bands["middle"], "bb_lower": bands["lower"],
    "keltner_upper": channel["upper"], "keltner_middle": channel["middle"], "keltner_lower": channel["lower"],
    "donchian_upper": donchian["upper"], "donchian_middle": donchian["middle"], "donchian_lower": donchian["lower"],
    "adx": adx["adx"], "plus_di": adx["plus_di"], "minus_di": adx["minus_di"],
    "!dmi_plus_di {period: 5}": dmi["plus_di"], "!dmi_minus_di {period: 5}": dmi["minus_di"],
    "aroon_up": aroon["up"], "aroon_down": aroon["down"], "aroon_oscillator": aroon["oscillator"],
    # whole bars
    "atr": t.atr(), "!parkinson {period: 5}": t.parkinson(5), "!garman_klass {period: 5}": t.garman_klass(5),
    "!rogers_satchell {period: 5}": t.rogers_satchell(5), "mfi": t.mfi(), "williams_r": t.williams_r(), "obv": t.obv(),
    "!vwap {period: 5}": t.vwap(5), "ad": t.ad(), "true_range": t.true_range(), "!sar {step: 0.05}": t.sar(0.05),
    "!vol_target {target: 0.2, window: 9, bars_per_year: 365}": t.vol_target(0.2, 9, 365),
    "!atr_risk {risk_frac: 0.01, atr_multiple: 3, period: 5}": t.atr_risk(0.01, 3, 5),
    # operators
    "!add {lhs: close, rhs: 2}": close + 2, "!sub {lhs: close, rhs: open}": close - t.open(),
    "!mul {lhs: close, rhs: 2}": close * 2, "!div {lhs: close, rhs: open}": close / t.open(),
    "!pow {lhs: close, rhs: 2}": close**2, "!max {lhs: close, rhs: 100}": close.max(100),
    "!min {lhs: close, rhs: 100}": close.min(100), "!clamp {source: close, lower: 99, upper: open}": close.clamp(99, t.open()),
    "!abs {source: !get {key: funding}}": funding.abs(), "!sign {source: !get {key: funding}}": funding.sign(),
    "!sqrt {source: !get {key: funding}}": funding.sqrt(), "!tanh {source: !get {key: funding}}": funding.tanh(),
    "!sigmoid {source: !get {key: funding}}": funding.sigmoid(), "!cum_sum {source: close}": close.cum_sum(),
    "!cum_max {source: close}": close.cum_max(), "!cum_min {source: close}": close.cum_min(),
    f"!if_else {{cond: {UP}, then: high, otherwise: low}}": t.if_else(up, high, low),
    "!match {on: !get {key: venue}, cases: [{when: a, value: close}], default: 0}": t.if_else(venue.eq("a"), close, t.value(0)),
    "!lag {period: 3}": close.lag(3), "diff": close.diff(1), "!ratio {period: 3}": close.ratio(3), "roc": close.roc(1),
    "!rolling_max {period: 5}": close.rolling_max(5), "!rolling_min {period: 5}": close.rolling_min(5),
    "log": t.log(close), "!log {base: 10}": t.log(close, 10), "!exp {source: !get {key: funding}, base: 2}": t.exp(funding, 2),
    "!resample {every: 4, inner: !ema {period: 3}}": t.resample(4, t.ema(close, 3)),
    "!latch {source: !resample {every: 4, inner: high}}": t.latch(t.resample(4, high)),
    "!volume_bars {threshold: 100, inner: close}": t.volume_bars(100, close),
    "!dollar_bars {threshold: 9000, inner: close}": t.dollar_bars(9000, close),
    "!unstable {source: !ema {period: 5}}": t.ema(close, 5),
    # the calendar
    **{name: getattr(t, name)() for name in (
        "year month day hour minute second day_of_week day_of_year week_of_year quarter unix_seconds unix_millis "
        "is_weekday is_weekend hourly daily weekly monthly quarterly annually").split()},
    # signals
    UP: up, "!lt {lhs: close, rhs: open}": close < t.open(), "!ge {lhs: close, rhs: open, epsilon: 1}": close.ge(t.open(), 1),
    "!le {lhs: close, rhs: open}": close <= t.open(), "!eq {lhs: close, rhs: open, epsilon: 1}": close.eq(t.open(), 1),
    "!ne {lhs: close, rhs: open}": close.ne(t.open()), "!eq {lhs: !get {key: venue}, rhs: a}": venue.eq("a"),
    "!ne {lhs: !get {key: venue}, rhs: a}": venue.ne("a"),
    "!above {source: close, level: 100}": close > 100, "!below {source: close, level: 100}": close < 100,
    "!crosses_above {lhs: close, rhs: 100}": close.crosses_above(100),
    "!crosses_below {lhs: close, rhs: 100}": close.crosses_below(100),
    f"!and {{lhs: {UP}, rhs: !get {{key: halted}}}}": up & halted, f"!or {{lhs: {UP}, rhs: !get {{key: halted}}}}": up | halted,
    f"!xor {{lhs: {UP}, rhs: !get {{key: halted}}}}": up ^ halted, f"!all [{UP}, !get {{key: halted}}, true]": up & halted,
    f"!any [{UP}, !get {{key: halted}}]": up | halted, "{not: !get {key: halted}}": halted.not_(),
    "{changed: close}": close.changed(), "!changed {get: {key: halted}}": halted.changed(),
    "{every: 7}": t.every(7), "never": t.never(),
}  # fmt: skip


def cells(series):
    return [atom.overlays.values[len(SCHEMA) :] for atom in series]


def column(expression, bars=BARS[:4], **given):
    return [row[0] for row in cells(compute_overlays(bars, "x: " + expression, **given)[1])]


def test_a_document_and_python_give_the_same():
    names = [f"c{i:03}" for i in range(len(SAME))]
    document = "\n".join(f"{name}: {expression}" for name, expression in zip(names, SAME))
    schema, written = compute_overlays(BARS, document)
    _, handles = compute_overlays(BARS, dict(zip(names, SAME.values())))
    assert list(schema) == [*SCHEMA, *names]
    columns = zip(SAME, zip(*cells(written)), zip(*cells(handles)))
    assert [expression for expression, left, right in columns if left != right] == []

    elsewhere = "current pick time has_column became_true became_false entry peak trough strategy_book portfolio_book equity equity_peak drawdown "
    elsewhere += "return_per_bar trade_pnl trade_return drawdown_throttle equity_vol_target fractional_kelly "
    elsewhere += "sharpe sortino volatility max_drawdown calmar"
    tags = {re.search(r"\w+", expression)[0] for expression in SAME}
    assert sorted(set(t.spec_tags()["node"]) - tags) == sorted(elsewhere.split())


def test_what_python_has_no_word_for():
    assert column("!became_true {get: {key: halted}}") == [None, False, False, True]
    assert column("!became_false {get: {key: halted}}") == [None, True, False, False]
    assert column("!has_column {name: funding}") == [True] * 4 and column("!has_column {name: x}") == [False] * 4
    assert column("equity") == [1.0] * 4 and column("entry") == [None] * 4


def test_every_series_is_the_root_of_its_own_columns():
    # An expression sees the whole snapshot, and starts with the first bar of its series.
    bars = [Snapshot({"BTC": Candle(x, x, x, x, 1)}) for x in (1.0, 2.0, 3.0, 4.0)]
    for snapshot in bars[2:]:
        snapshot.push(("ETH", "dollar-1e6"), Atom(Candle(8, 8, 8, 8, 1)))
    schema, extended = compute_overlays(bars, "b: !sma {period: 2}\na: !sub {lhs: !close {source: !pick {symbol: BTC}}, rhs: close}")
    assert list(schema) == ["a", "b"]
    read = [[atom.overlays.values for _, atom in snapshot.items()] for snapshot in extended]
    assert read == [[[0, None]], [[0, 1.5]], [[0, 2.5], [-5, None]], [[0, 3.5], [-4, 8]]]
    assert [t.get(schema, "b", source=pick("BTC")).update(snapshot) for snapshot in extended] == [None, 1.5, 2.5, 3.5]


def test_parameters_and_faults(tmp_path, monkeypatch):
    (tmp_path / "fast.yml").write_text("!sma {period: !param N}")
    monkeypatch.chdir(tmp_path)
    assert column("!import fast.yml", params={"N": 2}) == column("!sma {period: 2}")
    assert column("!param B", params={"B": numpy.bool_(True)}) == [True] * 4
    for overlays, params, text in [
        ("x: !ema {period: !param N}", None, "parameter `N` is not set (pass `--params N=…` or add a `default`)"),
        ("x: !ema {}", None, 'overlay "x" in (overlays): !ema > missing field `period`'),
        ("x: !get {key: y}", None, 'overlay "x" in (overlays): !get > overlay column "y" is not registered. Registered columns: funding, halted, venue'),
        ("x: current", None, 'overlay column "x" produces Candle, not a scalar (Real / Bool / Str) column'),
        ("funding: 1", None, 'overlay column "funding" collides with an existing overlay column already on the input series'),
        ("[1]", None, "overlay (overlays) must be a mapping of column names to source expressions"),
        ("'': 1", None, "overlay (overlays): empty column name"),
        ("x: {", None, "(overlays):2:1: did not find expected node content while parsing a flow node"),
    ]:  # fmt: skip
        with pytest.raises(ValueError) as caught:
            compute_overlays(BARS, overlays, params=params)
        assert text in str(caught.value)
    with pytest.raises(ValueError) as caught:
        compute_overlays(BARS, "a: 1\nb:\n  !sma 5")
    assert caught.value.__notes__ == ["at b.sma, line 3", "its fields are named: `!sma {period: …}`"]
    for params, text in [(5, "`params` must be a dict[str, Any] (or None)"), ({1: 2}, "`params` keys must be strings")]:
        with raises(TypeError, text):
            compute_overlays(BARS, "x: {", params=params)
        compute_overlays(BARS, {"x": close}, params=params)
