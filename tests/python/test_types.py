"""What type checkers, and editors that ask them, know of torvex once it is installed."""

import pathlib
import re
import site

import pytest
import torvex

checker = pytest.importorskip("mypy.api")
if str(pathlib.Path(torvex.__file__).parent) not in site.getsitepackages():
    pytest.skip("checkers look for types among installed packages", allow_module_level=True)

ROOT = pathlib.Path(__file__).parents[2]


def found_in(tmp_path, *programs):
    """What is wrong with programs, but for packages without types."""
    told, _, _ = checker.run(["--ignore-missing-imports", f"--cache-dir={tmp_path}", *map(str, programs)])
    return [line.partition("error: ")[2] for line in told.splitlines() if "error: " in line]


def test_what_newcomers_copy_passes(tmp_path):
    readme = tmp_path / "readme.py"
    readme.write_text("".join(re.findall("```python\n(.*?)```", (ROOT / "README.md").read_text(), re.DOTALL)))
    assert found_in(tmp_path, readme, *(ROOT / "examples").glob("*.py")) == []


@pytest.mark.parametrize(
    "code, told",
    [
        ("t.smaa(t.close(), 3)", 'Module has no attribute "smaa"; maybe "sma"?'),
        ("t.sma(t.close())", 'Missing positional argument "period" in call to "sma"'),
        ("(2 * t.close() > t.ema(t.close(), 3)).crosses()", '"Signal" has no attribute "crosses"'),
        ('t.Strategy("GOLD").run(t.PaperWallet(1), []).equity', '"RunReport" has no attribute "equity"'),
        ("t.metrics.reconstruct_trades([])[0].profit", '"Trade" has no attribute "profit"'),
    ],
)
def test_mistakes_are_found(tmp_path, code, told):
    program = tmp_path / "program.py"
    program.write_text(f"import torvex as t\n\n{code}\n")
    assert [text.split("  [")[0].split(";")[0] for text in found_in(tmp_path, program)] == [told.split(";")[0]]
