// The friends' side of end-to-end encryption. The service itself carries sealed texts without reading them;
// these functions act for the people who live here and have no PC of their own.

import {
    createCipheriv,
    createDecipheriv,
    createPrivateKey,
    createPublicKey,
    diffieHellman,
    hkdfSync,
    randomBytes,
    randomUUID,
    sign,
    verify,
} from "node:crypto";

// What stands before the 32 raw bytes of a key in its DER form.
const forms = {
    x25519: { secret: "302e020100300506032b656e04220420", open: "302a300506032b656e032100" },
    ed25519: { secret: "302e020100300506032b657004220420", open: "302a300506032b6570032100" },
};

const secretKey = (kind, raw) =>
    createPrivateKey({ key: Buffer.concat([Buffer.from(forms[kind].secret, "hex"), raw]), format: "der", type: "pkcs8" });
const openKey = (kind, raw) =>
    createPublicKey({ key: Buffer.concat([Buffer.from(forms[kind].open, "hex"), raw]), format: "der", type: "spki" });
const openPart = (key) => createPublicKey(key).export({ format: "der", type: "spki" }).subarray(-32);

const idBytes = (uuid) => Buffer.from(uuid.replaceAll("-", ""), "hex");
const number = (value) => {
    const bytes = Buffer.alloc(4);
    bytes.writeUInt32BE(value);
    return bytes;
};

/** The secrets of somebody who lives here, as texts that the world can keep. */
export const newSecrets = () => ({ enc: randomBytes(32).toString("base64"), sign: randomBytes(32).toString("base64") });

/** Somebody's keys, ready for use. */
export function identityOf({ id }, secrets) {
    const [enc, sign] = [
        secretKey("x25519", Buffer.from(secrets.enc, "base64")),
        secretKey("ed25519", Buffer.from(secrets.sign, "base64")),
    ];
    return { id, enc, sign, encOpen: openPart(enc), signOpen: openPart(sign) };
}

const certified = (id, enc, signKey, generation) =>
    Buffer.concat([Buffer.from("pexlo-e2e-identity-v1"), idBytes(id), enc, signKey, number(generation)]);

export const published = ({ id, sign: signingKey, encOpen, signOpen }, generation = 1) => ({
    enc: encOpen.toString("base64"),
    sign: signOpen.toString("base64"),
    generation,
    certificate: sign(null, certified(id, encOpen, signOpen, generation), signingKey).toString("base64"),
    backup: null,
});

/** What a phone does that is given the recovery key: it opens the backup and holds the account's secrets. */
export function openBackup({ id }, recoveryText, backup) {
    const alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";
    const bits = [...recoveryText.toUpperCase().replace(/[^A-Z2-7]/g, "")]
        .map((letter) => alphabet.indexOf(letter).toString(2).padStart(5, "0"))
        .join("");
    const recoveryKey = Buffer.from(bits.match(/.{8}/g).map((byte) => parseInt(byte, 2)));
    const sealed = Buffer.from(backup, "base64");
    const secrets = decrypt(
        derive(recoveryKey, idBytes(id), "pexlo-e2e-backup-v1"),
        sealed.subarray(0, 12),
        sealed.subarray(12),
        idBytes(id),
    );
    return { enc: secrets.subarray(0, 32).toString("base64"), sign: secrets.subarray(32, 64).toString("base64") };
}

/** Whether a published identity is what its own signing key says it is. */
export function isGenuine(id, { enc, sign: signOpen, generation, certificate }) {
    const [encRaw, signRaw] = [Buffer.from(enc, "base64"), Buffer.from(signOpen, "base64")];
    return verify(
        null,
        certified(id, encRaw, signRaw, generation),
        openKey("ed25519", signRaw),
        Buffer.from(certificate, "base64"),
    );
}

/** The key that wraps a content key for one reader; both ends of the agreement arrive at it. */
function wrapKey(secret, otherOpen, ephemeralOpen, readerOpen) {
    const shared = diffieHellman({ privateKey: secret, publicKey: openKey("x25519", otherOpen) });
    return derive(shared, Buffer.concat([ephemeralOpen, readerOpen]), "pexlo-e2e-v1 wrap");
}

const derive = (secret, salt, purpose) => Buffer.from(hkdfSync("sha256", secret, salt, purpose, 32));

/** Sealed for `to`, and readable by `from` as well: { id, encOpen } is enough for the receiver. */
export function sealFor(from, to, plaintext) {
    const ephemeral = secretKey("x25519", randomBytes(32));
    const ephemeralOpen = openPart(ephemeral);
    const [contentKey, nonce] = [randomBytes(32), randomBytes(12)];
    const header = Buffer.concat([Buffer.from("M\x01", "latin1"), idBytes(from.id), idBytes(to.id), ephemeralOpen, nonce]);
    const wrapped = [to.encOpen, from.encOpen].map((reader) =>
        encrypt(wrapKey(ephemeral, reader, ephemeralOpen, reader), Buffer.alloc(12), contentKey),
    );
    const body = encrypt(contentKey, nonce, Buffer.from(plaintext), header);
    const content = Buffer.concat([header, ...wrapped, number(body.length), body]);
    return Buffer.concat([content, sign(null, Buffer.concat([Buffer.from("pexlo-e2e-msg-v1"), content]), from.sign)]);
}

/** Opens what was sealed for `me`; throws when it is not whole, or not by the owner of `senderSign`. */
function openSealed(me, senderSign, envelope) {
    const [content, signature] = [envelope.subarray(0, -64), envelope.subarray(-64)];
    if (envelope.length < 258 || content.subarray(0, 2).toString("latin1") !== "M\x01")
        throw new Error("This is no sealed message.");
    if (!verify(null, Buffer.concat([Buffer.from("pexlo-e2e-msg-v1"), content]), openKey("ed25519", senderSign), signature)) {
        throw new Error("The signature does not match.");
    }
    const at = idBytes(me.id).equals(content.subarray(18, 34)) ? 78 : 126;
    const ephemeralOpen = content.subarray(34, 66);
    const contentKey = decrypt(
        wrapKey(me.enc, ephemeralOpen, ephemeralOpen, me.encOpen),
        Buffer.alloc(12),
        content.subarray(at, at + 48),
    );
    return decrypt(contentKey, content.subarray(66, 78), content.subarray(178), content.subarray(0, 78));
}

/** A chat message as the program writes it: its text, and the game or files that go with it. */
export const sealText = (from, to, { text, game, files = [] }) =>
    `e2e1.${sealFor(from, to, JSON.stringify({ v: 1, t: text, ...(game && { g: game }), ...(files.length && { f: files }), r: randomUUID() })).toString("base64url")}`;

export function openText(me, senderSign, body) {
    const { t, g = null, f = [] } = JSON.parse(openSealed(me, senderSign, Buffer.from(body.slice(5), "base64url")));
    return { text: t, game: g, files: f };
}

/** A payload that carries its sender's signature, bound to what it is for. */
export function signedPayload(from, context, payload) {
    const bytes = Buffer.concat([
        Buffer.from("pexlo-signal-v1"),
        number(Buffer.byteLength(context)),
        Buffer.from(context),
        Buffer.from(payload),
    ]);
    return JSON.stringify({ e: 1, p: payload, s: sign(null, bytes, from.sign).toString("base64") });
}

export const hexId = (uuid) => uuid.replaceAll("-", "").toLowerCase();

/** The key of a community's channel, as another member wrapped it for this one. */
export const openChannelKey = (me, senderSign, wrapped) =>
    Buffer.from(JSON.parse(openSealed(me, senderSign, Buffer.from(wrapped, "base64"))).k, "base64");

/** Something written in a channel: `kind` is "msg" for messages. */
export function sealInChannel(from, { channel, epoch, key }, kind, text) {
    const context = Buffer.from(`${kind}|${channel}`);
    const nonce = randomBytes(12);
    const header = Buffer.concat([Buffer.from("G\x01", "latin1"), idBytes(from.id), number(epoch), nonce]);
    const content = Buffer.concat([header, encrypt(key, nonce, Buffer.from(text), Buffer.concat([header, context]))]);
    const signature = sign(null, Buffer.concat([Buffer.from("pexlo-e2e-group-v1"), context, content]), from.sign);
    return `e2g1.${Buffer.concat([content, signature]).toString("base64url")}`;
}

function encrypt(key, nonce, plaintext, bound = null) {
    const cipher = createCipheriv("chacha20-poly1305", key, nonce, { authTagLength: 16 });
    if (bound) cipher.setAAD(bound, { plaintextLength: plaintext.length });
    return Buffer.concat([cipher.update(plaintext), cipher.final(), cipher.getAuthTag()]);
}

function decrypt(key, nonce, sealed, bound = null) {
    const cipher = createDecipheriv("chacha20-poly1305", key, nonce, { authTagLength: 16 });
    if (bound) cipher.setAAD(bound, { plaintextLength: sealed.length - 16 });
    cipher.setAuthTag(sealed.subarray(-16));
    return Buffer.concat([cipher.update(sealed.subarray(0, -16)), cipher.final()]);
}
