"""A document that trades day by day, as a scheduled job does: each day in a new process, which reads the state of the
day before and leaves its own.

The bars are made up (make_bars.py draws them), so the figures tell nothing of any market.
"""

import pathlib
import subprocess
import sys
import tempfile

import pandas
import torvex as t

here = pathlib.Path(__file__).parent


def trade(today, file):
    """What the job does once the bar of the day is finished."""
    bars = pandas.read_csv(here / "bars.csv", parse_dates=["date"])
    state = t.RunState(file.read_text()) if file.exists() else None

    # Only finished bars that the run has not seen: no matter how often the job runs, each bar is traded once.
    bars = bars[bars["date"] <= today]
    if state:
        bars = bars[bars["date"] > pandas.Timestamp(state.last_bar, unit="ms")]
    days = [
        {"GOLD": t.Atom(t.Candle(bar.open, bar.high, bar.low, bar.close, bar.volume), time=bar.date.value // 1_000_000)}
        for bar in bars.itertuples()
    ]
    if not days:
        return

    # The state brings cash and positions with it. The costs are no part of it.
    wallet = t.PaperWallet(10_000.0)
    wallet.set_costs_for("GOLD", {"commission": {"percentage": {"rate": 0.001}}})
    trend = t.load_spec((here / "trend.yml").read_text(), params={"DAYS": 20})
    report, state = trend.run_resumable(wallet, days, resume=state)

    file.write_text(state.to_json())
    traded = [f"{fill.order.side} {fill.order.units:.2f} at {fill.order.price:.2f}" for fill in report.fills if fill.bar == len(days) - 1]
    print(f"{today}  {state.bars_seen:4} days seen, {wallet.equity:9,.2f} on the account  {', '.join(traded)}")


if len(sys.argv) == 3:
    trade(sys.argv[1], pathlib.Path(sys.argv[2]))
else:
    with tempfile.TemporaryDirectory() as folder:
        for today in pandas.read_csv(here / "bars.csv")["date"][30:45]:
            subprocess.run([sys.executable, __file__, today, f"{folder}/trend.json"], check=True)
