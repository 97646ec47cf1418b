"""Bars on which a symbol has several series, or each symbol columns of its own."""

import random
import warnings

import pytest
import torvex as t
from helpers import outcome, raises
from torvex import Atom, Candle, OverlayInfo, PaperWallet, SchemaBuilder, Selector, Snapshot, SpecError, load_spec

HOUR = 3_600_000
CLOSES = [100 + (hour * 37 % 23) for hour in range(24 * 20)]


def bar(closes):
    return Candle(closes[0] - 0.25, max(closes) + 1, min(closes) - 1, closes[-1], 1.0)


def columns(**cells):
    builder = SchemaBuilder()
    for name, value in cells.items():
        {bool: builder.add_bool, float: builder.add_real}[type(value)](name)
    return OverlayInfo(builder.finish(), list(cells.values()))


def shuffled(seed):
    """Hours, days that come with their last hour, and what is paid for holding: in any order."""
    order, bars = random.Random(seed), []
    for hour, close in enumerate(CLOSES):
        entries = [(Selector("BTC", "1h"), Atom(bar([close]), time=hour * HOUR))]
        if hour % 24 == 23:
            entries.append((Selector("BTC", "1d"), Atom(bar(CLOSES[hour - 23 : hour + 1]), time=(hour - 23) * HOUR)))
        if hour % 8 == 0:
            entries.append((Selector("BTC", "funding"), Atom(None, columns(rate=0.5), hour * HOUR)))
        order.shuffle(entries)
        bars.append(Snapshot())
        for key, atom in entries:
            bars[-1].push(key, atom)
    return bars


def run(document, bars):
    return load_spec(document).run(PaperWallet(10_000.0), bars)


def test_orders_fill_at_the_open_of_the_finest_cadence():
    average = "!sma {period: 3, source: !close {source: !pick {symbol: BTC}}}"
    trend = f"{{root: BTC, long: {{enter: !lt {{lhs: {average}, rhs: 110}}, exit: !gt {{lhs: !hour {{}}, rhs: 21}}}}}}"
    reports = [run(trend, shuffled(seed)) for seed in range(5)]
    assert all(outcome(report) == outcome(reports[0]) for report in reports)
    assert len(reports[0].fills) > 20
    assert all(fill.order.price == CLOSES[fill.bar] - 0.25 for fill in reports[0].fills)


def test_days_are_not_read_from_hours():
    average = "!sma {period: 10, source: !close {source: !pick {freq: 1d}}}"
    report = run(f"{{root: BTC, long: {{enter: !gt {{lhs: {average}, rhs: 0}}}}}}", shuffled(1))
    assert [fill.bar for fill in report.fills] == [240]


def days(hours):
    """Days of two symbols, each of which comes with the last of so many hours at its price."""
    for day in range(100):
        for hour in range(max(hours, 1)):
            snapshot = Snapshot()
            for symbol, step in ("BTC", 37), ("ETH", 5):
                atom = Atom(bar([100 + day * step % 23]))
                if hours:
                    snapshot.push(Selector(symbol, "1h"), atom)
                if hour + 1 >= hours:
                    snapshot.push(Selector(symbol, "1d"), atom)
            yield snapshot


def trades_by_day(strategy, hours=0):
    fills = strategy.run(PaperWallet(1000.0), list(days(hours))).fills
    return [(fill.bar // max(hours, 1), fill.order.symbol, pytest.approx(fill.order.signed_units)) for fill in fills]


OF_DAYS = "root: !pick {symbol: BTC, freq: 1d}"
RISES = "long: {enter: !gt {lhs: close, rhs: !sma {period: 5}}, exit: !lt {lhs: close, rhs: !sma {period: 5}}}"
SHARPE = f"!sharpe {{strategy: {{{OF_DAYS}, {RISES}}}, period: 10, bars_per_year: 365}}"
SPREAD = "!sub {lhs: !close {source: !pick {symbol: BTC, freq: 1d}}, rhs: !close {source: !pick {symbol: ETH, freq: 1d}}}"


@pytest.mark.parametrize(
    "document",
    [
        f"{{{OF_DAYS}, {RISES}, sizing: !equity_vol_target {{target: 0.5, window: 10, bars_per_year: 365, seed: 0.5}}}}",
        f"{{{OF_DAYS}, {RISES}, sizing: !fractional_kelly {{kelly_fraction: 0.01, window: 3, seed: 0.5}}}}",
        f"{{{OF_DAYS}, {RISES}, sizing: !drawdown_throttle {{max_drawdown: 0.9}}}}",
        f"{{{OF_DAYS}, long: {{enter: !gt {{lhs: {SHARPE}, rhs: 6}}, exit: !lt {{lhs: {SHARPE}, rhs: 6}}}}}}",
        f"{{{OF_DAYS}, long: {{enter: true}}, sizing: 0.5, rebalance_on: !every 7}}",
        f"{{left: BTC, right: ETH, enter: !lt {{lhs: {SPREAD}, rhs: 0}}, rebalance_on: !every 7}}",
        f"{{children: [{{strategy: {{{OF_DAYS}, {RISES}}}}}, {{strategy: {{{OF_DAYS}}}}}], rebalance_on: !every 7}}",
    ],
)
@pytest.mark.filterwarnings("ignore:BTC was traded on bar")
def test_documents_over_days_trade_alike_beside_hours(document):
    alone = trades_by_day(load_spec(document))
    assert len(alone) > 5
    assert trades_by_day(load_spec(document), 7) == alone


def closes(symbol):
    return t.close(t.pick(symbol, "1d"))


def rises(symbol):
    return closes(symbol) > t.sma(closes(symbol), 5)


TREND = t.Strategy("BTC").long_on(rises("BTC"), ~rises("BTC"))


@pytest.mark.parametrize(
    "strategy",
    [
        t.PairsStrategy("BTC", "ETH").on(closes("BTC") < closes("ETH")).rebalance_on(t.every(7)),
        t.MultiAssetStrategy().long_on(rises, lambda symbol: ~rises(symbol)).rebalance_on(t.every(7)),
        t.BasketStrategy().scored_by(closes).sized_by(lambda _: t.value(0.5)).top_bottom(1, 0).rebalance_on(t.every(3)),
        t.Portfolio().add("trend", TREND).add("half", TREND.position_sizing(t.value(0.5))).rebalance_on(t.every(7)),
    ],
)
@pytest.mark.filterwarnings("ignore:the cash was short")
def test_strategies_over_days_trade_alike_beside_hours(strategy):
    alone = trades_by_day(strategy)
    assert len(alone) > 5
    assert trades_by_day(strategy, 7) == alone


def weeks(are_there):
    """Days of two symbols, and behind every fifth their weeks in a row of their own: those have opened before them."""
    rows = []
    for day in range(0, 100, 5):
        closes = {symbol: [100 + (day + n) * step % 23 for n in range(5)] for symbol, step in (("BTC", 7), ("ETH", 10))}
        cadences = [("1d", slice(n, n + 1)) for n in range(5)] + [("1w", slice(0, 5))] * are_there
        for cadence, part in cadences:
            rows.append(Snapshot())
            for symbol, prices in closes.items():
                rows[-1].push(Selector(symbol, cadence), Atom(bar(prices[part])))
    return rows


@pytest.mark.parametrize(
    "document",
    [
        f"{{root: BTC, {RISES}}}",
        f"{{{OF_DAYS}, long: {{enter: true, stop_loss: !mul {{lhs: peak, rhs: 0.9}}}}}}",
        f"{{universe: !any_of [BTC, ETH], {RISES}, sizing: 0.4, rebalance_on: !every 7}}",
        f"{{left: BTC, right: ETH, long_spread: {{enter: !lt {{lhs: {SPREAD}, rhs: 0}}, exit: !gt {{lhs: {SPREAD}, rhs: 0}}}}}}",
        "{selection: !top_bottom {longs: 1, shorts: 0}, score: close, sizing: 0.5}",
        f"{{children: [{{strategy: {{root: BTC, {RISES}}}}}, {{strategy: {{root: ETH, {RISES}}}}}]}}",
    ],
)
def test_nobody_trades_at_a_week_whose_days_have_passed(document):
    def traded(parts):
        state, fills = None, []
        for part in parts:
            report, state = load_spec(document).run_resumable(PaperWallet(1000.0), part, resume=state and t.RunState(state.to_json()))
            fills += [(fill.order.symbol, fill.order.kind, fill.order.signed_units, fill.order.price) for fill in report.fills]
        return fills

    alone = traded([weeks(False)])
    assert len(alone) > 5
    assert traded([weeks(True)]) == alone
    assert traded([row] for row in weeks(True)) == alone


STOCK_BY_COIN = "{enter: !WHEN {lhs: !close {source: !pick {symbol: COIN}}, rhs: 100}, exit: !UNLESS {lhs: !close {source: !pick {symbol: COIN}}, rhs: 100}}"


@pytest.mark.parametrize("in_own_rows", [False, True])
@pytest.mark.parametrize("when, unless", [("crosses_above", "crosses_below"), ("gt", "lt")])
@pytest.mark.parametrize(
    "document",
    [
        "{root: STOCK, long: SIDE}",
        "{universe: !any_of [STOCK], long: SIDE}",
        "{left: STOCK, right: COIN, long_spread: SIDE}",
        "{children: [{strategy: {root: STOCK, long: SIDE}}]}",
        "{children: [{strategy: {root: STOCK, long: SIDE}}, {strategy: {universe: !any_of [STOCK], long: SIDE}}]}",
    ],
)
def test_nobody_trades_at_the_open_of_a_week_that_has_begun(document, when, unless, in_own_rows):
    """A stock has weeks alone, and its rules read the days of a coin."""
    side = STOCK_BY_COIN.replace("WHEN", when).replace("UNLESS", unless)

    def traded(turns, cut):
        """The weeks at whose opens the stock is bought and sold, where the coin rises above 100, or falls, on some days."""
        rows = []
        for day in range(40):
            rises = sum(turn <= day for turn in turns) % 2
            rows.append(Snapshot())
            rows[-1].push(Selector("COIN", "1d"), Atom(bar([110 if rises else 90])))
            if day % 5 == 4:
                if in_own_rows:
                    rows.append(Snapshot())
                rows[-1].push(Selector("STOCK", "1w"), Atom(Candle(100 + day // 5, 200, 50, 103, 1.0)))
        state, weeks = None, []
        for part in (rows[:cut], rows[cut:]):
            report, state = load_spec(document.replace("SIDE", side)).run_resumable(
                PaperWallet(1000.0), part, resume=state and t.RunState(state.to_json())
            )
            weeks += [fill.order.price - 100 for fill in report.fills if fill.order.symbol == "STOCK"]
        return weeks

    for turns, weeks in {
        (9,): [2],  # a Friday
        (10,): [3],  # a Monday
        (12,): [3],
        (12, 13): [],  # taken back
        (9, 12): [2, 3],  # too late to take back
        (9, 11, 12, 13): [2, 3],
        (12, 13, 18): [4],
    }.items():
        assert [traded(turns, cut) for cut in (10, 13, 14, 15, 16)] == [weeks] * 5, turns


@pytest.mark.parametrize("candle", [None, Candle(*[float("nan")] * 5)])
@pytest.mark.parametrize("document", [f"{{root: BTC, {RISES}}}", "!ma_crossover {root: BTC, fast: 3, slow: 8}"])
def test_a_funding_rate_between_two_bars_is_no_bar_of_a_price(document, candle):
    prices = [{"BTC": Atom(bar([close]))} for close in CLOSES]
    rate = {"BTC": Atom(candle, columns(rate=0.5))}
    alone, beside = run(document, prices), run(document, [row for price in prices for row in (price, rate)])
    assert len(alone.fills) > 50
    assert [(fill.bar // 2, fill.order.units) for fill in beside.fills] == [(fill.bar, fill.order.units) for fill in alone.fills]


def test_a_column_is_read_from_the_entry_that_has_it():
    paid = "!get {key: rate, source: !pick {symbol: BTC}}"
    report = run(f"{{root: BTC, long: {{enter: !gt {{lhs: {paid}, rhs: 0}}, exit: !lt {{lhs: 0, rhs: 1}}}}}}", shuffled(1))
    assert {fill.bar % 8 for fill in report.fills if fill.order.side == "buy"} == {1}


def test_columns_that_differ_from_symbol_to_symbol():
    bars = [
        {
            "BTC": Atom(bar([close]), columns(rate=float(close), halted=False)),
            "ETH": Atom(bar([close]), columns(basis=float(close), halted=float(close))),
        }
        for close in CLOSES
    ]
    document = "{{root: BTC, long: {{enter: !gt {{lhs: !get {{key: {}, source: !pick {{symbol: {}}}}}, rhs: 110}}}}}}"
    read = (("rate", "BTC"), ("basis", "ETH"), ("halted", "ETH"))
    rate, *others = (outcome(run(document.format(*column), bars)) for column in read)
    assert rate[1] and others == [rate, rate]
    both = [Snapshot() for _ in bars]
    for row, snapshot in zip(bars, both):
        snapshot.push(Selector("BTC", "1h"), row["BTC"])
        snapshot.push(Selector("BTC", "1d"), row["ETH"])
    with raises(SpecError, 'overlay column "halted" is '):
        run(document.format("halted", "BTC"), both)


IN_HALTS = "{enter: !get {key: halted}, exit: !not {get: {key: halted}}}"
IF_KNOWN = "{enter: !has_column {name: basis}}"
IN_HALTS_OF_BTC = f"{{root: BTC, long: {IN_HALTS}}}"


@pytest.mark.filterwarnings("ignore:nothing was traded")
@pytest.mark.parametrize(
    "document, in_one, in_parts",
    [
        (IN_HALTS_OF_BTC, 40, 1),
        (f"{{root: BTC, long: {IF_KNOWN}}}", 0, 0),
        (f"{{root: ETH, long: {IF_KNOWN}}}", 1, 1),
        (f"{{universe: !any_of [BTC, SOL], long: {IN_HALTS}}}", 40, 1),
        (f"{{universe: !any_of [BTC, SOL], long: {IF_KNOWN}}}", 0, 0),
        (f"{{universe: !any_of [BTC, ETH], long: {IF_KNOWN}}}", 1, 1),
        ("{left: BTC, right: SOL, enter: !has_column {name: basis}}", 0, 0),
        ("{left: BTC, right: ETH, enter: !has_column {name: basis}}", 2, 2),
        (f"{{children: [{{strategy: {IN_HALTS_OF_BTC}}}, {{strategy: {{root: SOL, long: {IF_KNOWN}}}}}]}}", 40, 1),
    ],
)
@pytest.mark.filterwarnings("ignore:a rule of this strategy reads")
def test_a_rule_goes_by_the_columns_of_its_own_series(document, in_one, in_parts):
    """Also in a second part of the run, whose bars have no columns."""
    spec, wallet = load_spec(document), PaperWallet(1000.0)
    bars = [
        {
            "BTC": Atom(bar([100.0]), columns(halted=hour % 2 == 0)),
            "ETH": Atom(bar([100.0]), columns(basis=0.5, halted=0.5)),
            "SOL": Atom(bar([100.0])),
        }
        for hour in range(41)
    ]
    assert len(spec.run(PaperWallet(1000.0), bars).fills) == in_one
    first, state = spec.run_resumable(wallet, bars[:1])
    rest, _ = spec.run_resumable(wallet, [{symbol: bar([100.0]) for symbol in row} for row in bars], resume=state)
    assert len(first.fills + rest.fills) == in_parts


def test_rules_over_a_frame_that_never_have_a_value_are_told_of():
    frame = {"close": [1.0, 2.0, 3.0]}
    rate = t.get_real(columns(rate=1.0).schema, "rate")
    for rule in (t.hour() > 5, rate > 0, (t.close() > 1) & t.is_weekday()):
        strategy = t.Strategy("BTC").long_on(rule, rate > 1)
        with pytest.warns(UserWarning, match="a rule of this strategy reads .*an overlay column of the bars") as told:
            strategy.run(PaperWallet(100.0), frame)
        assert len(told) == 1
        with pytest.warns(UserWarning, match="this indicator reads .* of the bars, and they have none"):
            assert not rule.feed(frame).any()
    with warnings.catch_warnings():
        warnings.simplefilter("error")
        (t.close() > 1).feed(frame)
        wallet = PaperWallet(100.0)
        with pytest.raises(UserWarning):
            strategy.run(wallet, frame)
        assert t.Strategy("BTC").long_on(t.close() > 1).run(wallet, frame).fills
