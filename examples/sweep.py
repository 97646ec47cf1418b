"""A rule tried with many values, and why the best of them is not the one to trade.

The bars are made up (make_bars.py draws them), so the figures tell nothing of any market.
"""

import pathlib

import pandas
import torvex as t
from pictures import draw

here = pathlib.Path(__file__).parent
bars = pandas.read_csv(here / "bars.csv", index_col="date")

rule = """
root: GOLD
long:
  enter: !gt {lhs: !sma {period: !param FAST}, rhs: !sma {period: !param SLOW}}
  exit: !lt {lhs: !sma {period: !param FAST}, rhs: !sma {period: !param SLOW}}
"""


def days_of(bars):
    prices = bars[["open", "high", "low", "close", "volume"]]
    return [{"GOLD": t.Candle(*day)} for day in prices.to_numpy().tolist()]


def swept(bars):
    grid = [{"FAST": "2..20:2", "SLOW": "25..100:5"}]
    # What lies at the edge lacks neighbours, and is not chosen.
    settings = dict(best_by="sharpe", smooth="triangle:3", smooth_min_support=1.0, metric_names=["sharpe"])
    return t.optimize(rule, days_of(bars), grid=grid, **settings)


def sharpe(row):
    return row.metrics["risk_adjusted.sharpe"] or 0.0


found = swept(bars)
surface = pandas.DataFrame(row.values | {"sharpe": sharpe(row)} for row in found)
surface = surface.pivot(index="FAST", columns="SLOW", values="sharpe")
print("The Sharpe ratio of each pair of averages:\n")
print(surface.round(1).to_string())

# The same days in an order that means nothing: no rule can know what comes next.
steps = bars[["open", "high", "low", "close"]].div(bars["close"].shift(), axis=0).dropna()
orders = []
for seed in range(20):
    shuffled = steps.sample(frac=1, random_state=seed)
    before = shuffled["close"].cumprod().shift(fill_value=1.0)
    orders.append([sharpe(row) for row in swept(shuffled.mul(before, axis=0).assign(volume=1.0))])
chance = pandas.DataFrame(orders)
usual, lucky = chance.stack().mean(), chance.max(axis=1).mean()

highest = max(map(sharpe, found))
print(f"\nThe best of these {len(found)} has {highest:.2f}. In a random order of the days averages foretell nothing:")
print(f"a pair then has {usual:.2f} on average, since gold rises in any order, but the best of them {lucky:.2f}.")
print("Whoever tries enough values finds one that was lucky, and luck is not there tomorrow.")
print(f"\nA point whose neighbours are good as well says more: {found.best.values}, with {found.plateau} points side")
print("by side that are nearly as good. What such a choice earns later is what walk_forward.py looks at.")

# What the rule leaves open is set as it was in that row.
account = t.PaperWallet(10_000.0)
t.load_spec(rule, params=found.best.params).run(account, days_of(bars))
print(f"Who had traded it on these days would hold {account.position('GOLD'):.1f} units of gold today.")


def paint(axes):
    image = axes.imshow(surface, aspect="auto", origin="lower", cmap="Blues")
    axes.figure.colorbar(image, label="Sharpe ratio")
    axes.set_xticks(range(len(surface.columns)), surface.columns)
    axes.set_yticks(range(len(surface.index)), surface.index)
    axes.set(xlabel="SLOW, in days", ylabel="FAST, in days")
    for row, marker, label in (max(found, key=sharpe), "x", "the highest"), (found.best, "o", "good neighbours"):
        place = surface.columns.get_loc(row.values["SLOW"]), surface.index.get_loc(row.values["FAST"])
        axes.plot(*place, marker, markersize=14, markerfacecolor="none", color="red", markeredgewidth=2, label=label)
    axes.legend(loc="upper left", bbox_to_anchor=(0, -0.1), ncol=2, frameon=False)


draw("sweep", "The Sharpe ratio of each pair of averages on gold", paint)
