"""The examples run to their end, in a process of their own: a crash on its way out shows only there."""

import os
import pathlib
import subprocess
import sys

import pytest
import torvex

EXAMPLES = sorted((pathlib.Path(__file__).parents[2] / "examples").glob("*.py"))


@pytest.mark.parametrize("example", EXAMPLES, ids=lambda example: example.stem)
def test_example(example):
    environment = {**os.environ, "PYTHONPATH": os.path.dirname(torvex.__file__)}
    run = subprocess.run([sys.executable, example], env=environment, capture_output=True, text=True)
    assert run.returncode == 0, run.stderr
    assert run.stdout
