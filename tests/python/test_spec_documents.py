"""Strategy documents: what they trade beside the same rules in Python, and what is told of those that cannot run."""

import threading

import pytest
import torvex as t
from helpers import outcome, raises
from samples import CANDLES, FRAME, SNAPSHOTS
from torvex import Atom, PaperWallet, SpecError, Strategy, check_spec, close, load_spec, rsi, sma

BARS = [{"BTC": candle} for candle in CANDLES]


def run(spec, bars=BARS, funds=10_000.0):
    return spec.run(PaperWallet(funds), bars)


# --- one strategy, two fronts ---


def over(tag, left, right):
    return f"!{tag} {{lhs: {left}, rhs: {right}}}"


def on(enter, exit="~"):
    return f"{{enter: {enter}, exit: {exit}}}"


RISES, FALLS = over("gt", "close", "!sma {period: 5}"), over("lt", "close", "!sma {period: 5}")
TREND = f"{{root: BTC, long: {on(RISES, FALLS)}}}"
rises, falls = close() > sma(close(), 5), close() < sma(close(), 5)
trend = Strategy("BTC").long_on(rises, falls)
band = t.bollinger(close(), 20, 1.5).shared()

SAME = {
    "one side": (TREND, trend),
    "both sides": (f"{{root: BTC, long: {on(RISES, FALLS)}, short: {on(FALLS, RISES)}}}", trend.short_on(falls, rises)),
    "no exit": (
        f"{{root: BTC, long: {on(over('crosses_below', 'rsi', 30))}, short: {on(over('crosses_above', 'rsi', 70))}}}",
        Strategy("BTC").long_on(rsi(close()).crosses_below(30)).short_on(rsi(close()).crosses_above(70)),
    ),
    "lines of a band": (
        f"{{root: BTC, long: {on(over('gt', 'close', '!bb_upper {k: 1.5}'), over('lt', 'close', 'bb_middle'))}}}",
        Strategy("BTC").long_on(close() > band.upper(), close() < band.middle()),
    ),
    "sizing and a gate": (
        f"{{root: BTC, long: {on(RISES, FALLS)}, rebalance_on: !every 7, "
        f"sizing: {over('div', 1, over('add', 1, '!atr {period: 5}'))}}}",
        trend.position_sizing(1 / (1 + t.atr(5))).rebalance_on(t.every(7)),
    ),
    "buy_and_hold": ("!buy_and_hold {root: BTC}", t.buy_and_hold("BTC")),
    "ma_crossover": ("!ma_crossover {root: BTC, fast: 5, slow: 20}", t.ma_crossover("BTC", 5, 20)),
    "rsi_reversal": (
        "{rsi_reversal: {root: BTC, period: 7, oversold: 30, exit: 60}}",
        t.rsi_reversal("BTC", 7, exit_level=60),
    ),
    "donchian_breakout": ("!donchian_breakout {root: BTC, period: 9}", t.donchian_breakout("BTC", 9)),
    "keltner_breakout": (
        "!keltner_breakout {root: BTC, ema_period: 9, atr_period: 5, multiplier: 1}",
        t.keltner_breakout("BTC", 9, 5, 1.0),
    ),
}

# Strategies that follow how another one does.
METRICS = {
    "sharpe": ("bars_per_year: 1252, risk_free_rate: 0.05", t.sharpe_of(trend, 20, 1252, 0.05), 0),
    "sortino": ("bars_per_year: 1252", t.sortino_of(trend, 20, 1252), 0.5),
    "volatility": ("bars_per_year: 1252", t.volatility_of(trend, 20, 1252), 0.1),
    "max_drawdown": ("", t.max_drawdown_of(trend, 20), 0.02),
    "calmar": ("bars_per_year: 1252", t.calmar_of(trend, 20, 1252), 1),
}
for name, (fields, metric, level) in METRICS.items():
    followed = over("gt", f"!{name} {{strategy: {TREND}, period: 20, {fields}}}", level)
    SAME[name] = (f"{{root: BTC, long: {on(followed, FALLS)}}}", Strategy("BTC").long_on(metric > level, falls))


@pytest.mark.parametrize("document, strategy", SAME.values(), ids=SAME)
def test_a_document_trades_as_the_same_strategy_in_python(document, strategy):
    written, built = run(load_spec(document)), strategy.run(PaperWallet(10_000.0), FRAME)
    assert outcome(written) == outcome(built)
    assert written.fills


def test_runs_on_several_threads_give_the_same():
    spec = load_spec(SAME["sharpe"][0])
    expected, outcomes = outcome(run(spec)), []
    threads = [threading.Thread(target=lambda: outcomes.append(outcome(run(spec)))) for _ in range(4)]
    for thread in threads:
        thread.start()
    for thread in threads:
        thread.join()
    assert outcomes == [expected] * 4


# --- what only documents can say ---


def test_stops_and_the_calendar():
    bars = [{"BTC": Atom(bar, time=time.value // 10**6)} for bar, time in zip(CANDLES, FRAME.index)]
    guarded = run(load_spec("{root: BTC, long: {enter: true, stop_loss: !mul {lhs: peak, rhs: 0.98}}}"), bars)
    assert {fill.order.kind for fill in guarded.fills} == {"market", "stop"}
    monthly = run(load_spec("{root: BTC, long: {enter: true}, sizing: 0.5, rebalance_on: monthly}"), bars)
    assert [FRAME.index[fill.bar - 1].day for fill in monthly.fills[1:]] == [1, 1, 1]


def test_a_stop_trails_the_newest_high_where_it_names_it():
    bars = [{"BTC": t.Candle(*[price] * 4, 1)} for price in [90, 100, 100, 150, 130, 120, 110]]
    enter = over("crosses_above", "close", 99)

    def sold_at(top):
        spec = load_spec(f"{{root: BTC, long: {{enter: {enter}, stop_loss: {over('mul', top, 0.9)}}}}}")
        return run(spec, bars).fills[-1].order.price

    assert (sold_at("peak"), sold_at(over("max", "peak", "high"))) == (120, 130)


def test_other_series_and_columns():
    dear, cheap = over("gt", "!get {key: funding}", 9), over("lt", "!close {source: !pick {symbol: ETH}}", 95)
    spec = load_spec(f"{{root: BTC, long: {on(dear, cheap)}}}")
    assert spec.reads == ["ETH"]
    assert {fill.order.side for fill in run(spec, SNAPSHOTS).fills} == {"buy", "sell"}


# --- loading ---


def test_a_document_tells_of_itself():
    spec = load_spec("{root: !param S, meta: {b: [1, 2.0], a: !param A}}", params={"S": "BTC", "A": None})
    assert (repr(spec), spec.kind, spec.reads) == ("StrategySpec(kind='single')", "single", [])
    assert spec.meta == {"a": None, "b": [1, 2.0]} and list(spec.meta) == ["a", "b"]
    assert load_spec("!buy_and_hold {meta: x}").meta == "x"
    assert load_spec("{root: BTC}").meta is None
    with pytest.raises(TypeError):
        t.StrategySpec()


def test_a_document_is_put_together_from_files(tmp_path):
    (tmp_path / "trend.yml").write_text(on(RISES, FALLS))
    document = "{root: BTC, long: !import trend.yml}"
    assert outcome(run(load_spec(document, base_dir=str(tmp_path)))) == outcome(run(load_spec(TREND)))
    with raises(SpecError, "loading strategy: "):
        load_spec(document, base_dir=str(tmp_path), imports=False)


def test_a_document_without_a_root_trades_what_its_parameters_name():
    document = TREND.replace("root: BTC, ", "")
    named = load_spec(document, kind="single", params={"SYMBOL": "BTC"})
    assert outcome(run(named)) == outcome(run(load_spec(TREND)))
    with raises(SpecError, "`root:` names no symbol, so there is nothing to trade"):
        run(load_spec(document, kind="single"))


@pytest.mark.parametrize(
    "call, error, text, note",
    [
        (lambda: load_spec(5, params=5), TypeError, "'int' object is not an instance of 'str'", "text"),
        (lambda: load_spec("{", params=5, kind=None), TypeError, "'None' is not an instance of 'str'", "kind"),
        (lambda: load_spec("{", params={1: 2}), TypeError, "`params` keys must be strings", None),
        (lambda: load_spec("{", kind="Single"), SpecError, "loading strategy: (inline):", None),
        (
            lambda: load_spec("{}", kind="Single"),
            ValueError,
            "unknown strategy kind `Single` (expected auto/single/pairs/basket/multi/portfolio)",
            None,
        ),
        (lambda: load_spec("trend.yml"), SpecError, "Spec", "pass the text of a document, not the name of its file"),
    ],
)
def test_refusals_of_texts(call, error, text, note):
    with raises(error, text, note):
        call()


def test_parameters_that_are_not_finite():
    sized = "{root: BTC, long: {enter: true}, sizing: !param SIZE}"
    for size, name in ((float("nan"), "NaN"), ([1.0, float("-inf")], "-inf")):
        with raises(SpecError, f"loading strategy: parameter `SIZE` is {name}, which no document can hold"):
            load_spec(sized, params={"SIZE": size})
    load_spec(sized, params={"SIZE": 1, "OTHER": float("inf")})  # which another document may read


# --- notes: where a fault is, and how to write what was meant ---


def in_lines(rule):
    return f"root: BTC\nlong:\n  enter: true\n  exit:\n    {rule}\n"


@pytest.mark.parametrize(
    "document, notes",
    [
        (in_lines("!sma {period: 5}"), ["at long.exit, line 5"]),
        (in_lines("!not {gt: {lhs: close, rhs: !ema {period: 0}}}"), ["at long.exit.not.gt.rhs.ema.period, line 5"]),
        (in_lines("gt {lhs: close, rhs: 1}"), ["a tag begins with `!`: `!gt {…}`"]),
        (in_lines("!gt {lhs: close, rhs: sma {period: 5}}"), ["a tag begins with `!`: `!sma {…}`"]),
        ("root: BTC\nlong:\n\tenter: true", ["lines are indented by spaces: no tab may stand there"]),
        (in_lines("!not !gt {lhs: close, rhs: 1}"), ["a value has one tag, and a tag within it is a key: `!not {gt: …}` for `!not !gt …`"]),
        (
            in_lines("!gt {lhs: close, rhs: !sma 5}"),
            ["at long.exit.gt.rhs.sma, line 5", "its fields are named: `!sma {period: …}`"],
        ),
        (
            in_lines("!cross_above {lhs: close, rhs: 5}"),
            ["at long.exit.cross_above, line 5", "the nearest names: `crosses_above`, `above`"],
        ),
        (in_lines("!MACD_line {}"), ["at long.exit.MACD_line, line 5", "the nearest names: `macd_line`"]),
        (in_lines("!gt\n      lhs: 1\n      rhs: clsoe"), ["at long.exit.gt.rhs, line 7", "the nearest names: `close`"]),
        (in_lines("!any\n      - true\n      - close"), ["at long.exit.any.[1], line 7"]),
        ("root: BTC\nlong:\n  enter: true\n  exits: false", ["at long.exits, line 4", "the nearest names: `exit`"]),
        (in_lines("!oracle"), ["at long.exit.oracle, line 5"]),
        ("root: BTC\nshrt:\n  enter: true", ["at shrt, line 2", "the nearest names: `short`"]),
        ("root: BTC\nlong:\n  enter:\n  exit: false", ["at long.enter, line 3"]),
        (
            in_lines("{unstable: !above {source: close}}"),
            ["at long.exit.unstable.above, line 5", "what it wraps: !above > missing field `level`"],
        ),
        (
            in_lines("!gt {lhs: !close {source: !pick {symbol: 600519}}, rhs: 5}"),
            [
                "at long.exit.gt.lhs.close.source.pick.symbol, line 5",
                'a text that looks like a number needs quotes, as in "000001"',
            ],
        ),
        ("root: 600519", ["at root, line 1", 'a text that looks like a number needs quotes, as in "000001"']),
        (in_lines("!gt {lhs: close, rhs: !param N}"), ["at long.exit.gt.rhs, line 5", 'in Python: `params={"N": …}`']),
        (in_lines("close > sma(close, 40)"), ["at long.exit, line 5", "operators are tags, too: `!gt {lhs: close, rhs: !sma {period: …}}`"]),
        (in_lines("close < 5 and volume > 10"), ["at long.exit, line 5", "operators are tags, too: `!and {lhs: …, rhs: …}`"]),
        (in_lines("every 20"), ["at long.exit, line 5", "a tag begins with `!`: `!every 20`"]),
        ("root: BTC\nsizing: 50%\nlong: {enter: true}", ["at sizing, line 2", "a percentage is written as a fraction: 5 % is 0.05"]),
        ("root: BTC\nenter: true", ["at enter, line 2", "rules stand under `long:` or `short:`"]),
        (in_lines("!gt {lhs: !close {symbol: ETH}, rhs: 1}"), ["at long.exit.gt.lhs.close.symbol, line 5", "`!close {source: !pick {symbol: BTC}}` is the close of another symbol"]),
        ("trend.yml", ["pass the text of a document, not the name of its file"]),
    ],
)
def test_the_notes_of_a_fault(document, notes):
    with pytest.raises(SpecError) as caught:
        load_spec(document)
    assert caught.value.__notes__ == notes


@pytest.mark.parametrize(
    "document, notes",
    [
        (
            in_lines("!eq {lhs: !get {key: venue}, rhs: high}"),
            ["at long.exit.eq.rhs.high, line 5", "`high` names a tag; as a text it is `!value high`"],
        ),
        (
            in_lines("!not {any: [false, gt: {lhs: !get {key: x}, rhs: 1}]}"),
            ["at long.exit.not.any.[1].gt.lhs.get, line 5"],
        ),
        (
            in_lines(
                "!changed\n      source: !match\n        on: close\n        default: 1\n        cases:\n"
                "          - {when: 1, value: 2}\n          - {when: 2, value: !get {key: x}}"
            ),
            ["at long.exit.changed.source.match.cases.[1].value.get, line 11"],
        ),
        (
            in_lines("!changed\n      resample:\n        every: 2\n        inner: !get {key: x}"),
            ["at long.exit.changed.resample.inner.get, line 8"],
        ),
        ("long: {enter: true, stop_loss: !get {key: x}}", ["at long.stop_loss.get, line 1"]),
        (
            "children:\n  - strategy: !buy_and_hold {root: BTC}\n"
            "  - strategy: {root: BTC, long: {enter: true}, sizing: !get {key: x}}",
            ["at children.[1].strategy.sizing.get, line 3"],
        ),
        ("children: [{strategy: !buy_and_hold {root: BTC}}, {strategy: {}}]\nweights: [1, 0]", ["at weights, line 2"]),
        ("children: [{strategy: !buy_and_hold {root: BTC}}]\nweights: !ema {period: 5}", ["at weights, line 2"]),
    ],
)
def test_the_notes_of_what_only_a_run_can_refuse(document, notes):
    with pytest.raises(SpecError) as caught:
        run(load_spec(document), SNAPSHOTS)
    assert caught.value.__notes__ == notes


# --- running ---

MISSING = """\
the document trades symbol `btc`, which is not in the input at all — the stream carries `BTC`.

Nothing would ever resolve for `btc`, so the run would report a full set of metrics over zero fills rather than an \
error. Check for a typo or a case mismatch against the series you passed, and note the match is exact.

A symbol that is merely absent from *some* bars — a shorter history, a delisting, a holiday — is fine and does not \
reach this: the strategy reads `None` on those bars and does not advance."""
NO_COLUMN = "additional (non-OHLCV) columns to attach overlays\n  at: !not > !gt > !get"


@pytest.mark.parametrize(
    "document, funds, bars, error, text",
    [
        ("{root: btc}", None, 5, TypeError, "expected an iterable of Snapshot (or dict) values"),
        ("{root: btc}", None, FRAME, TypeError, ""),
        ("{root: btc}", None, BARS, TypeError, "wallet must be a PaperWallet, an OkxWallet, a CoinbaseWallet, or a"),
        ("{root: btc}", 0.0, BARS, SpecError, MISSING),
        ("{root: btc}", 1.0, [], SpecError, "the stream carries no symbols at all."),
        ("{root: BTC}", 0.0, BARS, SpecError, "initial equity must be strictly positive, but the account reports 0"),
        (f"{{root: BTC, long: {{enter: {{not: {over('gt', '!get {key: x}', 1)}}}}}}}", 1.0, BARS, SpecError, NO_COLUMN),
    ],
)
def test_refusals_of_runs(document, funds, bars, error, text):
    with raises(error, text):
        load_spec(document).run(PaperWallet(funds) if funds is not None else None, bars)


def test_the_wallet_comes_back_from_a_run_that_was_refused():
    wallet = PaperWallet(1000.0)
    wallet.update("ETH", 50.0)
    wallet.set_position("ETH", 2)
    wallet.update("ETH", 50.0)
    for document in ("{root: btc}", "{root: BTC, sizing: !get {key: x}}"):
        with pytest.raises(SpecError):
            load_spec(document).run(wallet, BARS)
    assert wallet.position("ETH") == 2 and wallet.equity == 1000
    assert load_spec("!buy_and_hold {root: BTC}").run(wallet, BARS).fills


# --- checking ---

OPEN = f"{{root: BTC, long: {{enter: {over('gt', '!sma {period: !param N}', '!param {key: X, type: numeric}')}}}}}"


def follow(strategy):
    return f"{{root: BTC, sizing: !max_drawdown {{strategy: {strategy}, period: 3}}}}"


@pytest.mark.parametrize(
    "document, types, is_built",
    [
        (TREND, {}, True),
        ("!ma_crossover {root: BTC, fast: !param FAST, slow: 9}", {"FAST": "number"}, True),
        (OPEN, {"N": "number", "X": "numeric"}, False),
        ("{root: BTC, sizing: !variance_ratio {period: !param P, lag: 30}}", {"P": "number"}, False),
        ("{root: !pick {symbol: !param S, freq: !param F}}", {"S": "symbol", "F": "frequency"}, False),
        ("{root: BTC, long: !param SIDE}", {"SIDE": "table"}, False),
        (follow("{root: !pick {symbol: !param S}, long: {enter: true}}"), {"S": "symbol"}, False),
        (follow("!param INNER"), {"INNER": "table"}, False),
        ("{root: BTC, sizing: !get {key: x}}", {}, False),
        ("{root: BTC, sizing: !undefined }", {}, False),
        ("{root: BTC, meta: !param NOTE}", {"NOTE": None}, True),
        ("", {}, False),
    ],
)
def test_a_check_tells_what_placeholders_have_to_be(document, types, is_built):
    check = check_spec(document)
    assert (check.kind, check.param_types, check.built) == ("single", types, is_built)


def test_what_a_check_gives():
    other = "!close {source: !pick {symbol: ETH}}"
    check = check_spec(f"{{sizing: {over('add', other, '!undefined ')}}}", kind="single")
    assert repr(check) == 'SpecCheck(kind="single", holes=1, built=false)'
    assert check.reads == ["ETH"]
    (hole,) = check.holes
    assert repr(hole) == 'SpecHole(name="sizing.add.rhs", origin="undefined", required_type=Some("expression"))'
    assert (hole.demanded, hole.used, hole.declared) == ([], ["expression"], None)
    assert check_spec(OPEN, params={"N": 5, "X": 1}).holes == []


@pytest.mark.parametrize(
    "document, fault",
    [
        ("{root: BTC, sizing: !ema {}}", "!ema > missing field `period`"),
        (
            "{root: BTC, sizing: !sma {period: !param P, source: !linreg_slope {period: 1}}}",
            "`period` must be at least 2, got 1 — a single point has no slope\n  at: !sma > !linreg_slope",
        ),
        (
            "{root: BTC, long: {enter: true, stop_loss: !variance_ratio {period: !param P, lag: 30}}, "
            "sizing: !linreg_slope {period: 1}}",
            "`period` must be at least 2, got 1 — a single point has no slope\n  at: !linreg_slope",
        ),
        ("{root: BTC, long: {enter: close > 5}}", "here — `close > 5` names no tag, so it was read as a string constant"),
        (
            "{root: BTC, sizing: !sma {period: !param P, source: !close {source: !pick {symbol: !param P}}}}",
            "contradictory placeholder types: `P` is used as number and as symbol.",
        ),
        ("!ma_crossover {root: BTC, fast: 0, slow: !param P}", "integer `0`, expected a positive integer"),
        (f"!ma_crossover {{root: BTC, fast: {10**15}, slow: 3}}", "there is not enough memory for its windows"),
        ("!buy_and_hold 5", "invalid type: integer `5`, expected struct variant StrategyPreset::BuyAndHold"),
        ("!buy_and_hold", "invalid type: unit value, expected struct variant StrategyPreset::BuyAndHold"),
    ],
)
def test_a_check_tells_what_is_wrong(document, fault):
    with raises(SpecError, fault):
        check_spec(document)


def test_an_imported_file_that_cannot_be_read_to_its_end():
    with raises(SpecError, "Input/output error"):
        load_spec("!import /proc/self/mem", import_root="/")


def test_what_is_empty_is_refused_for_that():
    for kind, expected in [("basket", "BasketStrategySpec"), ("multi", "MultiAssetStrategySpec"), ("portfolio", "PortfolioSpec")]:
        for read in (load_spec, check_spec):
            with raises(SpecError, f"invalid type: null, expected struct {expected}"):
                read("~", kind=kind)
    sizing = 'sizing: !close {source: !pick {symbol: ""}}'
    with raises(SpecError, "`symbol` is empty; give an asset name"):
        load_spec("{root: BTC, long: {enter: true}, " + sizing + "}").run(PaperWallet(1000.0), SNAPSHOTS)
