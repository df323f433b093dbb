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

    def check_channel_direct_tcpip_request(self, chanid, origin, destination):
        return paramiko.OPEN_SUCCEEDED


def serve(connection):
    transport = paramiko.Transport(connection)
    transport.add_server_key(KEY)
    try:
        transport.start_server(server=Rules())
        while transport.is_active():
            channel = transport.accept(1)
            while channel and (data := channel.recv(65536)):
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
