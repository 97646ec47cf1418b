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

held = t.buy_and_hold("GOLD").run(account(), bars)
print(f"\nThe rule ends with {equity[-1]:,.0f}, and holds {wallet.position('GOLD'):.2f} units of gold.")
print(f"To buy on the first day and wait would have ended with {held.equity_curve[-1]:,.0f}.")
print(f"The rule only watched until {bars.index[begin]}: its averages still depended on the day that they began with.")

curves = pandas.DataFrame(
    {"the rule": report.equity_array, "buy and wait": held.equity_array}, index=pandas.to_datetime(bars.index)
)


def paint(axes):
    curves.plot(ax=axes, xlabel="", ylabel="equity in dollars")
    axes.axvspan(curves.index[0], curves.index[begin], color="gray", alpha=0.15, label="the rule only watches")
    axes.legend()


draw("trend", "From 10,000: gold while its trend is up", paint)
