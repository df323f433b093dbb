"""What a stand-in can be told on its command line."""

import argparse
import dataclasses

from .faults import KINDS


@dataclasses.dataclass
class Options:
    host: str = "127.0.0.1"
    port: int = 0
    user: str = "scott"
    password: str = "tiger"
    service: str = "orcl"
    level: int = 18
    verifier: int = 0
    rounds: str = ""
    expiring: bool = False
    charset: int = 873
    standard_strings: bool = False
    utf8_clobs: bool = False
    secret_regions: bool = False
    services: str = "none"
    encryption: int = 0
    integrity: int = 0
    prime: str = ""
    refuse: int = 0
    redirects: int = 0
    resends: int = 1
    tls: str = ""
    tls_version: str = ""
    tls_behind: str = ""
    plain_errors: bool = False
    counted_texts: bool = False
    long_breaks: bool = False
    miscount: int = 0
    cut: int = 0
    delay: float = 0.0
    fault: str = ""
    at: int = 0
    seed: int = 1


HELP = {
    "host": "address to listen on",
    "port": "port to listen on; 0 takes a free one, which is printed",
    "user": "the user that may log on",
    "password": "and the password",
    "service": "service name or SID that the listener knows",
    "level": "TTC level to play: 11, 12 (releases 11.1 and 11.2), 18 (19), 25 (23)",
    "verifier": "password verifier: 18453, 6949, 2361; 0 takes the one usual for the level",
    "rounds": "ask for so many rounds of the password's hash, and refuse the logon",
    "expiring": "warn at logon that the password will expire",
    "charset": "character set of the database: 873 (AL32UTF8), 871 (UTF8), 178 (WE8MSWIN1252); see charsets.py",
    "standard_strings": "texts in SQL have up to 4000 bytes, as in most databases of releases that could take 32767",
    "utf8_clobs": "send the characters of CLOBs as UTF-8; databases of today send UTF-16",
    "secret_regions": "refuse the query that tells the numbers of time-zone regions",
    "services": "network services: none (the exchange without algorithms), off (no exchange), partial (some are not answered)",
    "encryption": "AES: 17 (256 bits), 16, 15; 0 is none",
    "integrity": "SHA-2: 5 (256 bits), 6, 4; 0 is none",
    "prime": "hexadecimal bytes to send as the prime of the key agreement",
    "refuse": "refuse connections with this error",
    "redirects": "redirect this many connections to the same port before one is accepted",
    "resends": "ask this many times for the CONNECT packet again",
    "tls": "speak TLS, with the certificate and the key of this PEM file",
    "tls_version": "TLSv1_2 or TLSv1_3 alone",
    "tls_behind": "the PEM file of who takes over after RESEND; none: TLS ends at a relay in front, which goes on",
    "plain_errors": "errors without the markers that real servers send before them",
    "counted_texts": "the text of an error behind a length field; recorded servers send a plain byte string",
    "long_breaks": "answer a break with two markers instead of one",
    "miscount": "count this many rows more than a fetch sends, or less",
    "cut": "largest payload of a DATA packet",
    "delay": "seconds to wait before each packet",
    "fault": "what happens to packet number --at: " + ", ".join(KINDS),
    "at": "the packet, counted from 0 for each connection, that --fault strikes",
    "seed": "for damage and garbage",
}


def parse(arguments=None):
    parser = argparse.ArgumentParser(description="A stand-in database that speaks the server's side of the protocol.")
    for field in dataclasses.fields(Options):
        name = "--" + field.name.replace("_", "-")
        if field.type is bool:
            parser.add_argument(name, action="store_true", help=HELP[field.name])
        else:
            parser.add_argument(name, type=field.type, default=field.default, help=HELP[field.name])
    return Options(**vars(parser.parse_args(arguments)))
