import { addressKey, type QrCode } from "@/bridge";
import { emit, type DemoAnswers } from "@/bridge/demo";
import { ME } from "@/bridge/demo/people";
import { app } from "@/bridge/demo/world";

const PAGE_ROWS =
    "1fc5aa7f 1054e941 1741a25d 175d6a5d 1748275d 105b2c41 1fd5557f e6300 1f7a2aaa 1305fff1 674c950 15b1806a 106d7a8c 6b837f1 5c3205c 5ae45c2 12423a2c 190dc7f5 16f8e174 103583f2 15594ff7 14091f 1fd3335c 104a7112 175a2df5 1759c40c 1758d6fe 105d871a 1fdd621c";

/** A code from its rows, each a number in hexadecimal digits. */
export function codeOf(text: string): QrCode {
    const rows = text.split(" ");
    const bits = (row: string) => [...Number.parseInt(row, 16).toString(2).padStart(rows.length, "0")].map((bit) => bit === "1");
    return { modules: rows.map(bits), quiet: 2 };
}

/** "&code=": none (the service cannot be reached), slow (it never answers), plain (a code that no phone can scan). */
const asked = addressKey("code");

export const answers: DemoAnswers = {
    async pairing_open() {
        if (asked === "none") throw "offline";
        if (asked === "slow") await new Promise(() => {});
        const expiresAt = new Date(Date.now() + 10 * 60_000).toISOString();
        return { code: "KX7MQ2VD", expiresAt, qr: asked === "plain" ? null : codeOf(PAGE_ROWS) };
    },
    pairing_cancel: () => null,
    open_pairing_page() {
        // As if it were approved there.
        setTimeout(() => {
            const { username, displayName, avatarUrl } = ME;
            Object.assign(app, {
                paired: true,
                profile: { username, displayName, avatarUrl, rated: 0, library: 0, followers: 0 },
            });
            emit("app:changed");
        }, 2500);
        return null;
    },
};
