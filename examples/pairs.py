"""A strategy of two symbols: coffee and tea cost about the same, so buy the cheap one and sell the dear one.

The prices are made up (make_markets.py draws them), so the figures tell nothing of any market.
"""

import pathlib

import pandas
from torvex import Candle, PairsStrategy, PaperWallet, close, pick, zscore

closes = pandas.read_csv(pathlib.Path(__file__).with_name("markets.csv"), index_col="date")
# One dict a day. A candle of closes alone has one price all day.
days = [{good: Candle(*[price] * 4, 0) for good, price in row.items()} for row in closes.to_dict("records")]

spread = close(pick("coffee")) - close(pick("tea"))
distance = zscore(spread, 30)
pair = (
    PairsStrategy("coffee", "tea")
    .long_spread_on(distance < -1.5, distance > 0)
    .short_spread_on(distance > 1.5, distance < 0)
)
report = pair.run(PaperWallet(10_000.0), days)

print("date        order")
for fill in report.fills:
    order = fill.order
    print(f"{closes.index[fill.bar]}  {order.side:4} {order.units:7.2f} {order.symbol:6} at {order.price:7.2f}")
print(f"\n10,000 became {report.equity_curve[-1]:,.0f} in {len(days)} days.")
