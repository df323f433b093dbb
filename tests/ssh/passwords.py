"""An SSH server that takes the password "tiger" from the user "plain" as such, from "asked" and
"twice" as the answer to a question, and lets nobody else in. Its tunnels end in an echo. Prints
its port and ends with its input.
"""

import socket
import sys
import threading

import paramiko

METHODS = {"plain": "password", "asked": "password,keyboard-interactive", "twice": "keyboard-interactive"}


class Rules(paramiko.ServerInterface):
    def __init__(self):
        self.sessions = set()

    def get_allowed_auths(self, username):
        return METHODS.get(username, "password")

    def get_banner(self):
        return "Mind the gap\r\n", "en"

    def check_auth_password(self, username, password):
        right = (username, password) == ("plain", "tiger")
        return paramiko.AUTH_SUCCESSFUL if right else paramiko.AUTH_FAILED

    def check_auth_interactive(self, username, submethods):
        if "keyboard-interactive" not in self.get_allowed_auths(username):
            return paramiko.AUTH_FAILED
        self.asked = 1
        query = paramiko.InteractiveQuery("Login", "Answer")
        query.add_prompt("Password: ", False)
        return query

    def check_auth_interactive_response(self, responses):
        if self.asked == 1 and list(responses) != ["tiger"]:
            return paramiko.AUTH_FAILED
        if self.asked == 1:  # the last question has no prompts
            self.asked = 2
            return paramiko.InteractiveQuery("Done", "")
        return paramiko.AUTH_SUCCESSFUL

    def check_channel_request(self, kind, chanid):
        self.sessions.add(chanid)
        return paramiko.OPEN_SUCCEEDED

    def check_channel_pty_request(self, channel, terminal, columns, rows, width, height, modes):
        self.terminal = f"{terminal.decode()} {columns}x{rows} {width}x{height}"
        return True

    def check_channel_window_change_request(self, channel, columns, rows, width, height):
        channel.sendall(f"now {columns}x{rows}")
        return True

    def check_channel_shell_request(self, channel):
        threading.Thread(target=passwd, args=(channel, self.terminal), daemon=True).start()
        return True

    def check_channel_direct_tcpip_request(self, chanid, origin, destination):
        return paramiko.OPEN_SUCCEEDED


def passwd(channel, terminal):
    """A shell that knows one program."""
    channel.sendall(f"Welcome to {terminal}\r\n$ ")
    answers = []
    for prompt in "Changing password.\r\nCurrent password: ", "New password: ", "Retype new password: ", "":
        line = b""
        while not line.endswith(b"\r"):
            line += channel.recv(100)
        answers.append(line[:-1].decode())
        channel.sendall("\r\n" + prompt)
    right = answers[:2] == ["passwd", "tiger"] and answers[2] == answers[3]
    channel.sendall("passwd: password updated successfully\r\n$ " if right else "passwd: unchanged\r\n$ ")


def serve(connection):
    transport = paramiko.Transport(connection)
    transport.add_server_key(KEY)
    rules = Rules()
    try:
        transport.start_server(server=rules)
        while transport.is_active():
            channel = transport.accept(1)
            while channel and channel.get_id() not in rules.sessions and (data := channel.recv(65536)):
                channel.sendall(data)
    except (paramiko.SSHException, EOFError, OSError):
        pass
    transport.close()


KEY = paramiko.RSAKey.generate(2048)
listener = socket.create_server(("127.0.0.1", 0))


def listen():
    while True:
        threading.Thread(target=serve, args=listener.accept()[:1], daemon=True).start()


threading.Thread(target=listen, daemon=True).start()
print(listener.getsockname()[1], flush=True)
sys.stdin.read()
