"""Strategies of one symbol, and what every run promises: of the account, of the strategy, and of how it ends."""

import gc
import signal
import threading
import time
import weakref
from _thread import interrupt_main

import numpy
import pytest
import torvex
from helpers import outcome, raises
from samples import CANDLES, FRAME
from torvex import BasketStrategy, Candle, MultiAssetStrategy, PairsStrategy, PaperWallet, Portfolio, Strategy
from torvex import close, every, identity, never, pick, sma, value

RISES, FALLS = close() > sma(close(), 5), close() < sma(close(), 5)
TREND = Strategy("BTC").long_on(RISES, FALLS)


def run(strategy, frame=FRAME, funds=10_000.0):
    return strategy.run(PaperWallet(funds), frame)


# --- what a strategy does ---


def by_hand(enter_long, exit_long, enter_short, exit_short, sizing, gate):
    """The rules that a strategy documents, as a loop over the same bars."""
    rules = [enter_long, exit_long, enter_short, exit_short, sizing]
    for handle in [*rules, gate]:
        handle.reset()
    warm_up = max(handle.stable_bars() for handle in rules)
    wallet, equity = PaperWallet(10_000.0), []
    for seen, bar in enumerate(CANDLES, 1):
        wallet.update("BTC", bar)
        goes_long, leaves_long, goes_short, leaves_short, size = (handle.update(bar) for handle in rules)
        is_due, held = gate.update(bar), wallet.position("BTC")
        if seen >= warm_up and size is not None:
            if goes_long and held <= 0 or held > 0 and is_due and not goes_short and not leaves_long:
                wallet.set("BTC", "buy", torvex.Size.value_frac(size))
            elif goes_short and held >= 0 or held < 0 and is_due and not leaves_short:
                wallet.set("BTC", "sell", torvex.Size.value_frac(size))
            elif held > 0 and leaves_long or held < 0 and leaves_short:
                wallet.close("BTC")
        equity.append(wallet.equity)
    return equity, wallet.orders()


def test_a_run_trades_as_its_rules_say():
    high, low = close() > sma(close(), 20) + 2, close() < sma(close(), 20) - 2
    rules = high, close() < sma(close(), 20), low, close() > sma(close(), 9), 1 / (1 + torvex.atr(5)), every(7)
    enter_long, exit_long, enter_short, exit_short, sizing, gate = rules
    strategy = Strategy("BTC").long_on(enter_long, exit_long).short_on(enter_short, exit_short)
    report = run(strategy.position_sizing(sizing).rebalance_on(gate))
    equity, orders = by_hand(*rules)
    assert len(orders) > 40 and {order.side for order in orders} == {"buy", "sell"}
    assert report.equity_curve == equity
    assert [repr(fill.order) for fill in report.fills] == [repr(order) for order in orders]


@pytest.mark.filterwarnings("ignore:the frame has no column")
@pytest.mark.filterwarnings("ignore:the volume is read")
def test_absent_columns_are_those_that_feed_reads():
    columns = {"open": [1.0, 5.0, 4.0], "close": [2.0, 3.0, 6.0]}
    whole = {**columns, "high": [2.0, 5.0, 6.0], "low": [1.0, 3.0, 4.0], "volume": [0.0] * 3}
    always = Strategy("X").long_on(torvex.high() - torvex.low() + torvex.volume() >= 1)
    assert outcome(run(always, columns)) == outcome(run(always, whole))
    assert len(run(always, columns).fills) == 1


@pytest.mark.filterwarnings("ignore:nothing was traded")
def test_without_sides_or_bars_nothing_is_traded():
    assert run(Strategy("BTC")).equity_curve == [10_000.0] * len(FRAME)
    empty = run(TREND, FRAME[:0])
    assert (empty.equity_curve, empty.initial_equity, empty.fills) == ([], 10_000.0, [])


def test_methods_give_changed_copies():
    both = Strategy("BTC").long_on(RISES, FALLS)
    assert outcome(run(both.long_on(RISES))) == outcome(run(Strategy("BTC").long_on(RISES)))
    assert len(run(both.long_on(RISES)).fills) == 1  # the exit is gone with the earlier side
    assert len(run(both).fills) > 50


@pytest.mark.parametrize(
    "strategy, text",
    [
        (Strategy("B'C"), "Strategy(symbol='B'C')"),
        (torvex.buy_and_hold("BTC").rebalance_on(every(5)), "Strategy(preset, symbol='BTC')"),
        (PairsStrategy("BTC", "B'C"), "PairsStrategy(left='BTC', right='B'C')"),
        (MultiAssetStrategy(), "MultiAssetStrategy(...)"),
        (BasketStrategy(), "BasketStrategy(...)"),
        (torvex.top_bottom(1, 1), "Selection(...)"),
    ],
)
def test_repr(strategy, text):
    assert repr(strategy) == text


BARE_SIGNAL = "a strategy signal must be candle- or snapshot-rooted, not a bare value (Real) signal"
BARE_SOURCE = "a sizing source must be candle- or snapshot-rooted (or a constant), not a bare value (Real) source"


@pytest.mark.parametrize(
    "call, error, text, note",
    [
        (lambda: Strategy(5), TypeError, "'int' object is not an instance of 'str'", "symbol"),
        (lambda: TREND.long_on(close()), TypeError, "'Indicator' object is not an instance of 'Signal'", "enter"),
        (lambda: TREND.short_on(identity() > 1, 5), TypeError, "'int' object is not", "exit"),
        (lambda: TREND.rebalance_on(None), TypeError, "'None' is not an instance of 'Signal'", "signal"),
        (lambda: TREND.position_sizing(0.5), TypeError, "'float' object is not an instance of 'Indicator'", "source"),
        (lambda: TREND.long_on(RISES, identity() > 1), ValueError, BARE_SIGNAL, None),
        (lambda: TREND.position_sizing(identity()), ValueError, BARE_SOURCE, None),
        (lambda: TREND.run(5, 5), TypeError, "this indicator consumes candles: pass a DataFrame or dict", None),
        (lambda: TREND.run(5, {"open": [1.0]}), ValueError, "must have a 'close' column", None),
        (lambda: TREND.run(5, {"close": [1.0], "open": []}), ValueError, "'open' has length 0 but 'close' has", None),
        (
            lambda: TREND.run(5, FRAME),
            TypeError,
            "wallet must be a PaperWallet, an OkxWallet, a CoinbaseWallet, or a KrakenWallet",
            None,
        ),
        (lambda: run(TREND, funds=0.0), ValueError, "initial_equity must be strictly positive", None),
    ],
)
def test_refusals(call, error, text, note):
    with raises(error, text, note):
        call()


# --- presets ---


def crossing(quick, slow):
    return Strategy("BTC").long_on(quick.crosses_above(slow)).short_on(quick.crosses_below(slow))


def breakout(upper, lower):
    above, below = close() > upper, close() < lower
    return Strategy("BTC").long_on(above, below).short_on(below, above)


EXTREMES = torvex.donchian(torvex.high(), torvex.low(), 9).shared()
BANDS = torvex.keltner(close(), 9, 5, 1.0).shared()


@pytest.mark.parametrize(
    "preset, same",
    [
        (torvex.buy_and_hold("BTC"), Strategy("BTC").long_on(~never())),
        (torvex.ma_crossover("BTC", 5, 20), crossing(sma(close(), 5), sma(close(), 20))),
        (
            torvex.rsi_reversal("BTC", 7, exit_level=60),
            Strategy("BTC").long_on(torvex.rsi(close(), 7).crosses_below(30), torvex.rsi(close(), 7).crosses_above(60)),
        ),
        (torvex.donchian_breakout("BTC", 9), breakout(EXTREMES.upper().lag(1), EXTREMES.lower().lag(1))),
        (torvex.keltner_breakout("BTC", 9, 5, 1.0), breakout(BANDS.upper(), BANDS.lower())),
    ],
)
def test_presets_are_strategies(preset, same):
    assert outcome(run(preset)) == outcome(run(same))
    assert run(preset).fills


def test_a_preset_can_be_rebalanced():
    preset = torvex.ma_crossover("BTC", 5, 20)
    assert len(run(preset.rebalance_on(every(5))).fills) > len(run(preset).fills)


@pytest.mark.parametrize(
    "call, error, text, note",
    [
        (lambda held: held.long_on(RISES), ValueError, "long_on is not supported on a preset strategy; build", None),
        (lambda held: held.short_on(RISES), ValueError, "if you need custom sides", None),
        (lambda held: held.position_sizing(value(1)), ValueError, "if you need custom sizing", None),
        (lambda held: held.long_on(5), TypeError, "'int' object is not an instance of 'Signal'", "enter"),
        (lambda _: torvex.ma_crossover("BTC", 5, 0), ValueError, "slow must be greater than 0", None),
        (lambda _: torvex.ma_crossover("BTC", -1, 5), OverflowError, "", "fast"),
        (lambda _: torvex.donchian_breakout("BTC", 5.0), TypeError, "", "period"),
    ],
)
def test_refusals_of_presets(call, error, text, note):
    with raises(error, text, note):
        call(torvex.buy_and_hold("BTC"))


@pytest.mark.filterwarnings("ignore:a unit of BTC costs")
def test_a_preset_runs_on_an_account_of_nothing():
    assert run(torvex.buy_and_hold("BTC"), funds=0.0).ruin_bar == 0


# --- runs do not meet ---


def test_what_a_handle_is_fed_later_does_not_reach_the_strategy():
    band = torvex.bollinger(close(), 9).shared()
    strategy = Strategy("BTC").long_on(close() > band.upper(), close() < band.middle())
    strategy = strategy.position_sizing(band.lower() / 200)
    before = outcome(run(strategy))
    assert before[1]
    band.upper().feed(FRAME)  # as a plot does
    assert outcome(run(strategy)) == before
    assert outcome(run(strategy.rebalance_on(never()))) == before


@pytest.mark.filterwarnings("ignore:nothing was traded")
def test_a_handle_is_taken_with_its_state():
    was_high = close().cum_max() > 500
    unfed = Strategy("BTC").long_on(was_high)
    was_high.update(Candle(1000, 1000, 1000, 1000, 1))
    fed = Strategy("BTC").long_on(was_high)
    was_high.reset()
    assert [len(run(strategy).fills) for strategy in (unfed, fed, fed)] == [0, 1, 1]


def test_runs_on_several_threads_give_the_same():
    band = torvex.bollinger(close(), 9).shared()
    strategy = Strategy("BTC").long_on(close() > band.upper(), close() < band.lower())
    long = {name: numpy.tile(FRAME[name], 100) for name in FRAME}
    expected, outcomes = outcome(run(strategy, long)), []
    threads = [threading.Thread(target=lambda: outcomes.append(outcome(run(strategy, long)))) for _ in range(4)]
    for thread in threads:
        thread.start()
    for thread in threads:
        thread.join()
    assert outcomes == [expected] * 4


# --- the account, and how runs end ---


def holder():
    """An account that holds something, some of it in the symbol that is traded."""
    wallet = PaperWallet(20_000.0)
    wallet.advance({"BTC": 100.0, "ETH": 50.0})
    wallet.set_position("BTC", 3)
    wallet.set_position("ETH", 2)
    wallet.advance({"BTC": 100.0, "ETH": 50.0})
    return wallet


@pytest.mark.filterwarnings("ignore:nothing was traded on the first 1 of 1 bars")
def test_a_run_says_what_keeps_the_account_from_it():
    trend = Strategy("BTC").long_on(close() > 0)
    wallet = PaperWallet(1000.0)
    trend.run(wallet, {"close": [10.0, 10.0]})
    with pytest.raises(ValueError, match="must be strictly positive") as caught:
        trend.run(wallet, {"close": [10.0]})
    assert "the account still holds 100 BTC" in caught.value.__notes__[0]
    wallet.adjust_funds(0.5)
    with pytest.warns(UserWarning, match="the run begins with 0.5 only: the account still holds 100 BTC"):
        trend.run(wallet, {"close": [10.0]})


def test_what_the_account_holds_is_left_alone():
    wallet = holder()
    report = TREND.run(wallet, FRAME)
    assert report.initial_equity == 20_000 - 400
    assert wallet.position("ETH") == 2
    own = sum(fill.order.units if fill.order.side == "buy" else -fill.order.units for fill in report.fills)
    assert wallet.position("BTC") == pytest.approx(3 + own)
    # As on an account that holds nothing, apart from what costs the user's units nothing.
    assert [fill.bar for fill in report.fills] == [fill.bar for fill in run(TREND).fills]


def stopped(strategy, data, error):
    def end(wallet):
        with pytest.raises(error):
            strategy.run(wallet, data)

    return end


BARS = [{"BTC": bar} for bar in CANDLES]


@pytest.mark.parametrize(
    "end",
    [
        lambda wallet: TREND.run(wallet, FRAME),
        stopped(TREND, 5, TypeError),
        stopped(MultiAssetStrategy().long_on(lambda _: 1 / 0), BARS, ValueError),
        stopped(MultiAssetStrategy().all_of(["SOL"]), BARS, ValueError),
        stopped(MultiAssetStrategy().long_on(lambda _: interrupt_main() or time.sleep(1)), BARS, KeyboardInterrupt),
    ],
    ids=["at the end", "without bars", "by a factory", "by a missing symbol", "by a signal"],
)
def test_the_wallet_is_whole_however_a_run_ends(end):
    wallet = holder()
    end(wallet)
    assert wallet.position("ETH") == 2
    assert wallet.position("BTC") >= 3
    assert wallet.equity > 10_000
    wallet.set_position("ETH", 0)
    assert len(wallet.update("ETH", 50.0)) == 1


def slow_run():
    """A strategy and a frame that would take many seconds."""
    source = close()
    for _ in range(500):
        source = sma(source, 3)
    return Strategy("BTC").long_on(source > 1), {"close": numpy.full(4_000_000, 2.0)}


def test_a_signal_ends_a_run_within_a_second():
    strategy, frame = slow_run()
    wallet = PaperWallet(1000.0)
    start = time.monotonic()
    threading.Timer(0.3, interrupt_main).start()
    with pytest.raises(KeyboardInterrupt):
        strategy.run(wallet, frame)
    assert 0.3 <= time.monotonic() - start < 1.3
    assert wallet.position("BTC") == 500  # what was traded until then stays


def test_a_signal_ends_the_reading_of_bars():
    wide = {f"S{number}": CANDLES[0] for number in range(5000)}
    def interrupt(*_):
        raise KeyboardInterrupt

    handler = signal.signal(signal.SIGVTALRM, interrupt)
    start = time.process_time()
    try:
        signal.setitimer(signal.ITIMER_VIRTUAL, 0.05)
        with pytest.raises(KeyboardInterrupt):
            MultiAssetStrategy().run(PaperWallet(1.0), [wide] * 5000)
    finally:
        signal.signal(signal.SIGVTALRM, handler)
    assert time.process_time() - start < 0.5


def test_a_wallet_serves_one_run_at_a_time():
    strategy, frame = slow_run()
    wallet, ended = PaperWallet(1000.0), []

    def use():
        time.sleep(0.2)
        for call in (lambda: TREND.run(wallet, FRAME), lambda: wallet.equity):
            try:
                call()
            except RuntimeError as error:
                ended.append(str(error))
        interrupt_main()

    threading.Thread(target=use).start()
    with pytest.raises(KeyboardInterrupt):
        strategy.run(wallet, frame)
    assert ended == ["Already borrowed", "Already mutably borrowed"]


def test_python_objects_go_with_the_strategy():
    def factory(symbol):
        return close(pick(symbol)) > 1

    kept = weakref.ref(factory)
    MultiAssetStrategy().long_on(factory).run(PaperWallet(1.0), BARS)
    del factory
    gc.collect()
    assert kept() is None


def test_an_object_goes_though_its_own_methods_are_rules_of_its_strategies():
    class Study:
        def __init__(self):
            self.each = MultiAssetStrategy().long_on(lambda _: ~never(), self.rule).position_sizing(self.rule)
            self.best = BasketStrategy().scored_by(self.rule).sized_by(self.rule)
            self.both = Portfolio().add("each", self.each).add("best", self.best)

        def rule(self, symbol):
            raise NotImplementedError

    kept = weakref.ref(Study())
    gc.collect()
    assert kept() is None


# --- trailing metrics ---


def test_metrics_are_those_of_the_strategys_own_run():
    bars = [{"BTC": bar} for bar in CANDLES]
    equity = numpy.array([1000.0, *run(TREND, funds=1000.0).equity_curve])[-51:]
    returns = numpy.diff(equity) / equity[:-1]
    fall = (1 - equity / numpy.maximum.accumulate(equity)).max()
    losses = numpy.minimum(returns - 0.05 / 365, 0)
    expected = {
        torvex.sharpe_of(TREND, 50, 365, 0.05): (365 * returns.mean() - 0.05) / (365**0.5 * returns.std(ddof=1)),
        torvex.sortino_of(TREND, 50, 365, 0.05): (365 * returns.mean() - 0.05) / (365 * (losses**2).mean()) ** 0.5,
        torvex.volatility_of(TREND, 50, 365): 365**0.5 * returns.std(ddof=1),
        torvex.max_drawdown_of(TREND, 50): fall,
        torvex.calmar_of(TREND, 50, 365): ((equity[-1] / equity[0]) ** (365 / 50) - 1) / fall,
    }
    for metric, figure in expected.items():
        metric.feed(bars[:100])
        assert metric.feed(bars[100:])[-1] == pytest.approx(figure)


def test_a_strategy_can_follow_the_metric_of_another():
    calm = torvex.max_drawdown_of(TREND, 20) < 0.02
    assert 0 < len(run(Strategy("BTC").long_on(calm & calm, ~calm)).fills) < len(run(TREND).fills)


@pytest.mark.parametrize(
    "call, error, text, note",
    [
        (lambda: torvex.sharpe_of(PairsStrategy("A", "B"), 0, 1), TypeError, "instance of 'Strategy'", "strategy"),
        (lambda: torvex.volatility_of(TREND, 0, 365), ValueError, "window period must be greater than zero", None),
        (lambda: torvex.max_drawdown_of(TREND, 0), ValueError, "period must be > 0", None),
        (lambda: torvex.calmar_of(TREND, -1, 365), OverflowError, "", "period"),
    ],
)
def test_refusals_of_metrics(call, error, text, note):
    with raises(error, text, note):
        call()
