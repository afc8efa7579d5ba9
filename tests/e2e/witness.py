"""Another device, written apart from Pexlo on Python's cryptography: witness.py FUNCTION, its arguments as a JSON list on
the standard input, its answer as JSON. Bytes travel as base64; `me` is a user id and an identity's secrets, 104 bytes."""

import hashlib
import hmac
import json
import os
import struct
import sys
from base64 import b32decode, b64decode, b64encode, urlsafe_b64decode, urlsafe_b64encode

from cryptography.hazmat.primitives.asymmetric.ed25519 import Ed25519PrivateKey, Ed25519PublicKey
from cryptography.hazmat.primitives.asymmetric.x25519 import X25519PrivateKey, X25519PublicKey
from cryptography.hazmat.primitives.ciphers.aead import ChaCha20Poly1305 as Cipher
from cryptography.hazmat.primitives.hashes import SHA256
from cryptography.hazmat.primitives.kdf.hkdf import HKDF
from cryptography.hazmat.primitives.serialization import Encoding, PublicFormat


def public(key):
    return key.public_key().public_bytes(Encoding.Raw, PublicFormat.Raw)


def derive(salt, secret, info):
    return HKDF(SHA256(), 32, salt, info).derive(secret)


def number(value):
    return struct.pack(">I", value)


def marked(mark, envelope):
    return mark + urlsafe_b64encode(envelope).decode().rstrip("=")


def unmarked(text):
    return urlsafe_b64decode(text[5:] + "==") if text[4] == "." else b64decode(text)


class Person:
    def __init__(self, me):
        secret = b64decode(me)
        self.id, self.generation = secret[:16], secret[80:84]
        self.enc = X25519PrivateKey.from_private_bytes(secret[16:48])
        self.signer = Ed25519PrivateKey.from_private_bytes(secret[48:80])

    def check(self, signature, signed):
        Ed25519PublicKey.from_public_bytes(public(self.signer)).verify(signature, signed)


def restore(mine, recovery_text):
    user_id, backup = bytes.fromhex(mine["userId"].replace("-", "")), b64decode(mine["backup"])
    recovery_key = b32decode(recovery_text.replace("-", ""))
    secrets = Cipher(derive(user_id, recovery_key, b"pexlo-e2e-backup-v1")).decrypt(backup[:12], backup[12:], user_id)
    me = b64encode(user_id + secrets + recovery_key).decode()
    own, published = Person(me), mine["identity"]
    keys = b64decode(published["enc"]) + b64decode(published["sign"]) + number(published["generation"])
    assert keys == public(own.enc) + public(own.signer) + own.generation
    own.check(b64decode(published["certificate"]), b"pexlo-e2e-identity-v1" + user_id + keys)
    return me


def safety_number(*both):
    prints = []
    for one in map(Person, both):
        sign = public(one.signer)
        digest = hashlib.sha512(b"pexlo-e2e-safety-v1" + one.id + sign + public(one.enc) + one.generation).digest()
        for _ in range(2000):
            digest = hashlib.sha512(digest + sign).digest()
        prints.append(digest[:30])
    joined = b"".join(sorted(prints))
    return " ".join("%05d" % (int.from_bytes(joined[at : at + 5], "big") % 100000) for at in range(0, 60, 5))


def wrapper(own, other, ephemeral, reader):
    shared = own.exchange(X25519PublicKey.from_public_bytes(other))
    return Cipher(derive(ephemeral + reader, shared, b"pexlo-e2e-v1 wrap"))


def seal_direct(sender, recipient, payload):
    sender, recipient = Person(sender), Person(recipient)
    once, key, nonce = X25519PrivateKey.generate(), os.urandom(32), os.urandom(12)
    sealed = header = b"M\x01" + sender.id + recipient.id + public(once) + nonce
    for reader in public(recipient.enc), public(sender.enc):
        sealed += wrapper(once, reader, public(once), reader).encrypt(bytes(12), key, None)
    body = Cipher(key).encrypt(nonce, json.dumps(payload).encode(), header)
    sealed += number(len(body)) + body
    return marked("e2e1.", sealed + sender.signer.sign(b"pexlo-e2e-msg-v1" + sealed))


def open_direct(reader, sender, text):
    reader, sealed = Person(reader), unmarked(text)
    Person(sender).check(sealed[-64:], b"pexlo-e2e-msg-v1" + sealed[:-64])
    at, once = 78 if sealed[18:34] == reader.id else 126, sealed[34:66]
    key = wrapper(reader.enc, once, once, public(reader.enc)).decrypt(bytes(12), sealed[at : at + 48], None)
    assert sealed[174:178] == number(len(sealed) - 242)
    return json.loads(Cipher(key).decrypt(sealed[66:78], sealed[178:-64], sealed[:78]))


# `place` is a channel's key as it was unwrapped: {c, e, k}.
def sealed_in(place, author, kind, plain):
    author, nonce, context = Person(author), os.urandom(12), f"{kind}|{place['c']}".encode()
    sealed = b"G\x01" + author.id + number(place["e"]) + nonce
    sealed += Cipher(b64decode(place["k"])).encrypt(nonce, plain, sealed + context)
    return sealed + author.signer.sign(b"pexlo-e2e-group-v1" + context + sealed)


def opened_in(place, author, kind, sealed):
    author, context = Person(author), f"{kind}|{place['c']}".encode()
    assert sealed[:22] == b"G\x01" + author.id + number(place["e"])
    author.check(sealed[-64:], b"pexlo-e2e-group-v1" + context + sealed[:-64])
    return Cipher(b64decode(place["k"])).decrypt(sealed[22:34], sealed[34:-64], sealed[:34] + context)


def seal_item(place, author, kind, payload):
    return marked("e2g1.", sealed_in(place, author, kind, json.dumps(payload).encode()))


def open_item(place, author, kind, text):
    return json.loads(opened_in(place, author, kind, unmarked(text)))


def seal_document(place, author, data):
    data, name, sealed = b64decode(data), os.urandom(8), b"E2DG\x01"
    slices = [data[at : at + 49152] for at in range(0, len(data), 49152)]
    for index, piece in enumerate(slices):
        part = sealed_in(place, author, "doc", bytes([1, index, len(slices)]) + name + piece)
        sealed += number(len(part)) + part
    return b64encode(sealed).decode()


def open_document(place, author, text):
    rest, parts = b64decode(text).removeprefix(b"E2DG\x01"), []
    while rest:
        end = 4 + int.from_bytes(rest[:4], "big")
        parts.append(opened_in(place, author, "doc", rest[4:end]))
        rest = rest[end:]
    assert all(part[:11] == bytes([1, index, len(parts)]) + parts[0][3:11] for index, part in enumerate(parts))
    return b64encode(b"".join(part[11:] for part in parts)).decode()


def sign_voice(sender, recipient, channel, kind, payload):
    sender = Person(sender)
    context = f"voice|{channel}|{kind}|{sender.id.hex()}|{Person(recipient).id.hex()}".encode()
    signature = sender.signer.sign(b"pexlo-signal-v1" + number(len(context)) + context + payload.encode())
    return json.dumps({"e": 1, "p": payload, "s": b64encode(signature).decode()}, separators=(",", ":"))


def scan(code, own_secret, me=None, handoff=None):
    """A phone has read a PC's code. With `me` it hands that over; with `handoff` it opens what it was handed."""
    scanned = urlsafe_b64decode(code.split("#")[1] + "==")
    assert len(scanned) == 82 and scanned[0] == 1
    link, other, secret = scanned[2:18], scanned[18:50], scanned[50:]
    own = X25519PrivateKey.from_private_bytes(b64decode(own_secret))
    met = link + (other + public(own) if scanned[1] == 1 else public(own) + other)
    cipher = Cipher(derive(met, own.exchange(X25519PublicKey.from_public_bytes(other)) + secret, b"pexlo-link-v1"))
    nonce, handed = os.urandom(12), b64decode(handoff or "")
    found = {
        "pub": public(own),
        "proof": hmac.digest(secret, b"pexlo-link-proof-v1" + met, "sha256"),
        "handoff": nonce + cipher.encrypt(nonce, b64decode(me), link) if me else b"",
        "opened": cipher.decrypt(handed[:12], handed[12:], link) if handoff else b"",
    }
    digits = "%06d" % (int.from_bytes(hashlib.sha256(b"pexlo-link-code-v1" + met).digest()[:4], "big") % 1000000)
    name = "-".join(link.hex()[start:end] for start, end in ((0, 8), (8, 12), (12, 16), (16, 20), (20, 32)))
    return {"id": name, "digits": digits, **{key: b64encode(value).decode() for key, value in found.items()}}


json.dump(globals()[sys.argv[1]](*json.load(sys.stdin)), sys.stdout)
