// A person's other device: it sends requests of its own, and reads what a window shows.

import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { request } from "node:https";

import { until } from "./waiting.mjs";

/** Signs a phone in: `await phone("POST", "/link/…/join", { pub })` gives the answer, and rejects at a refusal. */
export function deviceOf(service, username) {
    const { token } = service.peer.signIn({ as: username, name: "Phone", platform: "ANDROID" });
    const headers = { authorization: `Bearer ${token}`, "content-type": "application/json" };
    return (method, path, body) =>
        new Promise((resolve, reject) => {
            request(
                `${service.origin}/api/v1/desktop${path}`,
                { method, ca: readFileSync(service.ca), headers },
                async (answer) => {
                    const text = Buffer.concat(await answer.toArray()).toString();
                    if (answer.statusCode < 300) resolve(text ? JSON.parse(text) : null);
                    else reject(new Error(`${path}: ${answer.statusCode} ${text}`));
                },
            )
                .on("error", reject)
                .end(body && JSON.stringify(body));
        });
}

/** The text of the QR code in a window, as soon as a camera can read it. `picture` is a file to use. */
export function readCode(window, picture) {
    return until(async () => {
        await window.picture(picture);
        try {
            const options = { encoding: "utf8", stdio: ["ignore", "pipe", "ignore"] };
            return execFileSync("zbarimg", ["--quiet", "--raw", "-Sdisable", "-Sqrcode.enable", picture], options).trim();
        } catch {
            return null;
        }
    }, "a code that can be read");
}
