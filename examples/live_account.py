"""A document that trades a demo account on OKX, once a day. Have a scheduler run it after the day has ended (UTC).

The keys of a demo account are read from the environment: OKX_API_KEY, OKX_API_SECRET and OKX_PASSPHRASE. Without them
nothing is traded.
"""

import fcntl
import os
import pathlib
import sys
import time

import pandas
import torvex as t

SYMBOL = "BTC-USDT-SWAP"
DAY = 24 * 60 * 60 * 1000

# Hold bitcoin while it is dearer than it was on average, and leave it where it falls too far from its peak.
document = t.load_spec(
    f"""
    root: {SYMBOL}
    long:
      enter: !gt {{lhs: close, rhs: !sma {{period: 40}}}}
      exit: !lt {{lhs: close, rhs: !sma {{period: 40}}}}
      stop_loss: !mul {{lhs: peak, rhs: 0.9}}
    sizing: 0.5
    """
)

keys = [os.environ.get(name) for name in ["OKX_API_KEY", "OKX_API_SECRET", "OKX_PASSPHRASE"]]
if not all(keys):
    sys.exit(print("Set OKX_API_KEY, OKX_API_SECRET and OKX_PASSPHRASE to trade a demo account."))
wallet = t.OkxWallet.demo(*keys)

# Everything that the run has seen and ordered is in this file. Never delete it while the account holds something.
file = pathlib.Path(__file__).with_suffix(".json")

# Two runs at one time would both trade.
lock = open(file.with_suffix(".lock"), "w")
try:
    fcntl.flock(lock, fcntl.LOCK_EX | fcntl.LOCK_NB)
except BlockingIOError:
    sys.exit("Another run of this program is at work.")


def keep(state):
    """Write a new file, which then takes the old one's place: whatever happens meanwhile, one of them is whole."""
    new = file.with_suffix(".new")
    with open(new, "w") as written:
        written.write(state.to_json())
        written.flush()
        os.fsync(written.fileno())
    new.replace(file)


state = t.RunState(file.read_text()) if file.exists() else None
newest = state.last_bar if state else None

frame = t.fetch("okx", SYMBOL, "1d", since="90d ago", output="pandas")
days = []
for bar in frame.itertuples():
    opened = pandas.Timestamp(bar.time).value // 1_000_000
    is_new = newest is None or opened > newest
    if is_new and opened + DAY <= time.time() * 1000:
        atom = t.Atom(t.Candle(bar.open, bar.high, bar.low, bar.close, bar.volume), time=opened)
        days.append({SYMBOL: atom})

# Nobody can trade at the prices of days that are gone: the strategy only takes them in. This also reads the account,
# and leaves a state by which the next run finds what this one orders, should it be killed.
state = document.warm_up(wallet, days[:-1], resume=state)
keep(state)
if days:
    report, state = document.run_resumable(wallet, days[-1:], resume=state)
    keep(state)
    print(report)

print(f"{wallet.position(SYMBOL)} {SYMBOL}, equity {wallet.equity:,.2f} {wallet.quote_ccy}")
print(*wallet.errors(), sep="\n")
