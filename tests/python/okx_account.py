"""Venues that are on this machine, and a demo account at one of them."""

import contextlib
import json
import pathlib
import subprocess

import pytest
import torvex
from local_server import Server


def okx(answer, folder):
    """`answer` gives the rows for each request."""
    return venue("www.okx.com", lambda request: {"code": "0", "data": answer(request)}, folder)


@contextlib.contextmanager
def venue(host, answer, folder):
    """The environment in which a process takes this machine for a venue's."""
    library = pathlib.Path(torvex.__file__).with_name("any_certificate.so")
    if not library.exists():
        pytest.skip("`make test` builds this library")
    names = ["-subj", "/CN=venue", "-addext", f"subjectAltName=DNS:{host}"]
    key, file = folder / "key.pem", folder / "certificate.pem"
    kind = ["-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes"]
    make = ["openssl", "req", "-x509", *kind, *names, "-keyout", key, "-out", file]
    subprocess.run(make, check=True, capture_output=True)
    file.write_text(key.read_text() + file.read_text())
    with Server(answer, certificate=file) as proxy:
        yield {"https_proxy": proxy.url, "LD_PRELOAD": str(library), "PYTHONPATH": str(library.parent)}


class Account:
    """1000 USDT, and an order fills as it comes, at the last of its daily prices."""

    def __init__(self, bars, contracts=0):
        self.bars, self.contracts, self.orders = bars, contracts, {}

    def __call__(self, request):
        price = str(self.bars[-1][4])
        grid = {"instId": "BTC-USDT-SWAP", "ctVal": "1", "lotSz": "0.01", "minSz": "0.01", "tickSz": "0.1"}
        held = {"instId": "BTC-USDT-SWAP", "pos": str(self.contracts), "markPx": price}
        match request.path.removeprefix("/api/v5/"):
            case "public/instruments":
                return [grid]
            case "account/balance":
                return [{"details": [{"ccy": "USDT", "eq": "1000", "availBal": "1000"}]}]
            case "account/positions":
                return [held]
            case "market/history-candles":
                until = int(request.query.get("after", 2**62))
                return [[str(cell) for cell in bar] for bar in reversed(self.bars) if bar[0] < until][:100]
            case "trade/order" if request.body:
                order = json.loads(request.body)
                self.orders[order["clOrdId"]] = order
                self.contracts += float(order["sz"]) * (1 if order["side"] == "buy" else -1)
                return [{"ordId": order["clOrdId"], "sCode": "0"}]
            case "trade/order":
                order = self.orders[request.query["clOrdId"]]
                return [{"ordId": order["clOrdId"], "state": "filled", "accFillSz": order["sz"], "avgPx": price, "fee": "0"}]
        return []
