"""The vault's file and its export as other libraries see them, written from docs/vault.md.

    vault_witness.py seal FILE PASSWORD LANES < content
    vault_witness.py open FILE PASSWORD
    vault_witness.py csv FILE
"""

import csv
import json
import os
import struct
import sys

from argon2.low_level import Type, hash_secret_raw
from nacl import bindings


def key_for(header, password):
    memory, passes, lanes = struct.unpack("<III", header[5:17])
    return hash_secret_raw(password.encode(), header[17:33], passes, memory, lanes, 32, Type.ID, 19)


def seal(path, password, lanes):
    header = b"PXVT\1" + struct.pack("<III", 1024, 2, int(lanes)) + os.urandom(16)
    nonce = os.urandom(24)
    sealed = bindings.crypto_aead_xchacha20poly1305_ietf_encrypt(sys.stdin.buffer.read(), header, nonce, key_for(header, password))
    with open(path, "wb") as file:
        file.write(header + nonce + sealed)


def unseal(path, password):
    with open(path, "rb") as file:
        header, nonce, sealed = file.read(33), file.read(24), file.read()
    sys.stdout.buffer.write(bindings.crypto_aead_xchacha20poly1305_ietf_decrypt(sealed, header, nonce, key_for(header, password)))


def read_export(path):
    with open(path, newline="", encoding="utf-8") as file:
        json.dump(list(csv.DictReader(file, strict=True)), sys.stdout)


{"seal": seal, "open": unseal, "csv": read_export}[sys.argv[1]](*sys.argv[2:])
