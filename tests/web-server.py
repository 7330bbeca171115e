#!/usr/bin/env python3
"""A web site with good and bad files, to try the browser by hand: tests/web-server.py [PORT]"""
import http.server
import io
import struct
import sys
import time
import zipfile

MIDI = (b"MThd\0\0\0\6\0\0\0\1\1\xe0MTrk\0\0\0\x1c"
        b"\0\x90\x3c\x40\x83\x60\x80\x3c\x40\0\x90\x40\x40\x83\x60\x80\x40\x40\0\x90\x43\x40\x83\x60\x80\x43\x40\0\xff\x2f\0")
MIDI = MIDI.replace(b"\0\0\0\x1c", struct.pack(">I", len(MIDI) - 22))


def archive(*files):
    out = io.BytesIO()
    with zipfile.ZipFile(out, "w", zipfile.ZIP_DEFLATED) as made:
        for name, content in files:
            info = zipfile.ZipInfo(name)
            info.compress_type = zipfile.ZIP_DEFLATED
            if content == "link":
                info.create_system, info.external_attr, content = 3, 0o120777 << 16, "/etc/passwd"
            made.writestr(info, content)
    return out.getvalue()


def endless():
    while True:
        yield MIDI + bytes(1 << 16)


def slow():
    yield MIDI
    while True:
        time.sleep(0.2)
        yield b"slow"


# Path, what the page says of it, what is sent: bytes, an address to go to, or pieces without end.
FILES = [
    ("good.mid", "a good MIDI file", MIDI),
    ("Three%20Notes.MID", "the same, its name with a blank and capitals", MIDI),
    ("get.php?song=3", "the same, its address does not say so", MIDI),
    ("moved.mid", "found elsewhere", "/good.mid"),
    ("circle.mid", "moved to itself", "/circle.mid"),
    ("missing.mid", "not there any more", None),
    ("page.mid", "a web page in its place", b"<html><h1>Please log in</h1></html>"),
    ("short.mid", "more is promised than comes", (len(MIDI) + 1000, MIDI)),
    ("long.mid", "less is promised than comes", (40, MIDI)),
    ("empty.mid", "nothing", b""),
    ("wrong.mid", "no MIDI file", b"something else"),
    ("list.xml", "neither a page nor music", b"<?xml version='1.0'?><list/>"),
    ("frames.html", "a page that asks for files without end; only a click gives another", b"<script>setInterval("
     b"() => document.body.append(Object.assign(document.createElement('iframe'), {src: 'good.mid'})), 300)</script>"),
    ("program.exe", "a program", b"MZ" + bytes(100)),
    ("endless.mid", "a file without end", endless),
    ("slow.mid", "one that also takes its time: Cancel stops it", slow),
    ("one.zip", "one MIDI file and a text", archive(("songs/good.mid", MIDI), ("read.txt", "hello"))),
    ("many.zip", "three of them", archive(("b.mid", MIDI), ("a.mid", MIDI), ("x/a.mid", MIDI))),
    ("none.zip", "only texts", archive(("read.txt", "hello"))),
    ("hostile.zip", "names that lead elsewhere, and a link",
     archive(("../../../up.mid", MIDI), ("/tmp/root.mid", MIDI), ("..\\..\\back.mid", MIDI), ("link.mid", "link"))),
    ("bomb.zip", "a file that grows", archive(("bomb.mid", MIDI + bytes(200 << 20)), ("good.mid", MIDI))),
    ("damaged.zip", "a damaged archive", archive(("good.mid", MIDI))[:60]),
]


class Site(http.server.BaseHTTPRequestHandler):
    def do_GET(self):
        found = [sent for path, _, sent in FILES if "/" + path == self.path]
        sent = found[0] if found else None
        if self.path == "/":
            rows = "".join(f"<li><a href='/{path}'>{path}</a>: {what}" for path, what, _ in FILES)
            sent = f"<title>Songs to try</title><h1>Songs to try</h1><ul>{rows}</ul><input placeholder='No commands here'>".encode()
        if isinstance(sent, str):
            self.send_response(302)
            self.send_header("Location", sent)
            sent = b""
        else:
            self.send_response(404 if sent is None else 200)
        length, sent = sent if isinstance(sent, tuple) else (None, sent or b"")
        is_page = isinstance(sent, bytes) and sent[:1] == b"<" and not self.path.endswith(".xml")
        kind = "text/html" if is_page else "application/octet-stream"
        self.send_header("Content-Type", kind)
        if callable(sent):
            self.end_headers()
            for piece in sent():
                self.wfile.write(piece)
        self.send_header("Content-Length", str(length or len(sent)))
        self.end_headers()
        self.wfile.write(sent)


port = int(sys.argv[1]) if len(sys.argv) > 1 else 8000
print(f"http://localhost:{port}/")
http.server.ThreadingHTTPServer(("localhost", port), Site).serve_forever()
