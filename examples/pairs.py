"""A strategy of two symbols: coffee and tea cost about the same, so buy the cheap one and sell the dear one.

The prices are made up (make_markets.py draws them), so the figures tell nothing of any market.
"""

import pathlib

import pandas
from torvex import Candle, PairsStrategy, PaperWallet, close, pick, zscore

closes = pandas.read_csv(pathlib.Path(__file__).with_name("markets.csv"), index_col="date")
# One dict a day. A candle of closes alone has one price all day.
days = [{good: Candle(price, price, price, price, 0) for good, price in row.items()} for row in closes.to_dict("records")]

spread = close(pick("coffee")) - close(pick("tea"))
distance = zscore(spread, 30)
pair = (
    PairsStrategy("coffee", "tea")
    .long_spread_on(distance < -1.5, distance > 0)
    .short_spread_on(distance > 1.5, distance < 0)
)
report = pair.run(PaperWallet(10_000.0), days)

equity = report.equity_curve
fills = report.fills  # by fours: a sale and a purchase open the pair, and two orders close it
print("from        until       sold    bought   earned")
for sale, purchase, end in zip(fills[::4], fills[1::4], fills[2::4]):
    earned = equity[end.bar] - equity[sale.bar - 1]
    dates = f"{closes.index[sale.bar]}  {closes.index[end.bar]}"
    print(f"{dates}  {sale.order.symbol:7} {purchase.order.symbol:7} {earned:+7.0f}")
print(f"\n10,000 became {equity[-1]:,.0f} in {len(days)} days.")
