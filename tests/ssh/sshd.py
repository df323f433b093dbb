"""An SSH server of the system's own on a free port of this machine, with keys made for it.

    with sshd.Server("AllowTcpForwarding no") as server:
        server.port, server.user, server.folder

The arguments are lines of its configuration. In the folder are the server's keys (host_rsa,
host_ecdsa, host_ed25519, each with .pub) and those that may log in (rsa, ecdsa, ed25519).

As a program: prints port, user and folder, and ends with its input.
"""

import os
import pathlib
import pwd
import shutil
import socket
import subprocess
import sys
import tempfile
import time

PROGRAM = "/usr/sbin/sshd"


def account():
    """Who runs the server and logs in: not root, and someone with a shell if there is one."""
    if os.getuid():
        return pwd.getpwuid(os.getuid())
    others = [entry for entry in pwd.getpwall() if entry.pw_uid]
    return next((entry for entry in others if entry.pw_shell in ("/bin/sh", "/bin/bash")), pwd.getpwnam("nobody"))


class Server:
    def __init__(self, *lines):
        self.process = None
        self.folder = tempfile.mkdtemp(prefix="sshd")
        entry = account()
        self.user = entry.pw_name
        try:
            self.start(entry, lines)
        except BaseException:
            self.stop()
            raise

    def path(self, name):
        return os.path.join(self.folder, name)

    def start(self, entry, lines):
        authorized = ""
        for kind in "rsa", "ecdsa", "ed25519":
            for name in kind, "host_" + kind:
                subprocess.run(["ssh-keygen", "-q", "-t", kind, "-N", "", "-f", self.path(name)], check=True)
            authorized += pathlib.Path(self.path(kind + ".pub")).read_text()
        pathlib.Path(self.path("authorized")).write_text(authorized)
        if not os.getuid():
            for name in [".", *os.listdir(self.folder)]:
                os.chown(self.path(name), entry.pw_uid, entry.pw_gid)
        command = [PROGRAM, "-D", "-e", "-f", self.path("config")]
        if not os.getuid():
            command = ["setpriv", f"--reuid={entry.pw_uid}", f"--regid={entry.pw_gid}", "--clear-groups", *command]
        given = "\n".join(lines)
        # The port stays bound until the server listens on it, so that nobody else gets it.
        with socket.socket() as keeper:
            keeper.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
            keeper.bind(("127.0.0.1", 0))
            self.port = keeper.getsockname()[1]
            # The first mention of a setting counts.
            pathlib.Path(self.path("config")).write_text("\n".join([
                given, "AddressFamily inet", "ListenAddress 127.0.0.1", f"Port {self.port}", f"AuthorizedKeysFile {self.path('authorized')}",
                *([] if "HostKey " in given else [f"HostKey {self.path('host_' + kind)}" for kind in ("rsa", "ecdsa", "ed25519")]),
                "PidFile none", "StrictModes no", "UsePAM yes", "MaxStartups 100", ""]).replace("FOLDER", self.folder))
            with open(self.path("log"), "w") as log:
                self.process = subprocess.Popen(command, stdin=subprocess.DEVNULL, stdout=log, stderr=log)
            while self.process.poll() is None:
                with socket.socket() as probe:
                    if probe.connect_ex(("127.0.0.1", self.port)) == 0:
                        return
                time.sleep(0.02)
        raise RuntimeError("sshd did not start: " + pathlib.Path(self.path("log")).read_text())

    def stop(self):
        if self.process:
            self.process.terminate()
            self.process.wait()
        shutil.rmtree(self.folder, ignore_errors=True)

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.stop()


if __name__ == "__main__":
    with Server(*sys.argv[1:]) as server:
        print(server.port, server.user, server.folder, flush=True)
        sys.stdin.read()
