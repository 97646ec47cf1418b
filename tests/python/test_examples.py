"""What newcomers copy works: the examples, and the code in the README, in `help()` and in the notes of errors."""

import builtins
import fcntl
import inspect
import os
import pathlib
import pydoc
import re
import shutil
import subprocess
import sys
import textwrap
import time

import numpy
import pandas
import pytest
import torvex
from okx_account import Account, okx
from samples import CANDLES, FRAME
from torvex import Atom, PairsStrategy, PaperWallet, Portfolio, Strategy
from torvex import close, load_spec, metrics, montecarlo, optimize, pick

ROOT = pathlib.Path(__file__).parents[2]


EXAMPLES = ROOT / "examples"


def printed_by(*arguments):
    """What a process of its own prints: a crash on its way out shows only there."""
    environment = {**os.environ, "PYTHONPATH": f"{os.path.dirname(torvex.__file__)}:{EXAMPLES}"}
    run = subprocess.run([sys.executable, *arguments], env=environment, capture_output=True, text=True)
    assert run.returncode == 0, run.stderr
    return run.stdout


@pytest.mark.parametrize("example", sorted(EXAMPLES.glob("*.py")), ids=lambda example: example.stem)
def test_example(example):
    assert printed_by(example)


@pytest.mark.parametrize("example, package", [("trend", "matplotlib"), ("many_machines", "distributed")])
def test_example_says_what_is_missing(example, package):
    code = f"import runpy, sys; sys.modules[{package!r}] = None; runpy.run_module({example!r}, run_name='__main__')"
    assert package in printed_by("-c", code)


def test_the_live_example_buys_once(tmp_path):
    """However often it runs on a day, and never twice at one time."""
    program = shutil.copy(ROOT / "examples" / "live_account.py", tmp_path)
    day = 24 * 60 * 60 * 1000
    today = int(time.time() * 1000) // day
    account = Account([[(today - 89 + row) * day, 100, 200, 100, 100 + min(row, 88), 1] for row in range(90)])

    with okx(account, tmp_path) as environment:

        def run():
            keys = dict.fromkeys(["OKX_API_KEY", "OKX_API_SECRET", "OKX_PASSPHRASE"], "key\n")  # as it was pasted
            return subprocess.run([sys.executable, program], env=environment | keys, capture_output=True, text=True)

        runs = [run(), run()]
        with open(tmp_path / "live_account.lock", "w") as lock:
            fcntl.flock(lock, fcntl.LOCK_EX)
            runs.append(run())
    assert [run.returncode for run in runs] == [0, 0, 1], runs
    assert runs[0].stdout.startswith("At OKX\n    the account: 1000 USDT, 1000 of it free\n    BTC-USDT-SWAP: orders in lots")
    assert runs[0].stdout.endswith(runs[1].stdout) and "equity 1,000.00 USDT" in runs[1].stdout
    assert len(account.orders) == 1 and "Another run" in runs[2].stderr


def test_readme(monkeypatch):
    monkeypatch.chdir(ROOT)
    names = {}
    for code in re.findall("```python\n(.*?)```", (ROOT / "README.md").read_text(), re.DOTALL):
        exec(code, names)
        for expression, result in re.findall(r"^(\S.*?) +# (.*\.\.\.|True)", code, re.MULTILINE):
            assert repr(eval(expression, names)).startswith(result.removesuffix("...")), expression


SPEC = load_spec("!buy_and_hold {root: BTC}")
DAYS = [{"BTC": candle} for candle in CANDLES]
TREND = Strategy("BTC").long_on(close(pick("BTC")) > 100)

# What the examples in `help()` take for granted.
NAMES = dict(
    vars(torvex) | vars(montecarlo),
    torvex=torvex,
    numpy=numpy,
    pandas=pandas,
    bars=FRAME.set_index(pandas.bdate_range("2024-01-01", periods=len(FRAME))),
    candle=CANDLES[0],
    candles=CANDLES,
    atoms=[Atom(candle) for candle in CANDLES],
    snapshots=[{"BTC": btc, "ETH": eth} for btc, eth in zip(CANDLES, reversed(CANDLES))],
    trend=TREND,
    pair=PairsStrategy("BTC", "ETH").on(close(pick("BTC")) > close(pick("ETH"))),
    strat=Strategy("BTC"),
    spec=SPEC,
    strategy=SPEC,
    state=SPEC.warm_up(PaperWallet(10_000.0), DAYS),
    report=Portfolio().add("trend", TREND).run(PaperWallet(10_000.0), DAYS),
    sweep=optimize("!ma_crossover {root: BTC, fast: 1, slow: !param SLOW}", DAYS, grid=[{"SLOW": [2, 3]}]),
    walk=optimize("!buy_and_hold {root: BTC}", DAYS, grid=[{}], walkforward=(2, 1)),
    today=DAYS,
    curve=[1.0, 2.0],
    returns=[0.1, 0.2],
    fills=[],
    bar=0,
)
MODULES = [torvex, metrics, montecarlo]
CLASSES = [value for module in MODULES for value in vars(module).values() if inspect.isclass(value)]
DOCUMENTED = {"torvex": torvex.__doc__} | {
    f"{owner.__name__}.{name}": getattr(owner, name).__doc__ or ""
    for owner in MODULES + CLASSES
    for name in vars(owner)
    if not name.startswith("_")
}


def test_every_name_has_a_text():
    assert [name for name, text in DOCUMENTED.items() if not text] == []
    constants = [name for name, value in vars(torvex).items() if isinstance(value, float)]
    assert set(constants) < set(re.findall(r"`(\w+)`", torvex.__doc__)) <= set(torvex.__all__)


def test_help_names_classes_that_users_have():
    named = {name for text in DOCUMENTED.values() for name in re.findall(r"`\[?([A-Z][a-z]\w+)", text)}
    assert named <= {*vars(torvex), *vars(metrics), *dir(builtins), "Close"}


def test_help_shows_what_users_need():
    for module in MODULES:
        shown = pydoc.plain(pydoc.render_doc(module))
        assert module.__doc__.splitlines()[0] in shown.split("CLASSES")[0] and "_rebuild" not in shown


@pytest.mark.parametrize("name", [name for name, text in DOCUMENTED.items() if "\n    " in text])
def test_help(name):
    names = dict(NAMES, wallet=PaperWallet(10_000.0))
    for block in re.findall(r"(?:^    .*\n?)+", DOCUMENTED[name], re.MULTILINE):
        if "polars." in block:
            polars = pytest.importorskip("polars")
            below_another = pandas.concat({"BTC": FRAME, "ETH": FRAME}, names=["symbol", "date"]).reset_index()
            names |= {"polars": polars, "rows": polars.DataFrame(below_another.to_dict("list"))}
        if not re.search(r"fetch\(|demo\(|mainnet\(", block):
            exec(textwrap.dedent(block).replace(">>> ", ""), names)


MISTAKES = [
    lambda: torvex.sma(FRAME["close"], 20),
    lambda: torvex.sma(close, 20),
    lambda: torvex.highest,
    lambda: torvex.crossover,
    lambda: torvex.Portfolio().add(NAMES["trend"], "trend"),
    lambda: NAMES["trend"].run(PaperWallet(1), FRAME.to_dict("records")),
    lambda: NAMES["trend"].position_sizing(0.5),
    lambda: NAMES["trend"].long_on(True),
    lambda: close("BTC"),
    lambda: PaperWallet(1).set_stop("BTC", 90, 3),
    lambda: PaperWallet(1).set_costs_for("BTC", {"commission": 0.001}),
    lambda: SPEC.run(PaperWallet(1), FRAME),
    lambda: SPEC.run(PaperWallet(1), {"BTC": FRAME}),
    lambda: SPEC.run(PaperWallet(1), FRAME[["close"]].set_axis(["BTC"], axis=1)),
    lambda: SPEC.run_resumable(PaperWallet(1), DAYS, resume=NAMES["state"].to_json()),
]


@pytest.mark.parametrize("mistake", MISTAKES)
def test_advice(mistake):
    with pytest.raises((AttributeError, TypeError, torvex.SpecError)) as caught:
        mistake()
    names = dict(NAMES, frame=FRAME, rows=[{"close": 5.0}], prices=[5.0], text=NAMES["state"].to_json())
    codes = re.findall("`(.+?)`", " ".join(caught.value.__notes__))
    assert codes
    for code in codes:
        eval(code, names)
