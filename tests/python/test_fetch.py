"""Fetching as such: the arguments, the frames, and how requests travel and end."""

import os
import pathlib
import signal
import socket
import subprocess
import sys
import threading
import time
import types

import pandas
import pytest
import torvex
from helpers import raises
from local_server import Server
from torvex import Binance, BinanceVision, CoinGecko, Coinbase, FetchError, Yahoo

JANUARY = 1_704_067_200_000
BARS = [[JANUARY, "1", "3", "0.5", "2", "10"], [JANUARY + 1500, "2", "3", "0.5", "2", "10"]]
WINDOW = {"since": "2024-01-01", "until": "2024-01-02"}

# --- arguments ---


@pytest.mark.parametrize(
    "arguments, message",
    [
        ({"freq": "7x", "since": "never", "output": "excel"}, 'interval "7x": unknown unit "x"'),
        ({"freq": " 1.5h "}, 'invalid interval "1.5h"'),
        ({"freq": "00d"}, 'interval "00d": multiplier must be positive'),
        ({"freq": " "}, "interval token is empty"),
        ({"freq": "é"}, 'interval "é": unknown unit "é"'),
        ({"since": " Now", "output": "excel"}, 'invalid date " Now"'),
        ({"since": "2024-01-01", "until": "2024-1-1"}, "until (2024-1-1) must be strictly after since (2024-01-01)"),
        ({"output": "Excel"}, "output must be 'polars', 'pandas', or 'numpy' (got \"excel\")"),
    ],
)
def test_bad_words_raise_before_anything_is_sent(arguments, message):
    with Server(lambda request: []) as server:
        with raises(ValueError, message):
            Binance(server.url).fetch("BTCUSDT", **arguments)
        with raises(ValueError, message):
            torvex.fetch("no provider", "BTCUSDT", **arguments)
    assert not server.requests


def test_kinds_of_arguments():
    client = Binance()
    with raises(TypeError, "'None' is not an instance of 'str'", note="freq"):
        client.fetch("X", freq=None)
    with raises(TypeError, "takes from 1 to 4 positional arguments but 5 were given"):
        client.fetch("X", "1d", "2020-01-01", None, "pandas")
    with raises(TypeError, "takes 0 positional arguments but 1 was given"):
        Yahoo(False)
    with raises(TypeError, "'int' object is not an instance of 'bool'", note="bars_only"):
        torvex.BinanceFutures(bars_only=1)
    with raises(ValueError, "market must be 'spot' or 'futures' (got \" spot\")"):
        BinanceVision(" Spot")
    with raises(TypeError, "", note="market"):
        BinanceVision(None)


PROVIDERS = {
    "binance": "api.binance.com",
    "okx": "www.okx.com",
    "kraken": "api.kraken.com",
    "coinbase": "api.coinbase.com",
    "yfinance": "query1.finance.yahoo.com",
    "cg": "api.coingecko.com",
    "binance-futures": "fapi.binance.com",
    "binance-vision": "data.binance.vision",
    "binance-vision-futures": "data.binance.vision",
}


def test_providers_by_their_ids(monkeypatch):
    """A proxy tells where each would go. The archive has no list, so that the live markets are asked for one."""
    listing = {**PROVIDERS, "binance-vision": "api.binance.com", "binance-vision-futures": "fapi.binance.com"}
    with Server(None) as proxy:
        monkeypatch.setenv("https_proxy", proxy.url)

        def expect_request_to(host, call):
            # The last request need not be the call's own: those that an earlier call gave up may still come in.
            before = proxy.targets().count(f"{host}:443")
            with raises(FetchError, "network error: "):
                call()
            assert proxy.targets().count(f"{host}:443") > before

        for provider, host in PROVIDERS.items():
            expect_request_to(host, lambda: torvex.fetch(provider, "X", since="1d ago", output="dict"))
            if provider != "yfinance":
                expect_request_to(listing[provider], lambda: torvex.tickers(provider))
    with raises(FetchError, "yfinance does not support ticker enumeration"):
        torvex.tickers("yfinance")
    for function in (torvex.tickers, lambda id: torvex.fetch(id, "X")):
        with raises(ValueError, f'unknown provider "Binance\\0". Known providers: {", ".join(PROVIDERS)}'):
            function("Binance\0")


# --- frames ---


def fetch(output, answer=BARS, client=Binance):
    with Server(lambda request: answer) as server:
        return client(base_url=server.url).fetch("X", **WINDOW, output=output), server


def test_a_frame_of_pandas():
    frame, _ = fetch("Pandas")
    assert isinstance(frame, pandas.DataFrame)
    assert list(frame["time"]) == ["2024-01-01T00:00:00Z", "2024-01-01T00:00:01.5Z"]
    assert list(frame["close"]) == [2, 2] and frame.dtypes["n_trades"] == float


def test_a_frame_of_polars(monkeypatch):
    """It is what fetches return, unless told otherwise. A stand-in serves where it is not installed."""
    try:
        import polars
    except ImportError:
        polars = types.SimpleNamespace(DataFrame=dict)
        monkeypatch.setitem(sys.modules, "polars", polars)
    with Server(lambda request: BARS) as server:
        frame = Binance(server.url).fetch("X", **WINDOW)
    assert isinstance(frame, polars.DataFrame) and list(frame["high"]) == [3, 3]


def test_a_missing_library_is_found_before_anything_is_sent(monkeypatch, tmp_path):
    monkeypatch.setitem(sys.modules, "polars", None)
    with Server(lambda request: BARS) as server:
        with raises(ValueError, "output='polars' requested but the polars package is not installed"):
            Binance(server.url).fetch("X")
        monkeypatch.delitem(sys.modules, "polars")
        monkeypatch.syspath_prepend(tmp_path)
        (tmp_path / "polars.py").write_text("1 / 0")
        with raises(ZeroDivisionError, ""):
            Binance(server.url).fetch("X")
        with raises(ValueError, 'unknown provider "x"'):
            torvex.fetch("x", "X")
    assert not server.requests


def test_columns_without_rows():
    assert fetch("dict", [])[0] == fetch("numpy", {}, Coinbase)[0] == {"time": []}
    chart = {"chart": {"result": [{"indicators": {"quote": [{}]}}]}}
    assert fetch("dict", chart, Yahoo)[0] == {"time": [], "raw_close": []}


def test_times_beyond_the_calendar_are_numbers():
    times = [-62_167_219_200_001, -1, 0, 253_402_300_799_999, 253_402_300_800_000, 2**63 - 1]
    shown = ["1969-12-31T23:59:59.999Z", "1970-01-01T00:00:00Z", "9999-12-31T23:59:59.999Z", "253402300800000"]
    with Server(lambda request: [[time, *BARS[0][1:]] for time in times]) as server:
        fetched = Binance(server.url).fetch("X", since="4000000d ago", output="dict")
    assert fetched["time"] == ["-62167219200001", *shown, "9223372036854775807"]


# --- addresses, headers and redirects ---


def test_addresses():
    for address in (
        "",
        "x",
        "ftp://x",
        "file:///etc/passwd",
        "http://",
        "http:///x",
        "http:/x",
        "http://a b",
        "http://a\0b",
    ):
        with raises(FetchError, "network error: the address is no http or https address with a host"):
            Binance(address).tickers()
    with Server(lambda request: b"") as server:
        with_password = server.url.replace("//", "//user:secret@")
        with raises(FetchError, f"error decoding response body for url ({server.url}/api/v3/exchangeInfo)"):
            Binance(with_password).tickers()


def headers_of(monkeypatch, environment=None, **settings):
    if environment is None:
        monkeypatch.delenv("COINGECKO_API_KEY", raising=False)
    else:
        monkeypatch.setenv("COINGECKO_API_KEY", environment)
    with Server(lambda request: []) as server:
        CoinGecko(base_url=server.url, **settings).tickers()
    headers = server.requests[0].headers
    return headers["User-Agent"], headers["x-cg-demo-api-key"]


def test_keys_and_agents(monkeypatch):
    with Server(lambda request: {"symbols": []}) as server:
        Binance(server.url).tickers()
    assert server.requests[0].headers["User-Agent"] == f"torvex/{torvex.__version__}"
    agent, key = headers_of(monkeypatch)
    assert agent.startswith("torvex/0.98.0 (+https://") and key is None
    assert headers_of(monkeypatch, " \t")[1] is None
    assert headers_of(monkeypatch, "key ")[1] == "key "
    assert headers_of(monkeypatch, "key", api_key="", user_agent="") == ("", "")
    with raises(FetchError, "network error: the header x-cg-demo-api-key holds a control character"):
        CoinGecko(api_key="secret\r\nX-Admin: 1").tickers()


def test_a_key_does_not_follow_to_another_server():
    with Server(lambda request: []) as other:

        def answer(request):
            where = {"/api/v3/coins/list": "/here", "/here": f"{other.url}/there?a=b"}[request.path]
            return 302, b"", {"Location": where}

        with Server(answer) as server:
            assert CoinGecko(base_url=server.url, api_key="secret").tickers() == []
    assert [request.headers["x-cg-demo-api-key"] for request in server.requests] == ["secret", "secret"]
    assert other.targets() == ["/there?a=b"] and "x-cg-demo-api-key" not in other.requests[0].headers
    # Nobody listens at the other server any more.
    for where, message in [("file:///etc/passwd", "the address is no http"), (other.url, "Failed to connect")]:
        with Server(lambda request: (302, b"", {"Location": where})) as server, raises(
            FetchError, f"network error: {message}"
        ):
            Binance(server.url).tickers()
    with Server(lambda request: (302, b"", {"Location": "/again"})) as server:
        with raises(FetchError, "network error: too many redirects"):
            Binance(server.url).tickers()
        assert len(server.requests) == 11


def test_connections_that_break():
    cut_off = {"Content-Length": "100", "Connection": "close"}
    for answer, message in [
        ((200, b'{"symbols":[', cut_off), "decode: exchangeInfo JSON: "),
        ((500, b"half of a", cut_off), "http 500: "),
    ]:
        with Server(lambda request: answer) as server, raises(FetchError, message):
            Binance(server.url).tickers()
    with raises(FetchError, "network error: "):
        Binance(server.url).tickers()  # nobody listens there any more


def test_a_long_answer_is_no_good():
    for answer, message in [
        (b"[" * (65 << 20), "decode: exchangeInfo JSON: the answer is longer than 64 MB"),
        ((500, b"<html>" + "é".encode() * 1_000_000), f"http 500: <html>{'é' * 247}…"),
    ]:
        with Server(lambda request: answer) as server, pytest.raises(FetchError) as caught:
            Binance(server.url).tickers()
        assert str(caught.value) == message


@pytest.mark.parametrize(
    "proxy",
    [
        "http://me:S3cret#1@127.0.0.1:9",
        "http://me:S3cret/1@127.0.0.1:9",
        pytest.param(f"http://me:{'S3cret' * 50}#1@127.0.0.1:9", id="longer than what libcurl quotes"),
        "http://localhost:9?S3cret@127.0.0.1:9",  # which is another address
        "S3cret#1@127.0.0.1:9",
        "htp://me:S3cret@127.0.0.1:9",
    ],
)
def test_errors_keep_the_password_of_a_proxy(monkeypatch, proxy):
    monkeypatch.setenv("http_proxy", proxy)
    with pytest.raises(FetchError) as caught:
        Binance("http://provider.invalid").tickers()
    assert "network error: " in str(caught.value) and "S3cret" not in str(caught.value) and "9" not in str(caught.value)


def test_half_a_head_is_no_answer():
    """Taken for a whole one, this 404 would mean that the archive has no such month."""
    with socket.create_server(("127.0.0.1", 0)) as listener:

        def hang_up_early():
            connection, _ = listener.accept()
            with connection:
                connection.recv(10_000)
                connection.sendall(b"HTTP/1.1 404 Not Found\r\nContent-Le")

        threading.Thread(target=hang_up_early, daemon=True).start()
        archive = BinanceVision(base_url=f"http://127.0.0.1:{listener.getsockname()[1]}")
        with raises(FetchError, "network error: the answer breaks off"):
            archive.fetch("BTCUSDT", since="2024-01-01", until="2024-01-02", output="dict")


# --- threads, processes and Ctrl-C ---


def test_calls_of_one_client_share_connections():
    both = threading.Barrier(2)

    def answer(request):
        if request.query["symbol"] != "alone":
            both.wait(5)  # only together, so that neither holds up the other
        return BARS

    with Server(answer) as server:
        client, fetched = Binance(server.url), {}

        def fetch(symbol):
            fetched[symbol] = client.fetch(symbol, **WINDOW, output="dict")

        threads = [threading.Thread(target=fetch, args=(symbol,)) for symbol in "AB"]
        for thread in threads:
            thread.start()
        for thread in threads:
            thread.join()
        fetch("alone")
        assert fetched["A"]["time"] == fetched["B"]["time"] == fetched["alone"]["time"]
        assert len({request.connection for request in server.requests}) == 2

        if (child := os.fork()) == 0:
            try:
                fetch("alone")
            finally:
                os._exit(len(fetched["alone"]["time"]))
        assert os.waitstatus_to_exitcode(os.waitpid(child, 0)[1]) == 2
        fetch("alone")
        first, child, last = (request.connection for request in server.requests[2:])
        assert first == last != child


def interrupted(call):
    """How long a call goes on after Ctrl-C."""
    pressed = []

    def press():
        pressed.append(time.monotonic())
        signal.raise_signal(signal.SIGINT)

    threading.Timer(0.3, press).start()
    with pytest.raises(KeyboardInterrupt):
        call()
    return time.monotonic() - pressed[0]


def test_ctrl_c_ends_a_call():
    with Server(lambda request: time.sleep(5)) as silent:
        assert interrupted(Binance(silent.url).tickers) < 1
    with Server(lambda request: {}) as server:  # the next request comes after a pause
        coins = CoinGecko(base_url=server.url)
        assert interrupted(lambda: coins.fetch("bitcoin", "1h", since="2023-01-01", output="dict")) < 1
        assert len(server.requests) == 1 and coins.fetch("bitcoin", output="dict")["time"] == []


def test_ctrl_c_ends_a_look_up():
    library = pathlib.Path(torvex.__file__).with_name("slow_lookup.so")
    if not library.exists():
        pytest.skip("`make test` builds this library")
    script = "import test_fetch; print(test_fetch.interrupted(test_fetch.Binance('http://x.invalid').tickers))"
    environment = {"LD_PRELOAD": str(library), "PYTHONPATH": os.pathsep.join(sys.path)}
    ended = subprocess.run([sys.executable, "-c", script], env=environment, capture_output=True, timeout=20, check=True)
    assert float(ended.stdout) < 1
