// The service's own certificate authority, and the certificate for this machine that it signs.

import { createHash, createPrivateKey, generateKeyPairSync, randomBytes, sign, X509Certificate } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import * as der from "./der.mjs";

const day = 24 * 60 * 60 * 1000;

/**
 * Gives the key and certificate that the server answers with at an IPv4 address, and the file that clients trust.
 * The authority stays the same for as long as its folder does, so that it has to be trusted only once.
 */
export function certificatesIn(folder, address) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const caFile = join(folder, "ca.pem");
    const caKeyFile = join(folder, "ca-key.pem");
    if (!existsSync(caKeyFile) || !lastsFor(60 * day, caFile)) {
        const authority = makeAuthority();
        writeFileSync(caKeyFile, authority.key, { mode: 0o600 });
        writeFileSync(caFile, authority.certificate);
    }
    const authority = { key: readFileSync(caKeyFile, "utf8"), certificate: readFileSync(caFile, "utf8") };
    // The server's own certificate is made anew at each start: nobody has to remember it.
    return { ...makeServerCertificate(authority, address), ca: caFile };
}

const lastsFor = (time, file) =>
    existsSync(file) && Date.parse(new X509Certificate(readFileSync(file)).validTo) - Date.now() > time;

function makeAuthority() {
    const { privateKey, publicKey } = generateKeyPairSync("ec", { namedCurve: "P-256" });
    const name = `Pexlo local service ${randomBytes(3).toString("hex")}`;
    const certificate = makeCertificate(
        {
            issuer: name,
            subject: name,
            publicKey,
            days: 3650,
            extensions: [
                extension("2.5.29.19", der.sequence(der.truth()), "critical"), // an authority,
                extension("2.5.29.15", der.bits(Buffer.from([0x06]), 1), "critical"), // which signs certificates and nothing else
                extension("2.5.29.14", der.octets(keyId(publicKey))),
            ],
        },
        privateKey,
    );
    return { key: privateKey.export({ type: "pkcs8", format: "pem" }), certificate };
}

function makeServerCertificate(authority, address) {
    const { privateKey, publicKey } = generateKeyPairSync("ec", { namedCurve: "P-256" });
    const issuer = new X509Certificate(authority.certificate);
    const names = der.sequence(der.implicit(2, Buffer.from("localhost")), der.implicit(7, Buffer.from(address.split("."))));
    const cert = makeCertificate(
        {
            issuer: issuer.subject.replace(/^CN=/, ""),
            subject: "localhost",
            publicKey,
            days: 365,
            extensions: [
                extension("2.5.29.19", der.sequence(), "critical"),
                extension("2.5.29.15", der.bits(Buffer.from([0x80]), 7), "critical"), // signs handshakes
                extension("2.5.29.37", der.sequence(der.identifier("1.3.6.1.5.5.7.3.1"))), // as a server
                extension("2.5.29.17", names),
                extension("2.5.29.14", der.octets(keyId(publicKey))),
                extension("2.5.29.35", der.sequence(der.implicit(0, keyId(issuer.publicKey)))),
            ],
        },
        createPrivateKey(authority.key),
    );
    return { key: privateKey.export({ type: "pkcs8", format: "pem" }), cert };
}

function makeCertificate({ issuer, subject, publicKey, days, extensions }, signingKey) {
    const ecdsaWithSha256 = der.sequence(der.identifier("1.2.840.10045.4.3.2"));
    const content = der.sequence(
        der.explicit(0, der.integer(Buffer.from([2]))), // version 3
        der.integer(randomBytes(16)),
        ecdsaWithSha256,
        commonName(issuer),
        der.sequence(der.time(new Date(Date.now() - day)), der.time(new Date(Date.now() + days * day))),
        commonName(subject),
        publicKey.export({ type: "spki", format: "der" }),
        der.explicit(3, der.sequence(...extensions)),
    );
    const certificate = der.sequence(content, ecdsaWithSha256, der.bits(sign("sha256", content, signingKey)));
    const lines = certificate
        .toString("base64")
        .match(/.{1,64}/g)
        .join("\n");
    return `-----BEGIN CERTIFICATE-----\n${lines}\n-----END CERTIFICATE-----\n`;
}

const commonName = (name) => der.sequence(der.set(der.sequence(der.identifier("2.5.4.3"), der.text(name))));

const extension = (id, value, critical) =>
    der.sequence(der.identifier(id), ...(critical ? [der.truth()] : []), der.octets(value));

const keyId = (publicKey) =>
    createHash("sha1")
        .update(publicKey.export({ type: "spki", format: "der" }))
        .digest();
