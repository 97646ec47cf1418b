"""What runs and gives a plausible number, but is hardly meant: whoever begins it is warned once, at his own line."""

import pickle
import warnings

import numpy
import pandas
import pytest
import torvex as t
from helpers import raises
from samples import FRAME, OTHER_FRAME
from torvex import Atom, Candle, PaperWallet, close, pick, sma

TREND = close() > sma(close(), 5)
GOLD = t.Strategy("GOLD").long_on(TREND, ~TREND)
GOLD_BY_NAME = t.Strategy("GOLD").long_on(close(pick("GOLD")) > sma(close(pick("GOLD")), 5))
DOCUMENT = "{root: GOLD, long: {enter: !gt {lhs: close, rhs: !sma {period: 5}}}}"
TIMES = [int(date.timestamp() * 1000) for date in FRAME.index]


def bars(times=TIMES, frame=FRAME, symbol="GOLD"):
    rows = zip(frame.to_numpy().tolist(), times)
    return [{symbol: Candle(*row) if time is None else Atom(Candle(*row), time=time)} for row, time in rows]


UNTIMED = bars([None] * len(FRAME))


def run(document=DOCUMENT, snapshots=bars(), **wallet):
    return t.load_spec(document).run(PaperWallet(1000.0, **wallet), snapshots)


def warned(call):
    """The texts of the warnings that a call gives, all of them at its own line."""
    with warnings.catch_warnings(record=True) as caught:
        warnings.simplefilter("always")
        call()
    assert {(warning.category, warning.filename) for warning in caught} <= {(UserWarning, __file__)}
    return [str(warning.message) for warning in caught]


def with_gap(frame, name="close"):
    return frame.assign(**{name: frame[name].mask(numpy.arange(len(frame)) == 200)})


# --- bars ---

ODD_FRAMES = [
    (FRAME[::-1], "the dates of the rows go back in time"),
    (FRAME.set_index(FRAME.index.astype(str))[::-1], "the dates of the rows go back in time"),
    (FRAME.rename_axis("Date").reset_index()[::-1], "the dates of the rows go back in time"),
    (pandas.concat([FRAME[9:], FRAME[5:]]), "the dates of the rows go back in time"),
    (FRAME.rename_axis("datetime").reset_index().iloc[[0, *range(200, 1, -1), *range(201, 300)]], "the dates of the rows go back"),
    (FRAME.assign(date=FRAME.index.astype(str)).iloc[[0, *range(200, 1, -1), *range(201, 300)]].reset_index(drop=True), "go back"),
    (FRAME.assign(open_time=TIMES).reset_index(drop=True)[::-1], "the dates of the rows go back in time"),
    (FRAME.loc[FRAME.index.repeat(2)], "the index has a date twice"),
    (with_gap(FRAME), "row 200 has prices, but its close is NaN"),
    (with_gap(FRAME, "low"), "row 200 has prices, but its low is NaN"),
    (FRAME.rename(columns={"high": "hihg"}), "the frame has no column `high`, though it has `open` and `low`"),
]


@pytest.mark.parametrize("frame, text", ODD_FRAMES)
def test_odd_frames(frame, text):
    for call in (lambda: t.atr(5).feed(frame), lambda: GOLD.run(PaperWallet(1000.0), frame)):
        (told,) = warned(call)
        assert text in told


BOTH = pandas.concat({"GOLD": FRAME, "TIN": FRAME}, names=["symbol", "date"])

ODD_BARS = [
    (bars()[::-1], "the bars go back in time, from 2024-03-01T12:00:00Z to 2024-03-01T05:00:00Z"),
    (bars()[:20] + bars(symbol="TIN")[:20], "the bars go back in time"),
    ([bar for bar in bars() for _ in range(2)], "two bars have the same time, 2023-12-05T07:00:00Z"),
    (bars([time // 1000 for time in TIMES]), "no milliseconds since 1970: the first would be 1970-01-20T"),
    (bars([time * 1000 for time in TIMES]), "no milliseconds since 1970"),
    (bars(frame=with_gap(FRAME, "open")), "bar 200 of GOLD has prices, but its open is NaN"),
]


@pytest.mark.parametrize("snapshots, text", ODD_BARS)
def test_odd_bars(snapshots, text):
    gold = t.open(pick("GOLD"))
    each = t.MultiAssetStrategy().long_on(lambda symbol: close(pick(symbol)) > 1).position_sizing(lambda _: t.value(0.5))
    calls = [
        lambda: gold.feed(snapshots),
        lambda: each.run(PaperWallet(1000.0), snapshots),
        lambda: run(snapshots=snapshots),
        lambda: t.load_spec(DOCUMENT).warm_up(PaperWallet(1000.0), snapshots),
        lambda: t.optimize(DOCUMENT, snapshots, grid=[{}], bars_per_year=1252),
    ]
    for call in calls:
        (told,) = warned(call)
        assert text in told


def test_bars_that_open_outside_of_themselves():
    slip = FRAME.assign(open=FRAME.open.mask(numpy.arange(len(FRAME)) == 200, FRAME.open * 10))
    for place, call in (("row 200", lambda: GOLD.run(PaperWallet(1000.0), slip)), ("bar 200 of GOLD", lambda: run(snapshots=bars(frame=slip)))):
        (told,) = warned(call)
        assert told.startswith(f"{place} opens at ") and "counts as none" in told


def test_sound_bars_are_not_told_of():
    """Gaps, holidays, several symbols and several cadences are sound, and so is an index that is no date."""
    apart = [bar for pair in zip(bars(), bars([time + 3_600_000 for time in TIMES], symbol="TIN")) for bar in pair]
    joined = FRAME.reindex(FRAME.index.union(FRAME.index + pandas.Timedelta("1h")))
    daily = t.Snapshot()
    daily.push(("GOLD", "1d"), Atom(Candle(1, 1, 1, 1, 1), time=TIMES[0]))
    hourly = [t.Snapshot({("GOLD", "7h"): bar["GOLD"]}) for bar in bars()]
    rate = t.SchemaBuilder()
    rate.add_real("rate")
    schema = rate.finish()

    def funding(time):
        return Atom(overlays=t.OverlayInfo(schema, [0.1]), time=time)

    berlin = pandas.date_range("2024-10-26", periods=len(FRAME), freq="30min", tz="Europe/Berlin").tz_localize(None)
    half_hours = FRAME.set_axis(berlin)  # on the 27th there is an hour twice
    calls = [
        lambda: t.atr(5).feed(half_hours),
        lambda: t.atr(5).feed(half_hours[::2]),
        lambda: t.atr(5).feed(half_hours.set_axis(berlin.astype(str))),
        lambda: close(pick("GOLD")).feed(bars([int(date.timestamp() * 1000) for date in berlin[::2]], FRAME[::2])),
        lambda: t.atr(5).feed(joined),
        lambda: t.atr(5).feed(FRAME[["close"]]),
        lambda: t.atr(5).feed(FRAME.reset_index(drop=True)[::-1]),
        lambda: t.atr(5).feed(FRAME[:0]),
        lambda: t.atr(5).feed(FRAME.assign(time=FRAME.index.where(FRAME.close > 100)).reset_index(drop=True)),
        lambda: close(pick("GOLD")).feed(apart + UNTIMED),
        lambda: close(pick("GOLD")).feed([*hourly[:4], daily, *hourly[4:]]),
        lambda: close(pick("GOLD")).feed([bar for gold in bars() for bar in (gold, {"GOLD": funding(gold["GOLD"].time)})]),
        lambda: run(snapshots=apart),
        lambda: t.identity().feed(FRAME["close"]),
    ]
    assert [warned(call) for call in calls] == [[]] * len(calls)


def dated(frame, symbol="GOLD"):
    """The bars of a symbol by their times."""
    return dict(zip(frame.index, bars([int(date.timestamp() * 1000) for date in frame.index], frame, symbol)))


HOURS = FRAME.set_axis(pandas.date_range("2024-01-01", periods=len(FRAME), freq="h"))
DAYS = HOURS.resample("D").agg({"open": "first", "high": "max", "low": "min", "close": "last", "volume": "sum"})


def beside_hours(days, fill=False):
    """Hours, each with the day that has its time, or with the last one before it."""
    days, row, last = dated(days, "DAY"), [], {}
    for time, hour in dated(HOURS).items():
        last = days.get(time, last if fill else {})
        row.append({**hour, **last})
    return row


def in_rows_of_their_own(days):
    rows = {**dated(HOURS.shift(30, freq="min")), **dated(days, "DAY")}
    return [rows[time] for time in sorted(rows)]


ODD_ROWS = [
    (beside_hours(DAYS), "the bars of DAY come with the first of those of GOLD that they span"),
    (in_rows_of_their_own(DAYS), "the bars of DAY come with the first of those of GOLD that they span"),
    (beside_hours(DAYS.shift(1, freq="D"), fill=True), "the bar of DAY of 2024-01-02T00:00:00Z comes again on the next row"),
    ([bar for pair in zip(bars(), bars(symbol="TIN")) for bar in pair], "the bars of GOLD and TIN of 2023-12-05T14:00:00Z come one after the other"),
    ([{**gold, **tin} for gold, tin in zip(bars()[:-9], bars(symbol="TIN")[9:])], "`zip` puts together what begins on other dates"),
]


@pytest.mark.parametrize("snapshots, text", ODD_ROWS)
def test_bars_of_other_times_beside_each_other(snapshots, text):
    for call in (lambda: close(pick("GOLD")).feed(snapshots), lambda: run(snapshots=snapshots)):
        (told,) = warned(call)
        assert text in told


def test_longer_bars_where_they_belong():
    for days in (DAYS.shift(23, freq="h"), DAYS.shift(1, freq="D")):
        assert warned(lambda: run(snapshots=beside_hours(days))) == []
        assert warned(lambda: run(snapshots=in_rows_of_their_own(days))) == []


def priced_anew(factor, row=150):
    """From some row on."""
    return pandas.concat([FRAME[:row], FRAME[row:] * ([factor] * 4 + [1])])


def test_splits_that_nobody_has_adjusted():
    for factor, advice in ((0.25, "loss. Divide all earlier prices by 4"), (10, "gain. Multiply all earlier prices by 10")):
        split = priced_anew(factor)
        for place, call in (
            ("row 150", lambda: GOLD.run(PaperWallet(1000.0), split)),
            ("row 150", lambda: GOLD.run(PaperWallet(1000.0), split[["close"]])),
            ("bar 150 of GOLD", lambda: run(snapshots=bars(frame=split))),
        ):
            (told,) = warned(call)
            assert told.startswith(f"{place} opens at ") and advice in told
    crash = priced_anew(0.5)
    crash.iloc[150, :2] *= 2  # within a day
    for frame in (crash, priced_anew(0.7), priced_anew(0.5, 298), priced_anew(0.5)[["close"]]):
        assert warned(lambda: GOLD.run(PaperWallet(1000.0), frame)) == []


def test_bars_that_come_backwards():
    """Without times nothing else tells, nor where the columns of a frame have another order than those of a candle."""
    unnamed = FRAME[["close", "high", "low", "open", "volume"]].set_axis(FRAME.columns, axis=1)
    for frame in (unnamed, FRAME[::-1].reset_index(drop=True)):
        for call in (lambda: GOLD.run(PaperWallet(1000.0), frame), lambda: run(snapshots=bars([None] * len(frame), frame))):
            (told,) = warned(call)
            assert "the newest come first, or open and close are swapped" in told


# --- rules and accounts ---


def test_rules_that_read_what_no_bar_has():
    monthly = "{root: GOLD, long: {enter: monthly}}"
    each = t.MultiAssetStrategy().long_on(lambda symbol: t.hour(pick(symbol)) > 5)
    basket = t.BasketStrategy().rebalance_on(t.changed(t.month(pick("GOLD")))) if hasattr(t, "changed") else each
    calls = [
        lambda: run(monthly, UNTIMED),
        lambda: run("{long: {enter: !gt {lhs: !hour , rhs: 5}}}", UNTIMED),
        lambda: run(f"{{children: [{{name: a, strategy: {monthly}}}]}}", UNTIMED),
        lambda: each.run(PaperWallet(1000.0), UNTIMED),
        lambda: t.Portfolio().add("a", each).run(PaperWallet(1000.0), UNTIMED),
        lambda: basket.run(PaperWallet(1000.0), UNTIMED),
        lambda: t.load_spec(monthly).warm_up(PaperWallet(1000.0), UNTIMED),
        lambda: t.hour(pick("GOLD")).feed(UNTIMED),
    ]
    for call in calls:
        (told,) = warned(call)
        assert "reads the time of the bars, and they have none" in told
    assert warned(lambda: run(monthly)) == []


def test_a_run_that_could_never_trade():
    def document(days):
        return f"{{root: GOLD, long: {{enter: !gt {{lhs: close, rhs: !sma {{period: {days}}}}}}}}}"

    for call in (
        lambda: run(document(301)),
        lambda: t.Strategy("GOLD").long_on(close() > sma(close(), 301)).run(PaperWallet(1000.0), FRAME),
    ):
        (told,) = warned(call)
        assert "waits for 301 bars until its start no longer shows, and there were 300" in told


def test_a_run_that_trades_nothing():
    never, always = (f"{{root: GOLD, long: {{enter: !gt {{lhs: close, rhs: {price}}}}}, sizing: %s}}" for price in (9999, 1))
    (told,) = warned(lambda: run(never % 1))
    assert told.startswith("nothing was traded, nor ordered, on 300 bars: no entry was ever true")
    wallet = PaperWallet(1000.0)
    wallet.set_costs_for("GOLD", {"commission": {"fixed": {"amount": 5000}}})
    (told,) = warned(lambda: t.load_spec(always % 1).run(wallet, bars()))
    assert "orders were refused, the first on bar 1 in GOLD: insufficient funds" in told
    # Some days pass without a trade, and a search has such points.
    assert warned(lambda: run(never % 1, bars()[:10])) == []
    assert searched("{enter: !gt {lhs: close, rhs: !param ABOVE}}", bars(), grid=[{"ABOVE": 9999}], bars_per_year=1252) == []


def test_a_changed_strategy_that_was_thrown_away():
    """No method changes a strategy, and a run without a size would look as good as any."""
    half = t.value(0.5)
    each = t.MultiAssetStrategy().long_on(lambda symbol: close(pick(symbol)) > 1)
    for strategy, change, rows in (
        (t.Strategy("GOLD").long_on(TREND, ~TREND), lambda strategy: strategy.position_sizing(half), FRAME),
        (each, lambda strategy: strategy.position_sizing(lambda _: half), bars()),
        (t.Portfolio().add("a", GOLD), lambda strategy: strategy.add("b", GOLD), bars()),
    ):
        changed = change(strategy)
        assert warned(lambda: strategy.run(PaperWallet(1000.0), rows)) == []
        assert warned(lambda: changed.run(PaperWallet(1000.0), rows)) == []
        del changed
        change(strategy).rebalance_on(t.every(20)).run(PaperWallet(1000.0), rows)
        with pytest.raises(TypeError):
            strategy.rebalance_on(5)
        assert warned(lambda: strategy.run(PaperWallet(1000.0), rows)) == []
        change(strategy)
        (told,) = warned(lambda: strategy.run(PaperWallet(1000.0), rows))
        assert "a changed copy of this strategy was thrown away" in told


def test_a_run_that_mostly_waits():
    def waiting(days):
        return t.Strategy("GOLD").long_on(close() > sma(close(), days)).run(PaperWallet(1000.0), FRAME)

    (told,) = warned(lambda: waiting(200))
    assert "nothing was traded on the first 200 of 300 bars" in told
    assert warned(lambda: waiting(120)) == []


def test_a_portfolio_that_waits_for_its_youngest_symbol():
    """Its children begin together."""

    def waiting(listed):
        both = [{**gold, **(tin if day >= listed else {})} for day, (gold, tin) in enumerate(zip(bars(), bars(symbol="TIN")))]
        tin = t.Strategy("TIN").long_on(close(pick("TIN")) > sma(close(pick("TIN")), 5))
        return t.Portfolio().add("old", GOLD_BY_NAME).add("young", tin).run(PaperWallet(1000.0), both)

    (told,) = warned(lambda: waiting(200))
    assert "on the first 205 of 300 bars" in told and "`young` waits for 5 bars of TIN" in told
    assert warned(lambda: waiting(100)) == []


def test_an_entry_and_an_exit_that_hold_together():
    """Each bar then opens or closes a position, which is free as long as nobody has set costs."""
    rises = close() > sma(close(), 5)
    for exit, is_told in ((t.rsi(close(), 3) > 40, True), (~rises, False)):
        told = warned(lambda: t.Strategy("GOLD").long_on(rises, exit).run(PaperWallet(1000.0), FRAME))
        assert ["hold together take turns" in text for text in told] == [True] * is_told


def test_a_size_that_has_come_to_nothing():
    """Without a size there are no trades, and without trades no other size."""
    traded = "{root: GOLD, long: {enter: !%s {lhs: close, rhs: !sma {period: 2}}, exit: !%s {lhs: close, rhs: !sma {period: 2}}}, sizing: %s}"
    ups_and_downs = [{"GOLD": Candle(*[100.0 + 5 * (day % 4 > 1) + day % 3] * 4, 1)} for day in range(300)]
    kelly = "!fractional_kelly {window: 5, kelly_fraction: 0.5, seed: 0.3}"
    (told,) = warned(lambda: run(traded % ("gt", "lt", kelly), ups_and_downs))
    assert "GOLD was traded on bar" in told and "has been 0 since" in told
    assert warned(lambda: run(traded % ("gt", "lt", "0.3"), ups_and_downs)) == []


def test_costs_that_are_never_charged():
    def trade(symbols, costs, snapshots, **settings):
        wallet = PaperWallet(1000.0, **settings)
        wallet.set_costs_for_all(symbols, costs)
        return t.load_spec(DOCUMENT).run(wallet, snapshots)

    fee, yearly = {"commission": {"fixed": {"amount": 1}}}, {"carry": {"annual": {"rate": 0.1}}}
    (told,) = warned(lambda: trade(["gold"], fee, bars()))
    assert "costs for `gold`, which the bars never carry, and none for `GOLD`" in told
    assert warned(lambda: trade(["GOLD", "TIN"], fee, bars())) == []
    (told,) = warned(lambda: trade(["GOLD"], {"commission": {"percentage": {"rate": 0.1}}}, bars()))
    assert "a commission takes 10 % of each trade in GOLD" in told
    for kind in ("spread", "slippage"):
        (told,) = warned(lambda: trade(["GOLD"], {kind: {"bps": {"bps": 0.0005}}}, bars()))
        assert f"the {kind} of GOLD is next to nothing" in told and "0.05 % is 5" in told
        assert warned(lambda: trade(["GOLD"], {kind: {"bps": {"bps": 0.1}}}, bars())) == []
    assert warned(lambda: trade(["GOLD"], {"spread": {"absolute": {"amount": 1e-7}}}, bars())) == []
    with_index = [{**bar, "INDEX": bar["GOLD"]} for bar in bars()]  # which is never traded
    assert warned(lambda: trade(["GOLD", "TIN"], fee, with_index)) == []

    for call in (lambda: trade(["GOLD"], yearly, UNTIMED), lambda: run(snapshots=UNTIMED, margin_rate=0.05)):
        (told,) = warned(call)
        assert "the bars have no times: it charges nothing" in told
    assert warned(lambda: trade(["GOLD"], yearly, bars())) == []
    assert warned(lambda: trade(["GOLD"], yearly, UNTIMED, bar_freq="7h")) == []


def test_an_account_that_has_traded_over_the_same_bars():
    """A cell of a notebook that runs twice."""
    half = GOLD.position_sizing(t.value(0.5))
    written = t.load_spec("{root: GOLD, sizing: 0.5, long: {enter: !gt {lhs: close, rhs: 1}}}")
    for strategy, rows in (half, FRAME), (written, UNTIMED), (t.Portfolio().add("a", half), bars()):
        wallet = PaperWallet(1000.0)
        assert warned(lambda: strategy.run(wallet, rows[:200])) == []
        (told,) = warned(lambda: strategy.run(wallet, rows[:200]))
        assert "the account has traded over these bars before" in told
        assert warned(lambda: strategy.run(wallet, rows[200:])) == []
        wallet.reset()
        assert warned(lambda: strategy.run(wallet, rows[200:])) == []


def test_costs_that_bars_do_not_tell():
    def with_rate(rate):
        schema = t.SchemaBuilder()
        schema.add_real("rate")
        overlays = t.OverlayInfo(schema.finish(), [rate])
        return [{"GOLD": Atom(Candle(*row), overlays, time)} for row, time in zip(FRAME.to_numpy().tolist(), TIMES)]

    still = FRAME.assign(volume=0)
    funding, by_volume = {"carry": {"funding": {"column": "rate"}}}, {"slippage": {"volume_participation": {"coefficient": 1}}}
    for costs, lacking, told_by, text in (
        (funding, (bars(), with_rate(numpy.nan), FRAME), with_rate(0.01), "the funding of GOLD is read from the column `rate`"),
        (by_volume, (bars(frame=still), still), bars(), "the slippage of GOLD goes by volume, and its bars have none"),
    ):
        for market in lacking:
            wallet = PaperWallet(1000.0)
            wallet.set_costs_for("GOLD", costs)
            strategy = GOLD if isinstance(market, pandas.DataFrame) else t.load_spec(DOCUMENT)
            (told,) = warned(lambda: strategy.run(wallet, market))
            assert text in told
        settings = dict(grid=[{}], cash=1000.0, costs=costs, bars_per_year=1252)
        (told,) = warned(lambda: t.optimize(DOCUMENT, lacking[0], **settings))
        assert text in told
        assert warned(lambda: t.optimize(DOCUMENT, told_by, **settings)) == []


def test_costs_of_an_interval_that_nobody_tells():
    hourly = {"commission": {"by_interval": {"7h": {"fixed": {"amount": 1}}}}}
    (told,) = warned(lambda: PaperWallet(1000.0).set_costs_for("GOLD", hourly))
    assert "the commission of GOLD is set for some intervals of bars alone" in told and '`freq="1h"`' in told
    assert warned(lambda: PaperWallet(1000.0).set_costs_for("GOLD", hourly, freq="7h")) == []
    for default, is_told in (("none", True), ({"fixed": {"amount": 1}}, False)):
        known = {"commission": {"default": default, **hourly["commission"]}}
        assert len(warned(lambda: PaperWallet(1000.0).set_costs_for("GOLD", known))) == is_told

    search = dict(grid=[{}], cash=1000.0, costs=hourly, bars_per_year=1252)
    (told,) = warned(lambda: t.optimize(DOCUMENT, bars(), **search))
    assert "that of its own is not known" in told
    tagged = [t.Snapshot({("GOLD", "7h"): bar["GOLD"]}) for bar in bars()]
    assert warned(lambda: t.optimize(DOCUMENT, tagged, **search)) == []

    by_name = {symbol: {"commission": {"by_symbol": {symbol: {"fixed": {"amount": 1}}}}} for symbol in ("gold", "GOLD")}
    (told,) = warned(lambda: t.optimize(DOCUMENT, bars(), **search | dict(costs=by_name["gold"])))
    assert "the commission is set for `gold`, which the bars never carry" in told
    assert warned(lambda: t.optimize(DOCUMENT, bars(), **search | dict(costs=by_name["GOLD"]))) == []


def test_an_order_by_hand_that_its_bar_refuses():
    wallet = PaperWallet(1000.0)
    wallet.update("GOLD", 100.0)
    wallet.set("GOLD", "buy", 10)
    (told,) = warned(lambda: wallet.update("GOLD", 101.0))
    assert told == "the market order in GOLD has not traded, and is gone: insufficient funds for this buy"
    with raises(t.WalletError, "insufficient funds"):
        wallet.set("GOLD", "buy", 10)
    assert warned(lambda: wallet.advance({"GOLD": 102.0})) == []  # the caller knows
    wallet.set_position("GOLD", 5)
    wallet.advance({"GOLD": 102.0})
    wallet.set_stop("GOLD", 90)
    (told,) = warned(lambda: wallet.update("GOLD", Candle(200, 85, 80, 82, 1)))
    assert told.startswith("the stop order in GOLD has not traded, and stays: ")
    assert wallet.update("GOLD", 85.0)  # sells


def test_bars_that_a_state_has_seen():
    spec = t.load_spec(DOCUMENT)
    _, state = spec.run_resumable(PaperWallet(1000.0), bars()[:100])
    for go_on in (spec.run_resumable, spec.warm_up):
        (told,) = warned(lambda: go_on(PaperWallet(1000.0), bars()[99:], resume=state))
        assert "has seen the bars up to 2024-01-03T04:00:00Z, and is given one of 2024-01-03T04:00:00Z" in told
        assert warned(lambda: go_on(PaperWallet(1000.0), bars()[100:], resume=state)) == []
        # The bar of a day comes when the day has ended.
        day = t.Snapshot()
        day.push(("GOLD", "1d"), Atom(Candle(1, 1, 1, 1, 1), time=TIMES[97]))
        assert warned(lambda: go_on(PaperWallet(1000.0), [day, *bars()[100:]], resume=state)) == []


RISING = [{"GOLD": Candle(*[100 * 1.002**day] * 4, 1)} for day in range(300)]
WAVES = [{"GOLD": Candle(*[100 * 1.002**day + 9 * (day % 60 < 30)] * 4, 1)} for day in range(300)]


def searched(rule, snapshots, **settings):
    told = warned(lambda: t.optimize("{root: GOLD, long: %s}" % rule, snapshots, **settings))
    return [text for text in told if "hold together" not in text]  # as the shortest rules do


def test_points_that_are_ranked_by_different_days():
    settings = dict(snapshots=RISING, best_by="total_pct", grid=[{"DAYS": [5, 100]}])
    (text,) = searched("{enter: !gt {lhs: close, rhs: !ema {period: !param DAYS}}}", **settings)
    assert "one of them lets 18 of the 300 bars pass, and another 299" in text and "`!unstable`" in text
    assert searched("{enter: !gt {lhs: close, rhs: !unstable {source: !ema {period: !param DAYS}}}}", **settings) == []
    # A plain average has no value before, which nothing can waive.
    assert searched("{enter: !gt {lhs: close, rhs: !sma {period: !param DAYS}}}", **settings) == []


def test_points_that_never_lost():
    rule = "{enter: !lt {lhs: close, rhs: !param BELOW}, exit: !gt {lhs: close, rhs: !param ABOVE}}"
    grid = [{"BELOW": 1000, "ABOVE": [0, 110, 150]}]
    for name in ("profit_factor", "payoff_ratio", "kelly_fraction"):
        for settings in ({}, dict(windowed=60)):
            (text,) = searched(rule, WAVES, best_by=name, grid=grid, **settings)
            assert "of 3 points have gained and rank last all the same" in text and "`returns.total_pct` ranks" in text
        (text,) = searched(rule, WAVES, best_by=name, grid=grid, walkforward=(60, 60))
        assert "in 3 of 3 folds a point had earned more than the choice, and was passed over" in text
        assert f"there is no `trades.{name}` without a trade that lost" in text
    for settings in ({}, dict(walkforward=(60, 60))):
        assert searched(rule, WAVES, best_by="total_pct", grid=grid, **settings) == []


def test_points_without_a_bar_that_lost():
    """One sells before the price falls, the other holds on."""
    rule = "{enter: !lt {lhs: close, rhs: 120}, exit: !gt {lhs: close, rhs: !param ABOVE}}"
    fall = RISING[:150] + [RISING[100]] * 20
    for name in ("sortino", "calmar", "recovery_factor"):
        (text,) = searched(rule, fall, best_by=name, grid=[{"ABOVE": [130, 1000]}])
        assert text.startswith("1 of 2 points have gained and rank last") and "without bars that lost" in text


def test_windows_that_begin_with_what_earlier_ones_have_made():
    """One point makes 100 % in the first window, the other 150 % in the last."""
    snapshots = [{"GOLD": Candle(*[price] * 4, 1)} for price in [100] * 20 + [200] * 160 + [500] * 20]
    distance = "!mul {lhs: !sub {lhs: close, rhs: 150}, rhs: !param SIGN}"
    rule = "{enter: !lt {lhs: %s, rhs: 0}, exit: !gt {lhs: %s, rhs: 0}}" % (distance, distance)
    grid = [{"SIGN": [1, -1]}]
    (text,) = searched(rule, snapshots, best_by="final_equity", grid=grid, windowed=50)
    assert "had all begun with the same money, another point would be the best" in text
    for settings in (dict(best_by="total_pct", windowed=50), dict(best_by="final_equity")):
        assert searched(rule, snapshots, grid=grid, **settings) == []


def test_accounts_that_are_too_small():
    """One unit of a dear coin costs more than a million times what a search begins with."""
    rule = "{enter: !gt {lhs: close, rhs: !sma {period: 5}}}"
    dear = [{"GOLD": Candle(*[1.5e8 + 1e6 * (day % 9)] * 4, 1)} for day in range(100)]
    (text,) = searched(rule, dear, grid=[{}])
    assert text == "a unit of GOLD costs 150000000, and the account has 1: what that buys is too little to count"
    assert searched(rule, dear, grid=[{}], cash=10_000) == []
    for costs in ({"commission": {"fixed": {"amount": 0.001}}}, {"slippage": {"volume_participation": {"coefficient": 0.1}}}):
        (text,) = searched(rule, WAVES, grid=[{}], costs=costs)
        assert "the runs begin with 1 of cash, and `costs` know amounts" in text
        assert searched(rule, WAVES, grid=[{}], costs=costs, cash=10_000) == []
    assert searched(rule, WAVES, grid=[{}], costs={"commission": {"per_unit": {"rate": 0.001}}}) == []


def test_folds_without_a_choice():
    flat = [RISING[0]] * 150 + WAVES
    rule = "{enter: !gt {lhs: close, rhs: !sma {period: !param DAYS}}}"
    settings = dict(grid=[{"DAYS": [5, 9]}], best_by="sharpe", walkforward=(60, 60))
    (text,) = searched(rule, flat, **settings)
    assert text.startswith("2 of 6 folds had nothing to choose by")
    assert searched(rule, WAVES, **settings) == []
    del settings["best_by"]
    (text,) = searched(rule, WAVES, **settings)
    assert "without `best_by` every fold trades the first of the 2 points" in text
    assert searched(rule, WAVES, **settings | dict(grid=[{"DAYS": 5}])) == []


def test_a_warning_that_is_raised_leaves_the_account_alone():
    wallet = PaperWallet(1000.0)
    monthly = t.load_spec("{root: GOLD, long: {enter: !or {lhs: monthly, rhs: !gt {lhs: close, rhs: 1}}}}")
    with warnings.catch_warnings():
        warnings.simplefilter("error")
        with pytest.raises(UserWarning, match="reads the time"):
            monthly.run(wallet, UNTIMED)
        with pytest.raises(UserWarning, match="back in time"):
            GOLD.run(wallet, FRAME[::-1])
        with pytest.raises(UserWarning, match="a row has a close of 0"):  # which only the end of the run shows
            t.buy_and_hold("GOLD").run(wallet, priced(0, 200))
    assert (wallet.orders(), wallet.equity) == ([], 1000.0)
    assert GOLD.run(wallet, FRAME).fills


def test_a_warning_that_is_raised_loses_no_fill():
    wallet = PaperWallet(1000.0)
    wallet.advance({"GOLD": 100.0, "TIN": 10.0})
    wallet.set("GOLD", "buy", 10)
    wallet.set("TIN", "buy", 5)
    before = wallet.snapshot_state()
    with pytest.raises(UserWarning, match="the market order in GOLD has not traded"):
        wallet.advance({"GOLD": 101.0, "TIN": 10.0})
    assert wallet.snapshot_state() == before
    wallet.close("GOLD")
    assert [order.symbol for order in wallet.advance({"GOLD": 101.0, "TIN": 10.0})] == ["TIN"]


@pytest.mark.parametrize("build", [lambda: t.ema(close(), 3), lambda: t.bollinger(close(), 3).shared().upper()])
def test_a_warning_that_is_raised_feeds_nothing(build):
    """A gap shows in the values alone."""
    indicator = build()
    indicator.feed(FRAME[:100])
    with pytest.raises(UserWarning, match="row 100 has prices, but its close is NaN"):
        indicator.feed(with_gap(FRAME)[100:])
    assert indicator.feed(FRAME[100:]).equals(build().feed(FRAME)[100:])


def test_an_indicator_that_remembers_another_series():
    """It is the loop over frames, or the cell of a notebook that runs again."""
    average = t.ema(close(), 20)
    average.feed(FRAME)
    for call in (
        lambda: average.feed(OTHER_FRAME),
        lambda: (close() > average).feed(OTHER_FRAME),
        lambda: t.Strategy("GOLD").long_on(close() > average).run(PaperWallet(1000.0), OTHER_FRAME),
    ):
        (told,) = warned(call)
        assert "was fed up to 2024-03-01 12:00:00 before" in told
    line = t.sma(close(pick("GOLD")), 5)
    assert warned(lambda: line.feed(bars())) == []
    assert len(warned(lambda: line.feed(bars()))) == 1

    average.reset()
    forgetful = close() * 2
    for handle, frames in ((average, (FRAME[:100], FRAME[100:])), (forgetful, (FRAME, OTHER_FRAME))):
        assert [warned(lambda: handle.feed(frame)) for frame in frames] == [[], []]


ODD_RULES = [
    ("{root: GOLD, long: {enter: true}, sizing: 50}", "a size of 50 is 50 times the account"),
    ("{root: GOLD, long: {enter: true}, sizing: -0.5}", "a size of -0.5 counts as 0.5"),
    ("{root: GOLD, long: {enter: true}, sizing: !vol_target {target: 10, window: 20, bars_per_year: 1252}}", "the `target` of a size is percent"),
    ("{root: GOLD, long: {enter: true}, sizing: !min {lhs: 1, rhs: !atr_risk {risk_frac: 1, atr_multiple: 2}}}", "`risk_frac` of a size is percent"),
    ("{root: GOLD, long: {enter: true}, sizing: !drawdown_throttle {max_drawdown: 20}}", "`max_drawdown` of a size is percent"),
    ("{root: GOLD, long: {enter: true}, sizing: !vol_target {target: 0.1, window: 20, bars_per_year: 252}}", "by their times, and is reckoned to have 252"),
    ("{long: {enter: true}, sizing: 10}", "10 % is 0.1"),
    ("{root: GOLD, long: {enter: true, stop_loss: 0.95}}", "long positions in GOLD is 0.95, which no price comes near"),
    ("{root: GOLD, long: {enter: true, stop_loss: -0.05}}", "long positions in GOLD is -0.05, which no price comes near"),
    ("{root: GOLD, long: {enter: true, take_profit: 1.1}}", "long positions in GOLD is 1.1, which every price has passed"),
    ("{root: GOLD, short: {enter: true, stop_loss: 1.05}}", "such as `!mul {lhs: entry, rhs: 1.05}`"),
    ("{root: GOLD, long: {enter: true, stop_loss: !mul {lhs: entry, rhs: 0.05}}}", "lies at 5 % of the price"),
    ("{root: GOLD, long: {enter: true, stop_loss: !mul {lhs: close, rhs: 0.1}}}", "`!mul {lhs: entry, rhs: 0.9}`"),
    ("{root: GOLD, long: {enter: true, stop_loss: !mul {lhs: close, rhs: 0.9}}}", "the stop-loss of long positions in GOLD goes by the newest price"),
    ("{root: GOLD, short: {enter: true, stop_loss: !add {lhs: close, rhs: !mul {lhs: !atr {}, rhs: 5}}}}", "`!mul {lhs: entry, rhs: 1.05}`"),
    ("{long: {enter: true, take_profit: !mul {lhs: close, rhs: 1.1}}}", "none but a sudden move reaches it"),
]


@pytest.mark.parametrize("document, text", ODD_RULES)
def test_shares_that_are_no_shares(document, text):
    child = f"{{children: [{{name: a, strategy: {document}}}]}}"
    warm_up = t.load_spec(document).warm_up
    for call in (lambda: run(document), lambda: run(child), lambda: warm_up(PaperWallet(1000.0), bars())):
        (told,) = warned(call)
        assert text in told


@pytest.mark.parametrize("level", ["low", "!ema {period: 5}", "!donchian_lower {period: 5}", "!mul {lhs: !max {lhs: peak, rhs: high}, rhs: 0.95}"])
def test_stops_that_follow_the_price_and_are_reached(level):
    assert warned(lambda: run(f"{{root: GOLD, long: {{enter: true, stop_loss: {level}}}}}")) == []


def test_values_of_a_search_that_a_run_would_be_told_of():
    rule = "{enter: !gt {lhs: close, rhs: !sma {period: 5}}, exit: !param EXIT}, sizing: !param SIZE"
    for settings in ({}, dict(walkforward=(60, 60), best_by="total_pct")):
        for grid, text in (
            ({"SIZE": [0.5, 1, 50, 60], "EXIT": False}, "a size of 50 is 50 times the account"),
            ({"SIZE": 0.5, "EXIT": [False, {"every": 9}, {"is_weekend": {}}]}, "reads the time of the bars"),
        ):
            (told,) = searched(rule, UNTIMED, grid=[grid], **settings)
            assert text in told
        assert searched(rule, UNTIMED, grid=[{"SIZE": [0.5, 1], "EXIT": False}], **settings) == []


def test_sizes_and_levels_that_are_meant():
    levels = "{root: GOLD, long: {enter: true, stop_loss: 60, take_profit: 150}, sizing: 1}"
    assert warned(lambda: run(levels)) == []
    assert warned(lambda: run("{root: GOLD, long: {enter: true}, sizing: 3}", max_gross=3.0)) == []


def priced(factor, rows=slice(None)):
    frame = FRAME.copy()
    frame.iloc[rows, :4] *= factor
    return frame


ODD_OUTCOMES = [
    ("sizing: 0.4", FRAME[:100], "TIN has no bar in the last 200, and is held to the end"),
    ("sizing: 0.4", FRAME[100:200], "TIN has no bar in the last 100"),  # which was listed later
    ("sizing: 0.4", priced(0, 200), "bar 200 of TIN has a close of 0"),
    ("sizing: 1", FRAME, "the cash was short for 1 of 2 purchases"),
]


@pytest.mark.parametrize("size, tin, text", ODD_OUTCOMES)
def test_outcomes_that_mislead(size, tin, text):
    each = f"{{long: {{enter: !gt {{lhs: close, rhs: 0}}}}, {size}}}"
    tins = dated(tin, "TIN")
    days = [{**gold, **tins.get(time, {})} for time, gold in dated(FRAME).items()]
    best = dict(grid=[{}], best_by="total_pct", bars_per_year=1252)
    searches = (best, dict(best, walkforward=(50, 50)), dict(best, snapshots=None, panel={"few": days[:9], "all": days}))
    for call in (lambda: run(each, days), *(lambda search=search: t.optimize(each, **{"snapshots": days, **search}) for search in searches)):
        (told,) = warned(call)
        assert text in told


def test_all_that_was_delisted():
    days = [{f"S{i}": Candle(*[10.0] * 4, 1) for i in range(5) if i == 4 or day < 100 + i} for day in range(200)]
    (told,) = warned(lambda: run("{long: {enter: true}, sizing: 0.2}", days))
    assert told.startswith("S0 and 3 others have no bar in the last 97, and are held to the end")


GUARDED = "{root: GOLD, %s: {enter: !gt {lhs: close, rhs: !sma {period: 5}}, %s: %s}}"


@pytest.mark.parametrize("side, above, below", [("long", "take_profit", "stop_loss"), ("short", "stop_loss", "take_profit")])
def test_levels_on_the_wrong_side_of_the_price(side, above, below):
    """They close each position as soon as they are set. A tight one closes many at once, and is meant."""
    for level, place, wrong, tight in ((above, "above", 0.95, 1.001), (below, "below", 1.05, 0.999)):
        (told,) = warned(lambda: run(GUARDED % (side, level, f"!mul {{lhs: entry, rhs: {wrong}}}")))
        assert f"the {level.replace('_', '-')} of {side} positions has closed 66 of 66 at once" in told
        assert f"it belongs {place} the price, such as `!mul {{lhs: entry, rhs: {2 - wrong:.2f}}}`" in told
        assert warned(lambda: run(GUARDED % (side, level, f"!mul {{lhs: entry, rhs: {tight}}}"))) == []


def test_levels_of_a_spread_that_are_scores():
    """The spread lies below -3 on most days."""
    both = [{**gold, **tin} for gold, tin in zip(bars(), bars(frame=FRAME[::-1] * 1.5, symbol="TIN"))]
    score = t.zscore(close(pick("GOLD")) - close(pick("TIN")), 20)
    pair = t.PairsStrategy("GOLD", "TIN").long_spread_on(score < -1, score > 0)
    (told,) = warned(lambda: pair.long_spread_stop_loss(t.value(-3.0)).run(PaperWallet(1000.0), both))
    assert "legs were closed on the bar after they were opened" in told and "no z-scores" in told
    for guarded in (pair, pair.long_spread_stop_loss(t.value(-100.0))):
        assert warned(lambda: guarded.run(PaperWallet(1000.0), both)) == []


def test_levels_that_a_spread_never_reaches():
    pair = t.PairsStrategy("A", "B").long_spread_on(SCORE < -1.5, SCORE > -0.5)
    for guarded in (pair.long_spread_take_profit(t.value(60.0)), pair.long_spread_stop_loss(t.value(-60.0))):
        (told,) = warned(trades(guarded, PAIRED))
        assert "`close(A) - close(B)` lies between -50 and 5" in told


def test_levels_of_children_that_share_a_symbol():
    """What closes a child's position is often but a part of what the account holds."""
    child = "{name: %s, strategy: {root: GOLD, sizing: 0.5, %s: {enter: !%s {lhs: close, rhs: !sma {period: 9}}, %s: !mul {lhs: entry, rhs: %s}}}}"
    hedged = "{children: [%s, %s]}" % (child % ("a", "long", "gt", "stop_loss", "%s"), child % ("b", "short", "lt", "take_profit", 0.99))
    (told,) = warned(lambda: run(hedged % 1.05))
    assert "the stop-loss of long positions has closed" in told
    assert warned(lambda: run(hedged % 0.99)) == []


def test_levels_that_follow_the_price():
    """More than half of these positions are opened below their stop."""
    trail = "!sub {lhs: !rolling_max {source: high, period: 10}, rhs: !mul {lhs: !atr {period: 10}, rhs: 1.5}}"
    assert warned(lambda: run(GUARDED % ("long", "stop_loss", trail))) == []


def test_equal_parts_that_prices_have_changed():
    """What one symbol has gained the other lacks when its turn comes, and nobody has asked for too much."""
    halves = "{long: {enter: !gt {lhs: volume, rhs: 1}, exit: !lt {lhs: volume, rhs: 1}}, sizing: %s}"
    days = [
        {"GOLD": Candle(*[10.0 + day] * 4, 2), "TIN": Candle(*[5.0] * 4, 2 * (day % 2))}  # held, and traded by turns
        for day in range(100)
    ]
    assert warned(lambda: run(halves % 0.5, days)) == []
    (told,) = warned(lambda: run(halves % 0.8, days))
    assert "the cash was short" in told


def test_a_basket_of_both_sides_that_wants_two_accounts():
    """One for what it buys, and another for what it sells."""
    basket = "{selection: !top_bottom {longs: 3, shorts: 3}, score: !roc {period: 20}, rebalance_on: !every 5, sizing: %s}"
    for document in (basket % 0.3, "{children: [{name: a, strategy: %s}]}" % basket % 0.3):
        (told,) = warned(lambda: run(document, MANY))
        assert "1.8 times what the account may carry" in told and "max_gross" in told
    assert warned(lambda: run(basket % 0.3, MANY, max_gross=2.0)) == warned(lambda: run(basket % 0.15, MANY)) == []


def test_a_basket_of_days_that_never_meet():
    """Those of coins begin at midnight, and those of stocks five hours later."""
    basket = "{selection: !top_bottom {longs: 1, shorts: 0}, score: close, sizing: 1, universe: !any_of [GOLD, TIN]}"
    gold, tin = bars(), [{"TIN": t.Atom(Candle(*[1.0] * 4, 1), time=time + 18_000_000)} for time in TIMES]
    by_turns = [bar for pair in zip(gold, tin) for bar in pair]
    for document in (basket, "{children: [{name: a, strategy: %s}]}" % basket):
        (told,) = warned(lambda: run(document, by_turns))
        assert "`TIN` and `GOLD` never share a bar" in told and "normalize()" in told
        assert warned(lambda: run(document, [{**left, **right} for left, right in zip(gold, tin)])) == []


def test_children_that_leave_money_idle():
    hold = "!buy_and_hold {root: %s}"
    again = "{root: %s, long: {enter: true}, rebalance_on: !every 10}"
    pair = "{children: [{name: a, strategy: %s}, {name: b, strategy: %s}], rebalance_on: !every 10}"
    days = [{"A": Candle(*[100.0 + day] * 4, 1), "B": Candle(*[100.0] * 4, 1)} for day in range(200)]
    (told,) = warned(lambda: run(pair % (hold, hold) % ("A", "B"), days))
    assert "20 % of the account are idle cash" in told and "`rebalance_on` of its own" in told
    assert warned(lambda: run(pair % (hold, again) % ("A", "B"), days)) == []


def test_weights_in_percent():
    """They are read from the bars, here as their volume: who comes first takes all."""
    days = [{"A": Candle(*[100.0 + day] * 4, 60), "B": Candle(*[50.0] * 4, 40)} for day in range(50)]
    (told,) = warned(lambda: run("{long: {enter: true}, sizing: volume}", days))
    assert "ask for up to 60 times the account" in told and "10 % is 0.1" in told
    assert warned(lambda: run("{long: {enter: true}, sizing: !div {lhs: volume, rhs: 100}}", days)) == []


def test_a_frame_with_a_worthless_row():
    (told,) = warned(lambda: t.buy_and_hold("GOLD").run(PaperWallet(1000.0), priced(0, 200)))
    assert "a row has a close of 0" in told


NEVER_REACHED = [
    (t.stochastic(close(), 14) > 80, "!gt {lhs: !stochastic {period: 14}, rhs: 80}"),
    (t.rsi(close(), 14) < -30, "!lt {lhs: !rsi {period: 14}, rhs: -30}"),
    (t.williams_r(14).crosses_above(20), "!crosses_above {lhs: !williams_r {period: 14}, rhs: 20}"),
    ((close() > 1) & (t.stoch_rsi(close()) > 80), "!all [true, !gt {lhs: !stoch_rsi {rsi_period: 14}, rhs: 80}]"),
]


@pytest.mark.parametrize("signal, written", NEVER_REACHED)
def test_numbers_that_an_indicator_never_reaches(signal, written):
    """Other libraries have them on other scales."""
    for call in (
        lambda: signal.feed(FRAME),
        lambda: t.Strategy("GOLD").long_on(signal).run(PaperWallet(1000.0), FRAME),
        lambda: run("{root: GOLD, long: {enter: %s}}" % written),
        lambda: t.optimize("{root: GOLD, long: {enter: %s}}" % written, UNTIMED, grid=[{}]),
    ):
        signal.reset()
        (told,) = warned(call)
        assert "compared with a number that it never reaches" in told
    for met in (t.stochastic(close(), 14) * 100 > 80, t.rsi(close(), 14) < 30, t.stochastic(close(), 14) > 0.8):
        assert warned(lambda: met.feed(FRAME)) == []
    for switch in ("!gt {lhs: !param LEVEL, rhs: 0}", "!gt {lhs: !rsi {period: 14}, rhs: !param LEVEL}"):
        assert searched("{enter: %s}" % switch, UNTIMED, grid=[{"LEVEL": [0, 50]}]) == []


def test_indicators_of_a_volume_that_is_not_there():
    """Currencies and indices often have none, and the money flow index then stands at its top."""
    for frame in (FRAME.drop(columns="volume"), FRAME.assign(volume=0)):
        for call in (
            lambda: t.mfi(14).feed(frame),
            lambda: t.volume().feed(frame),
            lambda: t.Strategy("GOLD").long_on(t.volume_bars(100, close()) > 1).run(PaperWallet(1000.0), frame),
            lambda: run("{root: GOLD, long: {enter: !gt {lhs: !mfi {period: 14}, rhs: 80}}}", bars(frame=frame.assign(volume=0))),
        ):
            (told,) = warned(call)
            assert told.startswith("the volume is read, and the bars have none")
        assert warned(lambda: t.atr(14).feed(frame)) == []
    assert warned(lambda: t.mfi(14).feed(FRAME)) == []


def test_prices_in_which_statistics_see_nothing():
    """A coin at a millionth has moves that they take for roundings."""
    score = t.zscore(close(), 20)
    coin = t.Strategy("COIN").long_on(score < -1, score > 0)
    written = "{root: GOLD, long: {enter: !lt {lhs: !zscore {period: 20}, rhs: -1}}}"
    for tiny in priced(1e-8), priced(4e-7):  # in the second they see some
        for call in (
            lambda: coin.run(PaperWallet(1000.0), tiny),
            lambda: t.optimize(written, bars(frame=tiny), grid=[{}], best_by="total_pct", bars_per_year=1252),
            lambda: score.feed(tiny),
            lambda: (t.zscore(close(), 20) < -1).feed(tiny),
        ):
            (told,) = warned(call)
            assert "`zscore`" in told and "multiplied by a million" in told
            score.reset()
    with pytest.warns(UserWarning, match="`zscore`"):
        assert coin.run(PaperWallet(1000.0), priced(4e-7)).fills
    assert warned(lambda: t.zscore(close() * 1e6, 20).feed(tiny)) == []
    assert warned(lambda: t.sma(close(), 20).feed(tiny)) == []
    assert warned(lambda: close().sign().feed(tiny)) == []
    (told,) = warned(lambda: t.Strategy("COIN").long_on(close() > 1).run(PaperWallet(1000.0), tiny))
    assert "no entry was ever true" in told


HALF_ADJUSTED = FRAME.assign(close=FRAME["close"] * numpy.linspace(0.9, 1, len(FRAME)))


def test_closes_that_are_adjusted_alone():
    """An average of them is right, and a run fills at the other prices."""
    for call in (lambda: GOLD.run(PaperWallet(1000.0), HALF_ADJUSTED), lambda: run(snapshots=bars(frame=HALF_ADJUSTED))):
        (told,) = warned(call)
        assert "lie outside of the high and the low of their bars" in told
    assert warned(lambda: sma(close(), 5).feed(HALF_ADJUSTED)) == []
    slips = FRAME.assign(close=FRAME["close"].where(FRAME.index != FRAME.index[7], 150))
    assert warned(lambda: GOLD.run(PaperWallet(1000.0), slips)) == []


def test_days_that_are_built_over_a_gap():
    hours = bars([TIMES[0] + 3_600_000 * row for row in range(len(FRAME))])
    rule = "{root: GOLD, long: {enter: !gt {lhs: !resample {every: %d, inner: !sma {period: 2}}, rhs: 1}}}"
    (told,) = warned(lambda: run(rule % 24, hours[:50] + hours[53:]))
    assert "days are built of 24 bars, and after 2023-12-07T08:00:00Z some are missing" in told
    for every, taken in ((24, hours), (24, hours[:50] + hours[74:]), (4, hours[:50] + hours[53:])):
        assert warned(lambda: run(rule % every, taken)) == []
    days = t.resample(24, sma(close(), 2))
    for frame in (HOURS, HOURS.tz_localize("UTC"), HOURS.rename_axis("date").reset_index()):
        lacking = frame.drop(frame.index[50:53])
        for call in (days.feed, lambda rows: t.Strategy("GOLD").long_on(close() > days).run(PaperWallet(1000.0), rows)):
            days.reset()
            (told,) = warned(lambda: call(lacking))
            assert "after 2024-01-03T01:00:00Z some are missing" in told
            days.reset()
            assert warned(lambda: call(frame)) == []


def test_the_truth_of_a_handle():
    for call in (lambda: TREND and TREND, lambda: 1 < close() < 5, lambda: bool(close()), lambda: not TREND):
        (told,) = warned(call)
        assert "`a & b`" in told
    assert warned(lambda: (TREND & ~TREND, TREND is None, TREND in [TREND])) == []


# --- ordinary work, of which nothing is to be told ---

PRICE = lambda symbol: close(pick(symbol))  # noqa: E731
CALM = {"close": 100 * numpy.exp(numpy.random.default_rng(0).normal(0, 0.008, 750).cumsum())}
WILD = 100 * numpy.exp(numpy.random.default_rng(2).normal(0, 0.02, (750, 5)).cumsum().reshape(750, 5))
MANY_MOVES = numpy.random.default_rng(1).normal(numpy.linspace(0, 0.001, 6), 0.01, (750, 6))
MANY = [
    {symbol: Candle(*[price] * 4, 1) for symbol, price in zip("ABCDEF", prices)}
    for prices in (100 * numpy.exp(MANY_MOVES.cumsum(0))).tolist()
]
WILD_DAYS = [{"GOLD": Candle(day[0], max(day), min(day), day[-1], 1)} for day in WILD.tolist()]
SPREADS = numpy.random.default_rng(0).normal(0, 1, 750).tolist()
PAIRED = [{"A": Candle(*[50 + spread] * 4, 1), "B": Candle(*[50.0] * 4, 1)} for spread in SPREADS]
SCORE = t.zscore(PRICE("A") - PRICE("B"), 20)


def trades(strategy, snapshots):
    return lambda: strategy.run(PaperWallet(10_000.0), snapshots)


ORDINARY = {
    "a size that follows the volatility": trades(
        t.Strategy("X").long_on(close() > sma(close(), 20), close() < sma(close(), 20)).position_sizing(t.vol_target(0.15, 60, 252)),
        CALM,
    ),
    "equal parts of a basket": trades(
        t.BasketStrategy()
        .scored_by(lambda symbol: PRICE(symbol).roc(60))
        .sized_by(lambda _: t.value(0.2))
        .top_bottom(5, 0)
        .rebalance_on(t.every(21)),
        MANY,
    ),
    "a symbol that is listed later": trades(
        t.MultiAssetStrategy().any_of(["A", "NEW"]).long_on(lambda symbol: PRICE(symbol) > 0).position_sizing(lambda _: t.value(0.5)),
        [{"A": day["A"], "SPY": day["B"]} | ({"NEW": day["C"]} if i > 400 else {}) for i, day in enumerate(MANY)],
    ),
    "a range without an open": lambda: t.atr(14).feed(FRAME[["high", "low", "close"]]),
    "an average without a range": lambda: sma(close(), 20).feed(FRAME[["open", "close"]]),
    "an average beside a gap in what it doesn't read": lambda: sma(close(), 20).feed(with_gap(FRAME, "open")),
    "a price beside gaps in others": lambda: close(pick("GOLD")).feed(
        [{**gold, **tin} for gold, tin in zip(bars(frame=with_gap(FRAME, "open")), bars(frame=with_gap(FRAME), symbol="TIN"))]
    ),
    "a far stop of a fast pair": trades(
        t.PairsStrategy("A", "B").long_spread_on(SCORE < -1.5, SCORE > -0.5).long_spread_stop_loss(t.value(-30.0)), PAIRED
    ),
    "the very top of a range": lambda: (t.williams_r(14) > -0.5).feed(CALM),
    "the very bottom of a fast index": lambda: (t.rsi(close(), 2) < 0.9).feed(CALM),
    "a stop at the lowest low of a coin that falls by three quarters": lambda: run(
        GUARDED % ("long", "stop_loss", "!rolling_min {source: low, period: 20}"),
        [{"GOLD": Candle(*[100 * 1.02 ** abs(day - 70)] * 4, 1)} for day in range(150)],
    ),
    "a tight stop that follows wild prices": lambda: run(GUARDED % ("long", "stop_loss", "!mul {lhs: high, rhs: 0.99}"), WILD_DAYS),
    "the best day of changes": lambda: t.metrics.best_return(FRAME.close.pct_change()),
    "the worst day of changes": lambda: t.metrics.worst_return(FRAME.close.pct_change()),
    "a choice between tiny constants": lambda: t.if_else(close() > sma(close(), 20), t.value(1.0), t.value(0.0)).feed(
        {"close": CALM["close"] * 1e-7}
    ),
    "lengths of a smooth average": lambda: t.optimize(
        "{root: A, long: {enter: !gt {lhs: close, rhs: !ema {period: !param D}}}}", MANY, grid=[{"D": [10, 20, 30, 40, 50]}], best_by="sharpe"
    ),
    "lengths of an index": lambda: t.optimize(
        "{root: A, long: {enter: !lt {lhs: !rsi {period: !param D}, rhs: 40}}}", MANY, grid=[{"D": [7, 14, 21]}], best_by="sharpe"
    ),
}


@pytest.mark.parametrize("name", ORDINARY)
def test_ordinary_work(name):
    assert warned(ORDINARY[name]) == []


def test_a_wait_that_nothing_can_waive():
    for average, can_be_waived in ((sma(close(), 200), False), (t.ema(close(), 60), True)):
        (told,) = warned(lambda: t.Strategy("GOLD").long_on(close() > average).run(PaperWallet(1000.0), FRAME))
        assert ("`unstable()` waives the wait" in told) == can_be_waived


# --- mistakes that are refused ---


def test_symbols_that_the_bars_never_carry():
    pair = t.PairsStrategy("GOLD", "tin").long_spread_on(close(pick("GOLD")) > 1)
    both = [{**gold, **tin} for gold, tin in zip(bars(), bars(symbol="TIN"))]
    for strategy in (pair, t.Portfolio().add("a", GOLD).add("b", pair)):
        with raises(ValueError, "trades symbol `tin`, which is not in the input at all — the stream carries `GOLD`, `TIN`."):
            strategy.run(PaperWallet(1000.0), both)


def test_series_that_no_bar_carries():
    """Rules that read them would never say anything. Documents refuse them, too."""
    silver = close(pick("SILVER"))
    price = lambda symbol: close(pick(symbol))  # noqa: E731
    both = [{**gold, **tin} for gold, tin in zip(bars(), bars(symbol="TIN"))]
    strategies = [
        t.Strategy("GOLD").long_on(silver > 1),
        t.PairsStrategy("GOLD", "TIN").on(silver > 1),
        t.MultiAssetStrategy().long_on(lambda _: silver > 1),
        t.MultiAssetStrategy().long_on(lambda symbol: price(symbol) > 1).rebalance_on(silver > 1),
        t.BasketStrategy().scored_by(price).sized_by(lambda _: silver),
    ]
    for strategy in strategies:
        for built in (strategy, t.Portfolio().add("a", strategy)):
            if built is strategies[0]:
                continue
            wallet = PaperWallet(1000.0)
            with raises(ValueError, 'the strategy reads `pick("SILVER")`, which no bar carries'):
                built.run(wallet, both)
            assert wallet.orders() == []
    with raises(ValueError, 'the strategy reads `pick("SILVER")`, which no bar carries'):
        strategies[0].run(PaperWallet(1000.0), FRAME)
    (told,) = warned(lambda: silver.feed(both))
    assert 'the indicator reads `pick("SILVER")`, which no bar carries' in told
    assert warned(lambda: silver.feed(both[:5])) == []  # a symbol may miss a day


def test_bars_of_another_year():
    """Hourly and monthly bars are judged as if each were a day."""
    by_frame, by_bars = GOLD.run(PaperWallet(1000.0), FRAME), run()
    for call in (
        lambda: t.evaluate_report(by_frame),
        lambda: t.evaluate_report(pickle.loads(pickle.dumps(by_bars))),
        lambda: t.load_spec(DOCUMENT).evaluate(PaperWallet(1000.0), bars()),
        lambda: t.optimize(DOCUMENT, bars(), grid=[{}]),
    ):
        (told,) = warned(call)
        assert "a year has about 1252 of these bars, by their times, and is reckoned to have 252" in told
    for snapshots, year in ((bars(), 1252), (bars(), 1500), (UNTIMED, 252)):
        assert warned(lambda: t.load_spec(DOCUMENT).evaluate(PaperWallet(1000.0), snapshots, bars_per_year=year)) == []
        assert warned(lambda: t.evaluate_report(run(snapshots=snapshots), bars_per_year=year)) == []


def test_minutes_of_a_single_day():
    """An exchange is closed at night, which they do not show. That they are no days, they do."""
    minutes = bars([TIMES[0] + 60_000 * row for row in range(len(FRAME))])
    judge = t.load_spec(DOCUMENT).evaluate
    assert warned(lambda: judge(PaperWallet(1000.0), minutes, bars_per_year=252 * 390)) == []
    (told,) = warned(lambda: judge(PaperWallet(1000.0), minutes))
    assert "a year has about 525960 of these bars" in told


def test_numbers_that_metrics_take_for_others():
    returns = FRAME.close.pct_change()
    report = GOLD.run(PaperWallet(1000.0), FRAME)
    for call, text in (
        (lambda: t.metrics.sharpe(returns, 0.0, 252), "`dropna()` leaves that out"),
        (lambda: t.metrics.ulcer_index(FRAME.close.shift(-1)), "`dropna()` leaves that out"),
        (lambda: t.metrics.sharpe(returns[1:], 4.0, 252), "a risk-free rate of 4 is 400 % a year"),
        (lambda: t.evaluate_report(report, bars_per_year=1252, risk_free_rate=2.5), "2.5 % is 0.025"),
        (lambda: t.load_spec(DOCUMENT).evaluate(PaperWallet(1000.0), UNTIMED, risk_free_rate=2), "2 % is 0.02"),
        (lambda: t.optimize(DOCUMENT, UNTIMED, grid=[{}], risk_free_rate=2), "2 % is 0.02"),
        (lambda: t.metrics.value_at_risk(returns[1:], 95), "95 % is 0.95"),
    ):
        (told,) = warned(call)
        assert text in told
    assert warned(lambda: t.metrics.sharpe(returns[1:], 0.04, 252)) == []


def test_a_target_of_the_volatility_in_percent():
    for target, year, text in ((10, 1252, "10 % is 0.1"), (0.1, 252, "what a rule reckons by the year depends on it")):
        sized = GOLD.position_sizing(t.vol_target(target, 20, year))
        (told,) = warned(lambda: sized.run(PaperWallet(1000.0), FRAME))
        assert text in told
    assert warned(lambda: GOLD.position_sizing(t.vol_target(0.1, 20, 1252)).run(PaperWallet(1000.0), FRAME)) == []


def test_a_universe_whose_names_do_not_match():
    both = [{**gold, **tin} for gold, tin in zip(bars(), bars(symbol="TIN"))]
    listed = t.MultiAssetStrategy().long_on(lambda symbol: close(pick(symbol)) > 0)
    (told,) = warned(lambda: listed.any_of(["GOLD", "tin"]).run(PaperWallet(1000.0), both))
    assert "lists `tin`, which the bars never carry, and leaves `TIN` alone" in told
    (told,) = warned(lambda: listed.any_of(["GOLD", "gollld"]).run(PaperWallet(1000.0), bars()))
    assert "lists `gollld`, which the bars never carry" in told
    market = ["GOLD", *(f"S{i}" for i in range(9))]  # of which the bars are a part
    assert warned(lambda: listed.any_of(market).run(PaperWallet(1000.0), bars())) == []


@pytest.mark.parametrize(
    "call, note",
    [
        (lambda: t.KrakenWallet("key", "secret"), "`KrakenWallet.mainnet(api_key, api_secret)`"),
        (lambda: Atom(Candle(1, 1, 1, 1, 1), time=pandas.Timestamp("2024-01-31")), "`int(pandas.Timestamp(stamp).timestamp() * 1000)`"),
        (lambda: PaperWallet(1000.0, bar_freq="daily"), '"1d" for daily bars'),
        (lambda: t.fetch("binance", "BTCUSDT", "daily", since="1d ago"), 'daily bars are "1d"'),
        (lambda: GOLD.run(FRAME, PaperWallet(1000.0)), "`run(wallet, bars)`"),
        (lambda: t.load_spec(DOCUMENT).run(bars(), PaperWallet(1000.0)), "`run(wallet, bars)`"),
        (lambda: close().feed(pandas.concat({"BTC": FRAME}, axis=1).swaplevel(axis=1)), '`frame.xs("BTC", axis=1, level=1)`'),
        (lambda: close().feed(pandas.concat({"BTC": FRAME}, axis=1)), '`frame["BTC"]`'),
        (lambda: t.optimize("!buy_and_hold {root: !param S}", panel={"GOLD": UNTIMED}, grid=[{}]), '`panel_axis="S"`'),
        (lambda: t.load_spec("{root: A, long: {enter: !not {source: !gt {lhs: close, rhs: 1}}}}"), "`!not {gt: {lhs: …, rhs: …}}`"),
        (lambda: close().feed(pandas.concat([FRAME, FRAME], axis=1)), "`frame.loc[:, ~frame.columns.duplicated()]`"),
        (lambda: close().feed(BOTH), '`frame.xs("GOLD")`'),
        (lambda: t.identity().feed(BOTH["close"].swaplevel()), '`frame.xs("GOLD", level=1)`'),
        (lambda: GOLD.run(PaperWallet(1000.0), BOTH.reset_index()), '`frame[frame["symbol"] == "GOLD"]`'),
        (lambda: close(pick("GOLD")).feed([FRAME, FRAME]), "pass one dict a bar"),
        (lambda: close(pick("GOLD")).feed(FRAME.to_dict("records")), "pass one dict a bar"),
        (lambda: t.optimize(DOCUMENT, UNTIMED, grid=[{}], best_by="returns.sharpe_ratio"), "the nearest names: `sharpe`"),
        (lambda: t.optimize(DOCUMENT, UNTIMED, grid=[{}], best_by="total_return"), "the nearest names: `returns.total`"),
        (lambda: t.optimize(DOCUMENT, UNTIMED, grid=[{}], best_by="max_drawdown"), "`drawdown.max`"),
        (lambda: t.optimize(GOLD, bars()), "enter: !gt {lhs: close, rhs: !sma {period: !param DAYS}}"),
        (lambda: t.evaluate_report(GOLD), "`strategy.run(wallet, bars)`"),
        (lambda: t.load_spec("{left: A, long_spread: {enter: true}}"), "`left: A` and `right: B`"),
        (lambda: t.load_spec("{universe: [A, B], long: {enter: true}}"), "`universe: !any_of [A, B]`"),
        (lambda: t.load_spec("{root: A, long: {enter: !crossover {lhs: close, rhs: 1}}}"), "`!crosses_above {lhs: …, rhs: …}`"),
        (lambda: t.load_spec("{root: A, long: {enter: !gt {lhs: close, rhs: !bollinger 20}}}"), "`!bb_upper`"),
        (lambda: t.load_spec("{root: A, long: {enter: !and [true, false]}}"), "`!all […]` takes a list"),
        (lambda: PaperWallet(1000.0, commission=0.001), "`wallet.set_costs_for("),
        (lambda: t.optimize(DOCUMENT, UNTIMED, grid=[{}], commission=0.001), "`costs={"),
        (lambda: close().shift(1), "`lag(1)`"),
        (lambda: close()[1], "`lag(1)`"),
        (lambda: close().pct_change(), "`roc(1)`"),
        (lambda: close() > t.bollinger(close()).upper, "`shared().upper()`"),
        (lambda: t.optimize("trend.yml", UNTIMED, grid=[{}]), "pass the text of a document, not the name of its file"),
        (lambda: t.crosses_above, "`close().crosses_above`"),
        (lambda: t.rsi(14), "`sma(close(), 20)"),
        (lambda: t.atr(length=14), "it takes atr(period, source)"),
        (lambda: GOLD.run(PaperWallet(1000.0), UNTIMED), '`Portfolio().add("trend", trend)`'),
        (lambda: t.Portfolio().add("a", GOLD).run(PaperWallet(1000.0), [{"GOLD": 5}]), '`{"BTC": Candle(5, 5, 5, 5, 0)}`'),
        (lambda: GOLD.run(PaperWallet(1000.0), FRAME).trades, "`metrics.reconstruct_trades(report.fills)`"),
    ],
)
def test_wrong_calls_are_told_the_right_form(call, note):
    with pytest.raises((AttributeError, TypeError, ValueError)) as caught:
        call()
    assert note in "\n".join(caught.value.__notes__)
