"""What the tests share."""

import contextlib

import pytest
from torvex import SpecError


@contextlib.contextmanager
def raises(error, text, note=None):
    """Exactly this class of error, with the text in its message and the note that names the argument.

    What other notes advise is tested by itself.
    """
    with pytest.raises(error) as caught:
        yield
    assert caught.type is error
    assert text in str(caught.value)
    if error is not SpecError:
        arguments = [text for text in getattr(caught.value, "__notes__", []) if text.startswith("while processing")]
        assert arguments == ([f"while processing '{note}'"] if note else [])


# Begins a script whose threads work on for a while as its process ends: what is loaded first is the last to go.
SLOW_TO_GO = """
import ctypes
libc = ctypes.CDLL(None)
libc.__cxa_atexit(libc.usleep, 300_000, None)
"""


def outcome(report):
    """What a run came to, for comparisons with others."""
    return report.equity_curve, [repr(fill) for fill in report.fills], report.ruin_bar
