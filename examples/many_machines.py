"""A grid too large for one machine: Dask spreads it over many, and what they find comes together in one frame.

Here the machines are two processes on this one; others need torvex and Dask as well. The bars are made up (make_bars.py
draws them), so the figures tell nothing of any market.
"""

import pathlib
import sys

import pandas
import torvex as t

try:
    from distributed import Client
except ImportError:
    sys.exit(print("This needs Dask, which Debian has as python3-distributed, and other systems as `distributed`."))

RULE = """
root: GOLD
long:
  enter: !gt {lhs: !sma {period: !param FAST}, rhs: !sma {period: !param SLOW}}
  exit: !lt {lhs: !sma {period: !param FAST}, rhs: !sma {period: !param SLOW}}
"""


def swept(fast, days):
    """What one machine does, on all of its cores: a part of the grid."""
    sweep = t.optimize(RULE, days, grid=[{"FAST": fast, "SLOW": "25..100:5"}], metric_names=["sharpe", "total_pct"])
    return pandas.DataFrame([{**row.values, **row.metrics} for row in sweep])


# Each process that Dask starts reads this file, too, and must not start more of them.
if __name__ == "__main__":
    bars = pandas.read_csv(pathlib.Path(__file__).with_name("bars.csv"), index_col="date")
    prices = bars[["open", "high", "low", "close", "volume"]]
    days = [{"GOLD": t.Candle(*day)} for day in prices.to_numpy().tolist()]

    # With the address of a scheduler, Client("tcp://...:8786"), the same goes to the machines that it has.
    with Client(n_workers=2, threads_per_worker=1, dashboard_address=None) as client:
        parts = [[fast, fast + 2] for fast in range(2, 22, 4)]
        everywhere = client.scatter(days, broadcast=True)  # the bars are sent once, not with every part
        rows = pandas.concat(client.gather(client.map(swept, parts, days=everywhere)), ignore_index=True)

    print(f"{len(rows)} pairs of averages in {len(parts)} parts. These did best:\n")
    print(rows.nlargest(5, "risk_adjusted.sharpe").to_string(index=False, float_format="%.2f"))
    assert rows.equals(swept("2..20:2", days))  # one process finds the same
