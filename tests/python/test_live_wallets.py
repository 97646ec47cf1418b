"""The real accounts as Python sees them. What they do at a venue is tested in the engine, on simulated ones."""

import os
import signal
import subprocess
import sys
import textwrap

import pytest
import torvex
from helpers import SLOW_TO_GO
from okx_account import Account, okx, venue
from torvex import Atom, Candle, CoinbaseWallet, KrakenWallet, OkxWallet, Strategy, WalletError, load_spec

KEY = """-----BEGIN EC PRIVATE KEY-----
MHcCAQEEINMDMeCIylNM1MI0IrEsJP9FCyqZdu2jCK6RhgJpeAE2oAoGCCqGSM49
AwEHoUQDQgAEsJptC47U7k23ADVRGIGtwIzqUB8uiTOzSZ+P2ivydT5ocxaowV68
3TaWYB4Rj4aGrP0daDrmqXgDpn3qXROTmQ==
-----END EC PRIVATE KEY-----"""

ED25519 = "nWGxne/9WmC6hEr0kuwsxERJxWl7MmkZcDusAxyuf2DXWpgBgrEKt9VL/tPJZAc6DuFy89qmIyWvAhpo9wdRGg=="


@pytest.mark.parametrize(
    "wallet, can_short, quote_ccy, source",
    [
        (OkxWallet.demo("key", "hidden", "phrase"), True, "USDT", "okx"),
        (OkxWallet.mainnet("key", "hidden", "phrase", td_mode="isolated"), True, "USDT", "okx"),
        (KrakenWallet.mainnet("key", "  c2VjcmV0\n", "eur"), False, "eur", "kraken"),
        (CoinbaseWallet.mainnet("name", KEY.replace("\n", "\\n")), False, "USD", "coinbase"),
        (CoinbaseWallet.mainnet("name", ED25519 + "\n"), False, "USD", "coinbase"),
    ],
)
def test_new_wallets_know_nothing_yet(wallet, can_short, quote_ccy, source):
    assert isinstance(wallet, torvex.Wallet)
    assert (wallet.can_short, wallet.quote_ccy, wallet.data_sources) == (can_short, quote_ccy, [source])
    assert (wallet.funds, wallet.equity, wallet.position("BTC-USD"), wallet.errors()) == (0.0, 0.0, 0.0, [])
    assert wallet.price("BTC-USD") is wallet.leverage("BTC-USD") is wallet.cancel(123456) is None
    state = wallet.snapshot_state()
    wallet.restore_state(state)
    wallet.restore_state("null")
    assert not any(secret in state + repr(wallet) for secret in ["hidden", "c2Vj", "phrase", "MHcC"])
    with pytest.raises(ValueError, match="parsing wallet state: "):
        wallet.restore_state("{")
    with pytest.raises(TypeError, match="Size"):
        wallet.set_stop("BTC-USD", 95.0, 0.5)


def test_states_belong_to_an_account():
    state = OkxWallet.demo("", "", "").snapshot_state()
    for wallet, text in [
        (KrakenWallet.mainnet("", ""), "the state is of an account at okx, and this one is at kraken"),
        (OkxWallet.mainnet("", "", ""), "the state is of a demo account, and this one trades real money"),
    ]:
        with pytest.raises(ValueError, match=text):
            wallet.restore_state(state)


@pytest.mark.parametrize(
    "make, error, text",
    [
        (lambda: OkxWallet(), TypeError, "cannot create"),
        (lambda: OkxWallet.demo("", "", "", 5), TypeError, "'int' object is not an instance of 'str'"),
        (lambda: KrakenWallet.mainnet("key", "c2VjcmV"), WalletError, "decode error: invalid base64 API secret: "),
        (lambda: KrakenWallet.mainnet("", "", trading_agreement="yes"), ValueError, "must be 'agree'"),
        (lambda: OkxWallet.demo("", "", "", host="https://eea.okx.com"), ValueError, "host must be a name such as"),
        (lambda: CoinbaseWallet.mainnet("name", "no key"), WalletError, "decode error: invalid EC private key: "),
    ],
)
def test_bad_keys_are_refused_at_once(make, error, text):
    with pytest.raises(error, match=text):
        make()


def test_runs_follow_no_old_signals():
    wallet = OkxWallet.demo("", "", "")
    candle = Candle(1, 1, 1, 1, 1)
    document = load_spec("{root: BTC, long: {enter: !gt {lhs: close, rhs: 0}, exit: never}}")
    text = "a real account can only trade the newest bar"
    for bars in [[{"BTC": candle}] * 2, [{"BTC": Atom(candle, time=1_600_000_000_000)}]]:
        for run in [document.run, document.run_resumable, document.evaluate]:
            with pytest.raises(ValueError, match=text):
                run(wallet, bars)
    with pytest.raises(ValueError, match=text):
        Strategy("BTC").run(wallet, dict.fromkeys(["open", "high", "low", "close", "volume"], [1.0, 2.0]))


# The proxy answers nobody, so nothing leaves this machine.
def test_a_venue_that_does_not_answer_raises_where_something_was_asked_for():
    code = """
        import threading, time, torvex
        ticks = []
        threading.Thread(target=lambda: [ticks.append(time.sleep(0.01)) for _ in range(100)], daemon=True).start()
        wallet = torvex.OkxWallet.demo("key", "hidden", "phrase")
        assert wallet.update("BTC-USDT-SWAP", 101.5) == []
        assert wallet.price("BTC-USDT-SWAP") == 101.5
        assert len(ticks) > 50, "other threads go on meanwhile"
        [error] = wallet.errors()
        assert error.startswith("network error: ") and "hidden" not in error
        try:
            wallet.set("BTC-USDT-SWAP", "buy", 1.0)
        except torvex.WalletError as refusal:
            print(refusal)
        try:
            torvex.Strategy("BTC-USDT-SWAP").run(wallet, {name: [1.0] for name in "open high low close volume".split()})
        except torvex.WalletError as refusal:
            assert str(refusal) == error
    """
    proxy = {"https_proxy": "http://127.0.0.1:9", "PYTHONPATH": os.path.dirname(torvex.__file__)}
    run = subprocess.run(
        [sys.executable, "-c", textwrap.dedent(code)], env={**os.environ, **proxy}, capture_output=True, text=True
    )
    assert run.stdout == "the live venue could not carry out the operation\n", run.stderr


@pytest.mark.parametrize("then", ["pass", 'wallet.set("BTC-USDT-SWAP", "buy", 1.0)'])
def test_a_program_that_is_told_to_stop_trades_no_more(tmp_path, then):
    # A service that trades once a bar. Its `finally` leaves the market as it ends.
    code = f"""
        import signal, sys, torvex
        signal.signal(signal.SIGTERM, lambda *_: sys.exit(3))
        wallet = torvex.OkxWallet.demo("key", "hidden", "phrase")
        never = torvex.load_spec("{{root: BTC-USDT-SWAP, long: {{enter: !lt {{lhs: close, rhs: 0}}}}}}")
        state = None
        try:
            while True:
                bar = {{"BTC-USDT-SWAP": torvex.Candle(100, 100, 100, 100, 1)}}
                report, state = never.run_resumable(wallet, [bar], resume=state)
                print(state.bars_seen, "bars")
                if state.bars_seen == 2: {then}
        finally:
            report, state = never.run_resumable(wallet, [], resume=state, flatten=True)
            print("left after", state.bars_seen)
    """
    balances = []

    def answer(request):
        rows = []
        if request.path == "/api/v5/account/balance":
            rows = [{"details": [{"ccy": "USDT", "eq": "1000", "availBal": "1000"}]}]
            balances.append(request)
            if len(balances) == 3:  # the second run is under way
                service.send_signal(signal.SIGTERM)
        return rows

    with okx(answer, tmp_path) as environment:
        service = subprocess.Popen(
            [sys.executable, "-c", textwrap.dedent(code)], env=environment, stdout=subprocess.PIPE, text=True
        )
        try:
            output, _ = service.communicate(timeout=60)
        finally:
            service.kill()
    assert (service.returncode, output) == (3, "1 bars\n2 bars\nleft after 2\n")


def test_the_program_can_end_while_a_daemon_thread_asks_a_venue(tmp_path):
    script = """
import threading, time, torvex
def watch():
    wallet = torvex.OkxWallet.demo("key", "hidden", "phrase")
    while True: wallet.refresh_account()
for _ in range(4): threading.Thread(target=watch, daemon=True).start()
time.sleep(0.3)
"""
    with okx(Account([[0, 100, 100, 100, 100, 1]]), tmp_path) as environment:
        ended = subprocess.run([sys.executable, "-c", SLOW_TO_GO + script], env=environment, timeout=60)
    assert ended.returncode == 0


def test_ctrl_c_ends_the_wait_for_a_venue_that_does_not_answer():
    code = """
        import os, signal, socket, threading, time, torvex
        silent = socket.create_server(("127.0.0.1", 0))
        os.environ["https_proxy"] = f"http://127.0.0.1:{silent.getsockname()[1]}"
        wallet = torvex.OkxWallet.demo("key", "hidden", "phrase")
        for call in [wallet.refresh_account, wallet.poll_fills]:
            threading.Timer(0.2, os.kill, [os.getpid(), signal.SIGINT]).start()
            started = time.monotonic()
            try:
                call()
            except KeyboardInterrupt:
                print(time.monotonic() - started < 3)
    """
    path = {"PYTHONPATH": os.path.dirname(torvex.__file__)}
    run = subprocess.run(
        [sys.executable, "-c", textwrap.dedent(code)], env={**os.environ, **path}, capture_output=True, text=True
    )
    assert run.stdout == "True\nTrue\n", run.stderr


def test_a_run_beside_what_it_trades_is_told_of_run_resumable(tmp_path):
    code = """
        import torvex
        wallet = torvex.OkxWallet.demo("key", "hidden", "phrase")
        candle = torvex.Candle(100, 100, 100, 100, 1)
        for symbol in "BTC-USDT-SWAP", "ETH-USDT-SWAP":
            document = torvex.load_spec(f"{{root: {symbol}, long: {{enter: never}}}}")
            document.run(wallet, [{symbol: candle}])
            torvex.MultiAssetStrategy().run(wallet, [{symbol: candle}])
    """
    with okx(Account([[0, 100, 100, 100, 100, 1]], contracts=2), tmp_path) as environment:
        run = subprocess.run([sys.executable, "-W", "always", "-c", textwrap.dedent(code)], env=environment, capture_output=True, text=True)
    told = "UserWarning: the account already holds 2 BTC-USDT-SWAP, which this run trades"
    assert run.stderr.count("Warning") == run.stderr.count(told) == 2, run.stderr


def test_a_new_process_is_told_of_coins_that_have_no_price_yet(tmp_path):
    results = {
        "AssetPairs": {"XXBTZUSD": {"altname": "XBTUSD", "wsname": "XBT/USD", "base": "XXBT", "quote": "ZUSD", "lot_decimals": 4, "pair_decimals": 1}},
        "BalanceEx": {"ZUSD": {"balance": "1000"}, "XXBT": {"balance": "2"}},
        "TradesHistory": {"trades": {}},
    }
    code = """
        import torvex
        wallet = torvex.KrakenWallet.mainnet("key", "c2VjcmV0")
        document = torvex.load_spec("{root: XBTUSD, long: {enter: never}}")
        document.run(wallet, [{"XBTUSD": torvex.Candle(100, 100, 100, 100, 1)}])
    """

    def answer(request):
        return {"error": [], "result": results.get(request.path.rpartition("/")[2], {})}

    with venue("api.kraken.com", answer, tmp_path) as environment:
        run = subprocess.run([sys.executable, "-c", textwrap.dedent(code)], env=environment, capture_output=True, text=True)
    assert "UserWarning: the account already holds 2 XBTUSD, which this run trades" in run.stderr


def test_leverage_is_what_the_venue_said_last(tmp_path):
    account, asked = Account([[0, 100, 100, 100, 100, 1]], contracts=2), iter(["7"])

    def answer(request):
        match request.path.rpartition("/")[2]:
            case "positions":
                return [{**row, "lever": "5"} for row in account(request)]
            case "leverage-info":
                return [{"lever": lever} for lever in [next(asked, None)] if lever]
            case _:
                return account(request)

    code = """
        import torvex
        wallet, symbol = torvex.OkxWallet.demo("key", "hidden", "phrase"), "BTC-USDT-SWAP"
        wallet.refresh_account()
        print(wallet.leverage(symbol), wallet.refresh_leverage(symbol), wallet.leverage(symbol))
        try:
            wallet.refresh_leverage(symbol)
        except ValueError as error:
            print(error, wallet.leverage(symbol))
    """
    with okx(answer, tmp_path) as environment:
        run = subprocess.run([sys.executable, "-c", textwrap.dedent(code)], env=environment, capture_output=True, text=True)
    assert run.stdout == "5.0 7.0 7.0\ndecode error: no leverage reported for BTC-USDT-SWAP None\n", run.stderr
