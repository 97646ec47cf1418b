"""A study of two years of daily bars, seen through indicators and signals.

The bars are made up (make_bars.py draws them), so the figures show how torvex works and tell nothing of any market.
"""

import pathlib

import pandas
import torvex as t

bars = pandas.read_csv(pathlib.Path(__file__).with_name("bars.csv"), index_col="date")
print(f"{len(bars)} made-up daily bars, {bars.index[0]} to {bars.index[-1]}")

# An indicator describes a calculation. It holds no data yet, and combines with others and with numbers.
fast, slow = t.ema(t.close(), 10), t.ema(t.close(), 40)
strength = t.rsi(t.close(), 14)
band = t.bollinger(t.close(), 20).shared()  # three lines that share one calculation

# feed() runs one over the whole frame, and answers with a column that has the frame's index.
study = pandas.DataFrame(
    {
        "close": bars["close"],
        "trend %": (100 * (fast / slow - 1)).feed(bars),
        "RSI": strength.feed(bars),
        "ATR %": (100 * t.atr(14) / t.close()).feed(bars),
        "place in band": ((t.close() - band.lower()) / (band.upper() - band.lower())).feed(bars),
    }
)
print("\nThe last week\n")
print(study.tail(5).to_string(float_format="%.2f", index_names=False))

# A comparison gives a signal, and feeding one gives booleans, which pick rows out of a frame.
turns = bars.index[(fast.crosses_above(slow) | fast.crosses_below(slow)).feed(bars)]
print("\nWhere the trend turned, and what the price did until it turned again\n")
for start, end in zip(turns, [*turns[1:], bars.index[-1]]):
    days = bars.index.get_loc(end) - bars.index.get_loc(start)
    trend = "up" if study["trend %"][start] > 0 else "down"
    print(f"{start}  {trend:4}  {days:4} days  {bars['close'][end] / bars['close'][start] - 1:+7.1%}")

# Signals combine with & | ^ ~.
busy = t.volume() > 1.5 * t.sma(t.volume(), 20)
alarm = (t.close().roc() < -2) & busy
later = 100 * (bars["close"].shift(-10) / bars["close"] - 1)
after = later[alarm.feed(bars)]
print(f"\n{len(after)} days fell by more than 2 % in heavy trading. Ten days later the price had moved by")
print(f"{after.mean():+.1f} % on average, and by {later.mean():+.1f} % after any day.")

# Live, the same indicators take one bar at a time, and go on where the feed ended.
last = bars["close"].iloc[-1]
print(f"\nThe RSI stands at {strength.value():.0f}.", end=" ")
strength.update(t.Candle(open=last, high=last, low=0.94 * last, close=0.95 * last, volume=3000))
print(f"A loss of 5 % tomorrow would bring it to {strength.value():.0f}.")
