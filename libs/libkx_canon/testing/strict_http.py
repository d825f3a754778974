"""Reads what a client sent on one connection from standard input, and fails unless it is whole requests of HTTP/1.1."""
import sys

import h11

server = h11.Connection(h11.SERVER)
server.receive_data(sys.stdin.buffer.read())
server.receive_data(b"")
requests = 0
while not isinstance(event := server.next_event(), h11.ConnectionClosed):
    if isinstance(event, h11.EndOfMessage):
        requests += 1
        server.send(h11.Response(status_code=204, headers=[]))
        server.send(h11.EndOfMessage())
        server.start_next_cycle()
sys.exit(0 if requests > 0 else "no request")
