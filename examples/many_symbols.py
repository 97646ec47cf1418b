"""One rule for many symbols: each of eight goods is held, long or short, as its own trend goes.

The prices are made up (make_markets.py draws them), so the figures tell nothing of any market.
"""

import collections
import pathlib

import pandas
from torvex import Candle, MultiAssetStrategy, PaperWallet, close, ema, every, pick, value

closes = pandas.read_csv(pathlib.Path(__file__).with_name("markets.csv"), index_col="date")
days = [{good: Candle(price, price, price, price, 0) for good, price in row.items()} for row in closes.to_dict("records")]


# A run calls these once for each good that it meets.
def rises(good):
    return ema(close(pick(good)), 10) > ema(close(pick(good)), 40)


def falls(good):
    return ~rises(good)


trends = (
    MultiAssetStrategy()
    .long_on(rises)  # until the trend turns, and the short begins
    .short_on(falls)
    .position_sizing(lambda good: value(0.1))
    .rebalance_on(every(20))
)
wallet = PaperWallet(10_000.0)
report = trends.run(wallet, days)

orders = collections.Counter(fill.order.symbol for fill in report.fills)
print("good    orders   held now")
for good, units in wallet.positions().items():
    print(f"{good:6} {orders[good]:7} {units:10.2f}")
print(f"\n10,000 became {report.equity_curve[-1]:,.0f} in {len(days)} days.")
