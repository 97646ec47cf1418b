"""A rule for one symbol and what it makes of two years: hold gold while its trend is up.

The bars are made up (make_bars.py draws them), so the figures tell nothing of any market.
"""

import pathlib

import pandas
import torvex as t
from pictures import draw

bars = pandas.read_csv(pathlib.Path(__file__).with_name("bars.csv"), index_col="date")

fast, slow = t.ema(t.close(), 5), t.ema(t.close(), 20)
calm = (1.5 / (100 * t.atr(14) / t.close())).min(1)  # the whole account, or less on days that swing by more than 1.5 %
trend = t.Strategy("GOLD").long_on(fast > slow, fast < slow).position_sizing(calm)


def account():
    """10,000 to trade with. Each order costs 0.1 %."""
    wallet = t.PaperWallet(10_000.0)
    wallet.set_costs_for("GOLD", {"commission": {"percentage": {"rate": 0.001}}})
    return wallet


wallet = account()
report = trend.run(wallet, bars)
begin = calm.stable_bars()

print("date        order    units    price     equity")
equity = report.equity_curve  # a new list on every read
for fill in report.fills:
    order = fill.order
    print(f"{bars.index[fill.bar]}  {order.side:5} {order.units:8.2f} {order.price:8.2f} {equity[fill.bar]:10,.0f}")

# The rule only watches as long as its averages still depend on the day that they began with.
since = bars[begin:]
held = t.buy_and_hold("GOLD").run(account(), since)
print(f"\nThe rule ends with {equity[-1]:,.0f}, and holds {wallet.position('GOLD'):.2f} units of gold.")
print(f"It only watched until {since.index[0]}. To buy then and wait would have ended with {held.equity_curve[-1]:,.0f}.")

curves = pandas.DataFrame(
    {"the rule": report.equity_array[begin:], "buy and wait": held.equity_array}, index=pandas.to_datetime(since.index)
)
draw("trend", "From 10,000: gold while its trend is up", lambda axes: curves.plot(ax=axes, xlabel="", ylabel="equity in dollars"))
