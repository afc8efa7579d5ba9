// A game on Pexlo's socket. protoc itself encodes and decodes its messages, which are written in its text format.

import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { connect } from "node:net";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

import { within } from "./waiting.mjs";

const cwd = fileURLToPath(new URL("../src/sdk", import.meta.url));
const protoc = (way, type, input) => execFileSync("protoc", [`--${way}=pexlo.sdk.${type}`, "pexlo.proto"], { cwd, input });

const payloads = {
    CONNECT: ["ConnectRequest", "ConnectReply"],
    SET_PRESENCE: ["SetPresenceRequest"],
    UNLOCK_ACHIEVEMENT: ["UnlockAchievementRequest", "UnlockAchievementReply"],
    GET_TICKET: [null, "TicketReply"],
    MARK_MOMENT: ["MarkMomentRequest", "MarkMomentReply"],
};

export const socketOf = (pexlo) => join(pexlo.home, "runtime/pexlo-sdk");
export const hello = (app, scopes = ["presence", "achievements", "moments"]) =>
    `app: "${app}" environment: "live" scopes: ${JSON.stringify(scopes)}`;

export function frameOf(bytes) {
    const length = Buffer.alloc(4);
    length.writeUInt32LE(bytes.length);
    return Buffer.concat([length, bytes]);
}

/** The payload is a text for protoc, or bytes as they are. */
export function requestOf(id, method, payload = Buffer.alloc(0)) {
    const bytes = Buffer.isBuffer(payload) ? payload : protoc("encode", payloads[method][0], payload);
    const escaped = [...bytes].map((byte) => `\\${byte.toString(8).padStart(3, "0")}`).join("");
    return frameOf(protoc("encode", "Request", `id: ${id} method: ${method} payload: "${escaped}"`));
}

export async function openGame(pexlo) {
    const socket = connect(socketOf(pexlo));
    await once(socket, "connect");
    const waiting = [];
    let unread = Buffer.alloc(0);
    let id = 0;
    const closed = new Promise((resolve) => socket.on("error", () => {}).on("close", resolve));
    socket.on("data", (bytes) => {
        unread = Buffer.concat([unread, bytes]);
        while (waiting.length && unread.length >= 4 && unread.length >= 4 + unread.readUInt32LE()) {
            const end = 4 + unread.readUInt32LE();
            waiting.shift()(unread.subarray(4, end));
            unread = unread.subarray(end);
        }
    });
    return {
        socket,
        /** Waits until Pexlo has closed the connection, and gives the number of bytes that nobody asked for. */
        closed: () => within(closed, "the connection to end").then(() => unread.length),
        leave: () => socket.destroy(),
        /** The reply's payload on one line, "error: …", or "closed". */
        async ask(method, payload) {
            const own = ++id;
            socket.write(requestOf(own, method, payload));
            const frame = await within(Promise.race([new Promise((take) => waiting.push(take)), closed]), "a reply");
            if (!frame || frame === true) return "closed";
            const reply = String(protoc("decode", "Reply", frame));
            const field = (name) => reply.match(new RegExp(`^${name}: "(.*)"$`, "m"))?.[1];
            if (!reply.startsWith(`id: ${own}\n`)) throw new Error(`Not the reply to ${own}: ${reply}`);
            if (field("error")) return `error: ${field("error")}`;
            if (!field("payload")) return "";
            const bytes = field("payload").replace(/\\([0-7]{3}|.)/g, (_, code) =>
                code.length === 3 ? String.fromCharCode(parseInt(code, 8)) : ({ n: "\n", r: "\r", t: "\t" }[code] ?? code),
            );
            return String(protoc("decode", payloads[method][1], Buffer.from(bytes, "latin1")))
                .trim()
                .replaceAll("\n", " ");
        },
    };
}
