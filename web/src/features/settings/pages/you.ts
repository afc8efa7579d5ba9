// The user's account, and what belongs to it. What these rows say besides their labels comes from the service, so their
// pages add it.

import { serviceDomain } from "@/bridge";
import { STORE_NAMES } from "@/text/labels";
import type { Setting, SettingsSection } from "../setting";

export const email: Setting = { label: "E-mail" };
export const password: Setting = { label: "Password", about: "For the web site. This PC never needs it." };

export const thisPc: SettingsSection = {
    settings: [{ label: "This PC", slot: "unlink", about: "It is linked to your account." }],
};

/** Stores that tell the service what the user owns. */
export const STORES = (["STEAM", "XBOX", "BATTLENET", "RIOT"] as const).map((source) => ({
    source,
    setting: { label: STORE_NAMES[source] } satisfies Setting,
}));
export const epic: Setting = { label: STORE_NAMES.EPIC };

export const recoveryKey: Setting = { label: "Your way back in" };
export const phone: SettingsSection = {
    title: "Your other devices",
    settings: [
        {
            label: "Pexlo on your phone",
            slot: "add",
            about: "It gets your account and your keys, and can pass them on to a new PC.",
        },
    ],
};
export const newKeys: SettingsSection = {
    title: "Start again",
    settings: [
        {
            label: "Make new keys",
            slot: "make",
            about: "For when a device or the recovery key fell into wrong hands, or all of them are lost.",
        },
    ],
};

export const plan: Setting = { label: "Your plan" };
export const payments: Setting = { label: "Payments and invoices", about: `They are on ${serviceDomain}.` };

export const gifts: SettingsSection = {
    about: `Gifts are given and redeemed on ${serviceDomain}, where you are signed in.`,
    settings: [
        {
            label: "Give a membership",
            slot: "give",
            about: "A friend gets Pexlo+ or Pexlo MAX, with a few words from you.",
        },
        { label: "Redeem a code", slot: "redeem", about: "Somebody gave you one? Your membership starts with it." },
    ],
};
