import type { Account } from "@/bridge";
import type { DemoAnswers } from "@/bridge/demo";
import { portraitOf } from "@/bridge/demo/art";
import { ME } from "@/bridge/demo/people";
import { ago, demoState } from "@/bridge/demo/world";

const account: Account = {
    username: ME.username,
    displayName: ME.displayName,
    avatarUrl: ME.avatarUrl,
    email: "robin@vale.example",
    emailVerified: true,
    hasPassword: true,
    bio: "Slow games, loud soundtracks. Always up for one more round on Thursdays.",
    location: "Bergen",
    pronouns: "they/them",
};

const device = (name: string, platform: string, seen: number, appVersion: string | null = null) => ({
    id: `00000000-0000-4000-8000-${String(seen).padStart(12, "0")}`,
    name,
    platform,
    appVersion,
    pairedAt: ago(90_000 + seen),
    lastSeenAt: ago(seen),
});

const browser = (userAgent: string, seen: number) => ({
    id: `10000000-0000-4000-8000-${String(seen).padStart(12, "0")}`,
    userAgent,
    createdAt: ago(40_000 + seen),
    lastSeenAt: ago(seen),
});

export const answers: DemoAnswers = {
    account_read: () => account,
    account_rename: ({ displayName }) => Object.assign(account, { displayName }),
    account_about: (about) => Object.assign(account, about),
    account_pick_avatar: () => ({ token: "picture", name: "me.png", preview: portraitOf("Somebody New", true) }),
    account_set_avatar: () => Object.assign(account, { avatarUrl: portraitOf("Somebody New", true) }),
    account_email_request({ password }) {
        if (password !== "robin") throw "said:The password is not right.";
        return null;
    },
    account_email_confirm({ code }) {
        if (code !== "123456") throw "said:That code is not right. It may have expired.";
        return account;
    },
    account_password({ current }) {
        if (current !== "robin") throw "said:The current password is not right.";
        return null;
    },
    account_devices: () =>
        demoState === "empty"
            ? []
            : [
                  device("ROBIN-PC", "Windows", 0, "0.36.2"),
                  device("Robin’s phone", "Android", 4, "2.8.0"),
                  device("Living room", "TV", 1800),
                  device("Old laptop", "Windows", 90_000, "0.31.0"),
              ],
    account_device_revoke: () => null,
    account_sessions: () =>
        demoState === "empty"
            ? []
            : [
                  browser("Mozilla/5.0 (Windows NT 10.0; Win64; x64; rv:133.0) Gecko/20100101 Firefox/133.0", 12),
                  browser("Mozilla/5.0 (iPhone; CPU iPhone OS 18_1 like Mac OS X) Version/18.1 Safari/604.1", 5000),
              ],
    account_session_revoke: () => null,
    account_sessions_revoke_all: () => null,
};
