"""A server on this machine that stands in for a provider."""

import json
import ssl
import threading
import time
import urllib.parse
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer


class Request:
    def __init__(self, handler):
        self.target = handler.path
        self.path, _, query = handler.path.partition("?")
        self.query = dict(urllib.parse.parse_qsl(query, keep_blank_values=True))
        self.headers = handler.headers
        self.body = handler.rfile.read(int(handler.headers.get("Content-Length", 0)))
        self.connection = handler.client_address[1]
        self.time = time.monotonic()


class Server:
    """Answers each request with what `answer` returns for it: a value that becomes JSON, the bytes of a body, or a
    status with a body and headers. It runs within a `with` block, and keeps the requests.

    As a proxy it stands in for the server that `certificate` names, a file with the key and the certificate. Without
    one it only notes where to."""

    def __init__(self, answer, certificate=None):
        self.requests = []

        class Handler(BaseHTTPRequestHandler):
            protocol_version = "HTTP/1.1"

            def do_GET(handler):
                request = Request(handler)
                self.requests.append(request)
                status, body, *headers = answered if isinstance(answered := answer(request), tuple) else (200, answered)
                if not isinstance(body, bytes):
                    body = json.dumps(body).encode()
                handler.send_response(status)
                for name, value in {"Content-Length": str(len(body)), **(headers[0] if headers else {})}.items():
                    handler.send_header(name, value)
                handler.end_headers()
                handler.wfile.write(body)

            do_POST = do_GET

            def do_CONNECT(handler):
                self.requests.append(Request(handler))
                if not certificate:
                    return handler.send_error(403)
                handler.send_response(200)
                handler.end_headers()
                context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
                context.load_cert_chain(certificate)
                handler.request = context.wrap_socket(handler.connection, server_side=True)
                handler.setup()

            def log_message(self, *_):
                pass

        class QuietServer(ThreadingHTTPServer):
            daemon_threads = True
            request_queue_size = 50

            def handle_error(self, *_):
                """Clients may hang up."""

        self.http = QuietServer(("127.0.0.1", 0), Handler)
        self.url = f"http://127.0.0.1:{self.http.server_port}"

    def __enter__(self):
        threading.Thread(target=self.http.serve_forever, args=(0.01,), daemon=True).start()
        return self

    def __exit__(self, *_):
        self.http.shutdown()
        self.http.server_close()

    def targets(self):
        return [request.target for request in self.requests]
