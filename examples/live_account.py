"""A document that trades a demo account on OKX, once a day. Have a scheduler run it after the day has ended (UTC).

The keys of a demo account are read from the environment: OKX_API_KEY, OKX_API_SECRET and OKX_PASSPHRASE, and OKX_HOST
where its region has a host of its own. Without them nothing is traded. The first run tells what it sees of the account.

Accounts with real money are looked at, and not traded: at Kraken with KRAKEN_API_KEY and KRAKEN_API_SECRET, at Coinbase
with COINBASE_KEY_NAME and COINBASE_PRIVATE_KEY.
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


def keys(*names):
    return [os.environ[name] for name in names if os.environ.get(name)]


if len(real := keys("KRAKEN_API_KEY", "KRAKEN_API_SECRET")) == 2:
    print("At Kraken", *t.KrakenWallet.mainnet(*real).look_at("XBTUSD"), sep="\n    ")
if len(real := keys("COINBASE_KEY_NAME", "COINBASE_PRIVATE_KEY")) == 2:
    print("At Coinbase", *t.CoinbaseWallet.mainnet(*real).look_at("BTC-USD"), sep="\n    ")

if len(demo := keys("OKX_API_KEY", "OKX_API_SECRET", "OKX_PASSPHRASE")) < 3:
    sys.exit(print("Set OKX_API_KEY, OKX_API_SECRET and OKX_PASSPHRASE to trade a demo account."))
wallet = t.OkxWallet.demo(*demo, host=os.environ.get("OKX_HOST"))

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
if not state:
    print("At OKX", *wallet.look_at(SYMBOL), sep="\n    ")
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
