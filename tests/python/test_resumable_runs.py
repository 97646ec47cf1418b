"""Strategies that trade in parts, each of which goes on from the state of the last."""

import pickle
import random

import pytest
from helpers import outcome, raises
from samples import CANDLES, SNAPSHOTS
from test_feed import CONSTRUCTORS
from test_spec_of_many import NAMES, basket, multi, pairs, portfolio, single, walks
from torvex import Atom, Candle, MultiAssetStrategy, MultiIndicator, OkxWallet, PairsStrategy, PaperWallet, Portfolio
from torvex import RunState, Signal, Snapshot, SpecError, Strategy, close, load_spec, pick, sma

HOUR = 3_600_000
TREND = load_spec("!ma_crossover {root: BTC, fast: 2, slow: 4}")
HOLDER = load_spec("{root: BTC, long: {enter: !gt {lhs: close, rhs: 0}}, sizing: 0.5}")


def bars(*closes, start=0, symbol="BTC"):
    return [
        {symbol: Atom(Candle(close, close, close, close, 1), time=(start + hour) * HOUR)}
        for hour, close in enumerate(closes)
    ]


WAVES = bars(*[100 + 10 * (-1) ** (day // 7) * (day % 7) for day in range(60)])


def account():
    wallet = PaperWallet(1000.0)
    wallet.set_costs_for("BTC", {"commission": {"percentage": {"rate": 0.001}}})
    return wallet


def test_parts_in_new_processes_trade_like_the_whole_run():
    whole, last = TREND.run_resumable(account(), WAVES)
    curve, state = [], None
    for day in WAVES:
        report, state = TREND.run_resumable(account(), [day], resume=state)
        state = pickle.loads(pickle.dumps(RunState(state.to_json())))
        curve += report.equity_curve
    assert curve == whole.equity_curve and len(whole.fills) > 5
    assert (state, hash(state)) == (last, hash(last))
    assert (state.bars_seen, state.last_bar) == (60, 59 * HOUR)
    assert outcome(TREND.run(account(), WAVES)) == outcome(whole)


@pytest.mark.parametrize("cut", [24, 25])
def test_the_bar_of_a_day_does_not_hide_its_hours(cut):
    """It opened before them. Who goes on from there would feed them twice."""
    hours = [Snapshot({("BTC", "1h"): Atom(Candle(*[10] * 5), time=hour * HOUR)}) for hour in range(24)]
    rows = [*hours, Snapshot({("BTC", "1d"): Atom(Candle(*[10] * 5), time=0)})]
    _, state = TREND.run_resumable(account(), rows[:cut])
    _, state = TREND.run_resumable(account(), rows[cut:], resume=state)
    assert state.last_bar == 23 * HOUR


def in_parts(make, bars, seed):
    """What the parts of a run have told, and the state that the last one left. Each has a strategy of its own."""
    dice, curve, state, at = random.Random(seed), [], None, 0
    while at < len(bars):
        part = bars[at : at + (dice.choice([1, 7, 50]) if state else 9)]
        report, state = make().run_resumable(account(), part, resume=state)
        state = RunState(state.to_json())
        curve += report.equity_curve
        at += len(part)
    return curve, state


@pytest.mark.parametrize("kind", [single, pairs, multi, basket, portfolio])
@pytest.mark.filterwarnings("ignore:the wallet has costs for `BTC`")
def test_strategies_that_were_built_in_python_go_on(kind):
    bars, fills = [{"A": candle} for candle in CANDLES] if kind is single else walks(NAMES), 0
    for seed in range(25):
        whole, state = kind(seed)[1].run_resumable(account(), bars)
        assert in_parts(lambda: kind(seed)[1], bars, seed) == (whole.equity_curve, state), seed
        fills += len(whole.fills)
    assert fills > 500


@pytest.mark.filterwarnings("ignore:the state has seen", "ignore:the strategy lists `ETH`")
@pytest.mark.parametrize("wallet", [account(), OkxWallet.demo("", "", "")], ids=["paper", "real"])
def test_states_of_other_strategies_are_refused(wallet):
    def trend(symbol, days=5, source=pick):
        return Strategy(symbol).long_on(close(source(symbol)) > sma(close(source(symbol)), days))

    own = trend("BTC", source=lambda _: None)
    for strategy, other, text in [
        (trend("BTC"), trend("BTC", 9), "state was saved at period 5 but this run is configured with period 9"),
        (trend("BTC"), MultiAssetStrategy(), "state is for a `single` strategy but this strategy is `multi`"),
        (own, trend("ETH", source=lambda _: None), "state was saved with"),
        (PairsStrategy("BTC", "ETH"), PairsStrategy("ETH", "BTC"), "state was saved with"),
        (Portfolio().add("a", own), Portfolio().add("b", own), "state is for child `a`"),
    ]:
        state = strategy.warm_up(account(), WAVES)
        with raises(SpecError, text):
            other.run_resumable(wallet, WAVES[-1:], resume=state)


@pytest.mark.filterwarnings("ignore:a rule of this strategy reads")
def test_every_rule_goes_on():
    def strategy(build, source):
        handle = build(source)
        if isinstance(handle, MultiIndicator):
            lines = handle.shared()
            handle = getattr(lines, [*lines][-1])()
        signal = handle if isinstance(handle, Signal) else handle > handle.lag(3)
        return Strategy("BTC").long_on(signal, ~signal)

    bars = [{"BTC": bar["BTC"]} for bar in SNAPSHOTS if "BTC" in bar]
    for source in (None, pick("BTC")):
        for name, build in CONSTRUCTORS.items():
            whole, state = strategy(build, source).run_resumable(account(), bars)
            assert in_parts(lambda: strategy(build, source), bars, name) == (whole.equity_curve, state), name


def test_instructions_end_a_part():
    _, state = HOLDER.run_resumable(account(), bars(100, 100, 100))
    wallet = account()
    report, flat = HOLDER.run_resumable(wallet, bars(110, start=3), resume=state, flatten=True)
    assert wallet.positions() == {} and report.equity_curve == [wallet.equity]
    assert [fill.bar for fill in report.fills] == [0]

    # Between two bars everything fills at once, and the state knows it.
    for _ in range(2):
        report, held = HOLDER.run_resumable(wallet, [], resume=state, hold={"BTC": 2})
        assert wallet.positions() == {"BTC": 2.0} and report.equity_curve == []
        assert (held.bars_seen, held.last_bar) == (3, 2 * HOUR)
        state = held
    report, _ = HOLDER.run_resumable(wallet, [], resume=state, rebalance=True)
    assert wallet.position("BTC") == pytest.approx(5, rel=0.01) and len(report.fills) == 1


def test_what_a_run_is_told_to_hold_stays():
    price = close()
    wanted = Strategy("BTC").long_on(price < 101, (price > 100.5) & (price < 101.5))
    _, state = wanted.run_resumable(account(), bars(100, 102))
    wallet = account()
    report, state = wanted.run_resumable(wallet, bars(101, start=2), resume=state, hold={"BTC": 5})
    assert wallet.positions() == {"BTC": 5.0}
    wanted.run_resumable(wallet, bars(103, 104, 105, start=3), resume=state)
    assert wallet.positions() == {"BTC": 5.0}


@pytest.mark.filterwarnings("ignore:the state has seen")
def test_a_warm_up_trades_nothing():
    wallet = account()
    state = TREND.warm_up(wallet, WAVES)
    assert (wallet.equity, wallet.positions(), state.bars_seen) == (1000.0, {}, 60)
    TREND.warm_up(wallet, bars(1, symbol="ETH"))  # nor does it ask for the symbol
    report, _ = TREND.run_resumable(wallet, WAVES, resume=state)
    assert report.fills[0].bar < 5 and state.bars_seen == 60


STATE = HOLDER.run_resumable(account(), bars(100, 100, 100))[1]


@pytest.mark.parametrize(
    "error, text, call",
    [
        (ValueError, "flatten=True and rebalance=True contradict", dict(flatten=True, rebalance=True, hold={"A": 1})),
        (ValueError, "flatten=True and hold=... are the same", dict(flatten=True, hold={"BTC": 1})),
        (ValueError, "`BTC` can't be held at NaN units", dict(hold={"BTC": float("nan")})),
        (SpecError, "`btc` is neither in the bars nor on the account, which have `BTC`", dict(hold={"btc": 0})),
        (SpecError, "the document trades symbol `BTC`, which is not in the input", dict(snapshots=[])),
        (SpecError, "the strategy has not finished warming up", dict(snapshots=[], rebalance=True)),
        (SpecError, "state format version 1 does not match this build's 2\n  at: !resume", dict(format_version=1)),
        (SpecError, "state is for a `pairs` strategy but this document is `single`\n  at: !resume", dict(kind="pairs")),
        (SpecError, "!resume > wallet > wallet: invalid type: null, expected struct WalletSnapshot", dict(wallet=None)),
        (SpecError, "expected a state object, got null\n  at: !resume", dict(strategy=None)),
    ],
)
@pytest.mark.filterwarnings("ignore:the state has seen")
def test_what_is_refused_leaves_the_wallet_as_it_was(error, text, call):
    import json

    saved = {key: call.pop(key) for key in list(call) if key in json.loads(STATE.to_json())}
    if saved:
        call["resume"] = RunState(json.dumps(json.loads(STATE.to_json()) | saved))
    wallet = account()
    wallet.update("BTC", 100.0)
    wallet.set("BTC", "buy", 1)
    before = wallet.snapshot_state()
    spec = TREND if call.get("rebalance") and "snapshots" in call else HOLDER
    with raises(error, text):
        spec.run_resumable(wallet, call.pop("snapshots", bars(100)), **call)
    assert wallet.snapshot_state() == before


def test_state_as_text():
    text = '{"format_version":2,"kind":"single","last_bar":null,"bars_seen":0,"strategy":{"a":1,"b":[1.0]},"wallet":null}'
    state = RunState(text)
    assert state.to_json() == text
    assert RunState('[2, "single", null, 0, {"b": [1.0], "a": 1}, null]') == state
    assert RunState(text.replace('"last_bar":null', '"note": 3')) == state
    assert (state.strategy, state.wallet, state.last_bar) == ('{"a":1,"b":[1.0]}', "null", None)
    assert repr(state) == "RunState(kind='single', bars_seen=0, last_bar=None)"
    other = RunState(text.replace("1.0", "1"))
    assert other != state and hash(other) == hash(state) and state != text
    for wrong, reason in [
        ("{}", "missing field `format_version`"),
        ('[2, "single"]', "invalid length 2, expected struct RunState with 6 elements"),
        ("3", "invalid type: integer `3`, expected struct RunState"),
        (text.replace(":2", ":-1"), "invalid value: integer `-1`"),
        (text.replace(":2", ":4294967296"), "invalid value: integer `4294967296`, expected u32"),
        (text.replace('"wallet"', '"kind"'), "duplicate field `kind`"),
    ]:
        with raises(ValueError, f"parsing resume state: {reason}"):
            RunState(wrong)
