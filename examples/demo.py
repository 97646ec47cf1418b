"""A first look at torvex: a moving average over a few bars, one bar at a time."""

import torvex

average = torvex.sma(torvex.close(), 3)
for price in (100.0, 101.5, 99.0, 102.0, 104.5):
    bar = torvex.Candle(open=price, high=price + 1, low=price - 1, close=price, volume=10)
    print(f"close {price:6.2f}   average of 3: {average.update(bar)}")
