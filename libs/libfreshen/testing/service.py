"""An update service for tests: service.py PORT DIRECTORY

It serves DIRECTORY/files over HTTPS and lists the requests in DIRECTORY/requests. A file NAME.cut beside NAME makes
the answer break off in the middle, and NAME.silent makes it stop there without closing the connection. NAME.moved
holds the address that NAME is redirected to, NAME.encoded makes the answer claim to be compressed, and NAME.broken
makes it an internal error."""
import http.server, io, os, signal, ssl, sys, time

port, directory = int(sys.argv[1]), sys.argv[2]
signal.alarm(600)
os.chdir(directory + "/files")
context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
context.load_cert_chain(directory + "/server.pem", directory + "/server.key")


class Handler(http.server.SimpleHTTPRequestHandler):
    def send_head(self):
        if os.path.exists(self.translate_path(self.path) + ".broken"):
            return self.send_error(500)
        moved = self.translate_path(self.path) + ".moved"
        if not os.path.exists(moved):
            return super().send_head()
        note = b"This file has moved."
        self.send_response(302)
        self.send_header("Location", open(moved).read())
        self.send_header("Content-Length", len(note))
        self.end_headers()
        return io.BytesIO(note)

    def end_headers(self):
        if os.path.exists(self.translate_path(self.path) + ".encoded"):
            self.send_header("Content-Encoding", "gzip")
        super().end_headers()

    def copyfile(self, source, sink):
        content, path = source.read(), self.translate_path(self.path)
        cut, silent = os.path.exists(path + ".cut"), os.path.exists(path + ".silent")
        sink.write(content[:len(content) // 2] if cut or silent else content)
        if silent:
            time.sleep(600)

    def log_request(self, code="-", size="-"):
        with open(directory + "/requests", "a") as log:
            print(self.command, self.path, int(code), self.headers["User-Agent"], file=log)

    def log_error(self, *arguments):
        pass


class Server(http.server.ThreadingHTTPServer):
    def finish_request(self, request, address):
        try:
            with context.wrap_socket(request, server_side=True) as secured:
                Handler(secured, address, self)
        except OSError:
            pass


Server(("127.0.0.1", port), Handler).serve_forever()
