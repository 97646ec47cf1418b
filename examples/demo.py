"""A first look at torvex: a trading rule, what it earned after costs, and whether that was more than luck.

The bars are made up (make_bars.py draws them), so the figures show how torvex works and tell nothing of any market.
"""

import pathlib

import pandas
import torvex as t
from pictures import draw

bars = pandas.read_csv(pathlib.Path(__file__).with_name("bars.csv"), index_col="date")
prices = bars[["open", "high", "low", "close", "volume"]]
days = [{"GOLD": t.Candle(*day)} for day in prices.to_numpy().tolist()]

RULE = """
root: GOLD
long:
  enter: !crosses_above {lhs: close, rhs: !sma {period: 40}}
  exit: !crosses_below {lhs: close, rhs: !sma {period: 40}}
  stop_loss: !mul {lhs: peak, rhs: 0.94}
"""
print(f"Buy gold when it rises above its average of 40 days. Sell when it falls below, or 6 % from its peak:\n{RULE}")


def account():
    """10,000 to trade with. Each order costs 0.1 %."""
    wallet = t.PaperWallet(10_000.0)
    wallet.set_costs_for("GOLD", {"commission": {"percentage": {"rate": 0.001}}})
    return wallet


rule, waiting = t.load_spec(RULE), t.load_spec("!buy_and_hold {root: GOLD}")
report = rule.run(account(), days)
curves = pandas.DataFrame(
    {"the rule": report.equity_array, "buy and wait": waiting.run(account(), days).equity_array},
    index=pandas.to_datetime(bars.index),
)

# The same run again, judged: on a thousand markets whose days are drawn anew from these, too. With "iid" no two days
# stay together. By default blocks of ten do, and a rule that looks back fewer days would earn as much within them.
luck = t.MonteCarloConfig(scheme="iid", metrics=["sharpe", "drawdown.max_pct"])
judged = {
    "the rule": rule.evaluate(account(), days, montecarlo=luck),
    "buy and wait": waiting.evaluate(account(), days),
}
print("              10,000 became   deepest fall   Sharpe ratio   orders")
for name, found in judged.items():
    fall, sharpe = found["drawdown"]["max_pct"], found["risk_adjusted"]["sharpe"]
    print(f"{name:12} {curves[name].iloc[-1]:14,.0f} {fall:12.1f} % {sharpe:14.2f} {found['trades']['total_fills']:8}")

sharpe, fall = judged["the rule"]["montecarlo"]["metrics"]
print(f"\nWith the returns of its days drawn anew, the rule's Sharpe ratio lies between {sharpe['ci_lower']:.2f} and", end=" ")
print(f"{sharpe['ci_upper']:.2f} in 95 of 100 cases.")
lucky = sharpe["p_value_rerun"]  # the share of markets without a trend on which the rule does as well
print(f"Traded on a thousand markets of shuffled days it does as well in {100 * lucky:.0f} of 100 cases:", end=" ")
print("that may well be luck." if lucky > 0.05 else "that is hardly luck.")

print("\nEvery 20 days")
scale = 60 / curves.to_numpy().max()
for day, (ruled, waited) in curves.iloc[::20].iterrows():
    line = list("█" * round(scale * ruled) + " " * 60)
    line[round(scale * waited)] = "│"
    print(f"{day:%Y-%m-%d} {ruled:8,.0f} {''.join(line).rstrip()}")
print("█ the rule   │ buy and wait")


def paint(axes):
    curves.plot(ax=axes, xlabel="", ylabel="equity in dollars")
    axes.autoscale(False)
    units = pandas.Series(0.0, curves.index)
    for fill in report.fills:
        units.iloc[fill.bar :] += fill.order.signed_units
    height = axes.get_xaxis_transform()
    axes.fill_between(units.index, units > 0, step="post", transform=height, alpha=0.15, label="the rule holds gold")
    axes.legend()


draw("demo", "From 10,000: gold above its average of 40 days, sold 6 % below its peak", paint)
