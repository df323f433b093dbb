"""A WebSocket server on the port given; it does what a connection's path asks for. With a
certificate's file as second argument it speaks TLS."""
import asyncio
import ssl
import sys

import websockets


def choose(*arguments):
    """The subprotocol of a connection; releases differ in what stands beside the client's list."""
    offered = next(argument for argument in arguments if isinstance(argument, (list, tuple)))
    return "chat" if "chat" in offered else None


async def serve(socket):
    path = socket.request.path if hasattr(socket, "request") else socket.path  # the latter before release 13
    if path == "/echo":
        async for message in socket:
            await socket.send(message)
    elif path == "/speak":  # at once, then silence
        await socket.send("first")
        await socket.ping(b"are you there?")
        await socket.wait_closed()
    elif path == "/fragments":
        await socket.send(["one ", "two ", "three"])
        await socket.wait_closed()
    elif path == "/leave":
        await socket.close(4000, "enough")
    elif path == "/drop":
        await socket.send("now")
        socket.transport.abort()


async def main():
    context = None
    if len(sys.argv) > 2:
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        context.load_cert_chain(sys.argv[2])
    async with websockets.serve(serve, "127.0.0.1", int(sys.argv[1]), subprotocols=["chat"],
                                select_subprotocol=choose, max_size=None, ssl=context, compression=None):
        await asyncio.Future()


asyncio.run(main())
