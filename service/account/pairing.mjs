// How a PC gets an account: it shows a code, somebody who is signed in approves it, and it collects its token.

import { randomBytes, randomInt, timingSafeEqual } from "node:crypto";
import * as is from "../server/checks.mjs";
import { anyone, elsewhere, page, refuse } from "../server/http.mjs";
import { approvalPage, codePage, donePage } from "./pages.mjs";
import { hashOf, now } from "../world.mjs";

const validFor = 10 * 60 * 1000;
const letters = "ABCDEFGHJKLMNPQRSTUVWXYZ23456789"; // none that looks like another

export const pairing = {
    "POST A/pairing": anyone(open),
    "POST A/pairing/collect": anyone(collect),
    "POST A/unpair": ({ world, device }) => world.removeDevices((one) => one === device),

    "GET S/link": anyone(showPage),
    "POST S/link": anyone(answerPage),
    "GET A/link": anyone(({ query }) => elsewhere(`/link?${query}`)),
    "GET S/": anyone(() => elsewhere("/link")),
};

function open({ world, body }) {
    const { name, platform, appVersion } = is.checked(body, { name: is.text, platform: is.text, appVersion: is.text });
    const code = Array.from({ length: 8 }, () => letters[randomInt(letters.length)]).join("");
    const pollSecret = randomBytes(32).toString("base64url");
    const expiresAt = Date.now() + validFor;
    world.passing.pairings.set(code, {
        code,
        secret: hashOf(pollSecret),
        name,
        platform,
        appVersion,
        expiresAt,
        approvedBy: null,
        token: null,
    });
    return { code, pollSecret, expiresAt: now(expiresAt) };
}

/**
 * Asked again and again until somebody has approved; each request waits a little, so that the PC hears of it at once.
 * A lost answer can be had once more while the code is valid.
 */
async function collect({ world, body, gone }) {
    const { pollSecret } = is.checked(body, { pollSecret: is.text });
    const offer = pairingOf(world, (one) => sameSecret(pollSecret, one.secret));
    if (!offer) refuse(404, "This code has expired.");
    await world.bells.until(`pairing ${offer.code}`, 5, gone, () => offer.approvedBy);
    if (!offer.approvedBy) return { approved: false, token: null };
    offer.token ??= world.addDevice(offer.approvedBy, offer).token;
    return { approved: true, token: offer.token };
}

export function approvePairing(world, code, username) {
    const offer =
        pairingOf(world, (one) => one.code === tidy(code)) ?? refuse(404, "This code is not valid. It may have expired.");
    if (offer.approvedBy) refuse(409, "This PC is linked already.");
    offer.approvedBy = world.account(username).username;
    world.bells.ring(`pairing ${offer.code}`);
    return offer;
}

/** The pairing that belongs to a code and its secret: only the PC that opened it knows both. */
export function ownPairing(world, code, pollSecret) {
    const offer = pairingOf(world, (one) => one.code === code && sameSecret(pollSecret, one.secret));
    return offer ?? refuse(404, "This code has expired.");
}

export const sameSecret = (secret, hash) => timingSafeEqual(Buffer.from(hashOf(secret)), Buffer.from(hash));

function showPage({ world, query }) {
    const visitor = { people: world.accounts(), as: query.get("as") };
    const code = query.get("code") ?? "";
    const offer = pairingOf(world, (one) => one.code === tidy(code));
    if (offer && !offer.approvedBy) return page(approvalPage(visitor, offer));
    if (!code) return page(codePage(visitor));
    const problem = offer
        ? "This PC is linked already."
        : "That code is not valid. Look at your PC: it may show a new one by now.";
    return page(codePage(visitor, { code, problem }));
}

function answerPage({ world, body }) {
    const form = new URLSearchParams(body.toString());
    const code = form.get("code") ?? "";
    const as = form.get("as") ?? "";
    try {
        return page(donePage(approvePairing(world, code, as), world.account(as)));
    } catch (refusal) {
        return page(codePage({ people: world.accounts(), as }, { code, problem: refusal.message }));
    }
}

function pairingOf(world, fits) {
    const { pairings } = world.passing;
    for (const [code, offer] of pairings) if (offer.expiresAt <= Date.now()) pairings.delete(code);
    return [...pairings.values()].find(fits) ?? null;
}

const tidy = (code) => code.toUpperCase().replace(/[^A-Z0-9]/g, "");
