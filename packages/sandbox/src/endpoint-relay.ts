/**
 * A program for the Python 3 of a sandbox's image. It joins its standard input and output to the Unix socket that its
 * one argument names. The end of the input closes only the way into the socket: what comes back is still passed on.
 */
export const endpointRelaySource = `import os, select, socket, sys

LIMIT = 1048576
CHUNK = 65536

peer = socket.socket(socket.AF_UNIX, socket.SOCK_STREAM)
peer.connect(sys.argv[1])
peer.setblocking(False)
source = sys.stdin.fileno()
pending = b""
reading = True
sending = True

while True:
    readers = [peer]
    if reading and len(pending) < LIMIT:
        readers.append(source)
    readable, writable, _ = select.select(readers, [peer] if pending else [], [])
    if writable:
        try:
            pending = pending[peer.send(pending):]
        except BlockingIOError:
            pass
        except ConnectionError:
            # The peer takes no more, but its answer is still to be passed on.
            pending, reading, sending = b"", False, False
    if reading and source in readable:
        # Not through sys.stdin, which would wait until a whole chunk has come.
        data = os.read(source, CHUNK)
        pending += data
        reading = len(data) > 0
    if sending and not reading and not pending:
        peer.shutdown(socket.SHUT_WR)
        sending = False
    if peer in readable:
        try:
            data = peer.recv(CHUNK)
        except BlockingIOError:
            continue
        except ConnectionResetError:
            # The peer has closed without reading everything; all that it sent has come.
            break
        if not data:
            break
        sys.stdout.buffer.write(data)
        sys.stdout.buffer.flush()

peer.close()
`;
