"""mailbox.py FOLDER: a mail server that wants a login and keeps each mail as a file of FOLDER.
Says its port and process number, and goes on in the background."""
import itertools, os, signal, sys
from aiosmtpd.controller import Controller
from aiosmtpd.smtp import AuthResult

numbers = itertools.count()


class Handler:
    async def handle_DATA(self, server, session, envelope):
        file = f"{sys.argv[1]}/{next(numbers):04}"
        with open(file + ".new", "wb") as mail:
            mail.write(f"{envelope.mail_from}>{','.join(envelope.rcpt_tos)}\n".encode() + envelope.content)
        os.rename(file + ".new", file)
        return "250 OK"


def authenticate(server, session, envelope, mechanism, data):
    return AuthResult(success=(data.login, data.password) == (b"user", b"secret"))


reader, writer = os.pipe()
if os.fork():
    print(os.read(reader, 100).decode(), flush=True)
    os._exit(0)
os.setsid()
controller = Controller(Handler(), hostname="127.0.0.1", port=0, authenticator=authenticate, auth_required=True,
                        auth_require_tls=False)
# The controller greets itself at its port to see that it works, so it must know the real one.
import socket
with socket.create_server(("127.0.0.1", 0)) as free:
    controller.port = free.getsockname()[1]
controller.start()
os.write(writer, f"{controller.port} {os.getpid()}".encode())
signal.pause()
