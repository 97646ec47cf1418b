"""What newcomers copy works: the examples, and the code in the README and in `help()`."""

import inspect
import os
import pathlib
import re
import subprocess
import sys
import textwrap

import numpy
import pandas
import pytest
import torvex
from samples import CANDLES, FRAME
from torvex import Atom, PairsStrategy, PaperWallet, Strategy, close, load_spec, metrics, montecarlo, pick

ROOT = pathlib.Path(__file__).parents[2]


# In a process of its own: a crash on its way out shows only there.
@pytest.mark.parametrize("example", sorted((ROOT / "examples").glob("*.py")), ids=lambda example: example.stem)
def test_example(example):
    environment = {**os.environ, "PYTHONPATH": os.path.dirname(torvex.__file__)}
    run = subprocess.run([sys.executable, example], env=environment, capture_output=True, text=True)
    assert run.returncode == 0, run.stderr
    assert run.stdout


def test_readme(monkeypatch):
    monkeypatch.chdir(ROOT)
    names = {}
    for code in re.findall("```python\n(.*?)```", (ROOT / "README.md").read_text(), re.DOTALL):
        exec(code, names)
        for expression, result in re.findall(r"^(\S.*?) +# (.*\.\.\.|True)", code, re.MULTILINE):
            assert repr(eval(expression, names)).startswith(result.removesuffix("...")), expression


SPEC = load_spec("!buy_and_hold {root: BTC}")
DAYS = [{"BTC": candle} for candle in CANDLES]

# What the examples in `help()` take for granted.
NAMES = dict(
    vars(torvex) | vars(montecarlo),
    torvex=torvex,
    numpy=numpy,
    pandas=pandas,
    bars=FRAME,
    candle=CANDLES[0],
    candles=CANDLES,
    atoms=[Atom(candle) for candle in CANDLES],
    snapshots=[{"BTC": btc, "ETH": eth} for btc, eth in zip(CANDLES, reversed(CANDLES))],
    trend=Strategy("BTC").long_on(close(pick("BTC")) > 100),
    pair=PairsStrategy("BTC", "ETH").on(close(pick("BTC")) > close(pick("ETH"))),
    strat=Strategy("BTC"),
    spec=SPEC,
    state=SPEC.warm_up(PaperWallet(10_000.0), DAYS),
    today=DAYS,
    curve=[1.0, 2.0],
    returns=[0.1, 0.2],
    fills=[],
    bar=0,
)
DOCUMENTED = {
    f"{owner.__name__}.{name}": getattr(owner, name).__doc__ or ""
    for owner in [torvex, metrics, montecarlo, *filter(inspect.isclass, vars(torvex).values())]
    for name in vars(owner)
    if not name.startswith("_")
}


@pytest.mark.parametrize("name", [name for name, text in DOCUMENTED.items() if "\n    " in text])
def test_help(name):
    names = dict(NAMES, wallet=PaperWallet(10_000.0))
    for block in re.findall(r"(?:^    .*\n?)+", DOCUMENTED[name], re.MULTILINE):
        if not re.search(r"fetch\(|demo\(|mainnet\(", block):
            exec(textwrap.dedent(block).replace(">>> ", ""), names)
