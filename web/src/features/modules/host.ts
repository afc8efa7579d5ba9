// The pieces of the host object that belong to no one feature: see hostObject.ts.

import { invoke, listen, type Events } from "@/bridge";
import type { CommandName } from "@/bridge/native";
import {
    Avatar,
    Button,
    Dialog,
    EmptyState,
    Failed,
    FormDialog,
    Icon,
    IconButton,
    ListRow,
    Page,
    Select,
    Skeleton,
    Slider,
    Switch,
    Tabs,
    TextArea,
    TextField,
} from "@/kit";
import { prefs } from "@/prefs";
import { chats, errorText, friends, go, openChat, openGame, profile, readChats, tell, tellError, unread } from "@/store";
import { siteUrl } from "@/text/pictures";
import { holdReloads } from "./updates";

const COMMANDS = /^(?:(?:vault|clips|community|e2e_group|staff)_[a-z_]+|e2e_peer|e2e_peer_trust)$/;
const EVENTS = /^(?:community|clips|vault|module|e2e):[a-z0-9._:-]+$/;

// Only a text: anything else could read as one name here and as another when it is sent.
const fits = (pattern: RegExp, name: unknown) => typeof name === "string" && pattern.test(name);

export const members = {
    call: (name: string, args?: object): Promise<unknown> =>
        fits(COMMANDS, name) ? invoke(name as CommandName, args as never) : Promise.reject("rejected:400"),
    api: (module: string, method: string, path: string, body?: unknown) => invoke("module_api", { module, method, path, body }),
    on: (event: string, handler: (payload: unknown) => void) =>
        fits(EVENTS, event) ? listen(event as keyof Events, handler) : () => {},

    async keepWindow(on: boolean) {
        holdReloads(on);
        await invoke("window_keep_alive", { on });
    },
    showWindow: () => invoke("window_show"),
    go: (view: string) => go(view),
    openGame: (slug: string, title: string) => openGame({ slug, title }),
    openLink: (url: string) => invoke("chat_open_link", { url }),
    /** What a module is asked to open waits on the native side, never in the page. */
    opening: (_key: string) => null,

    say: (text: string, isError = false) => (isError ? tellError(text) : tell(text)),
    explain: errorText,
    siteUrl,
    prefs,

    me: () => profile.value,
    friends: () => friends,
    openChat,
    dmUnread: () => Object.fromEntries(unread.value),
    dmChats: () => chats.items,
    dmRefresh: readChats,
    async dmDecide(username: string, accept: boolean) {
        await invoke("message_request", { username, accept });
        await readChats();
    },
};

export const components = {
    Avatar,
    Button,
    Dialog,
    Dropdown: Select,
    EmptyState,
    Failed,
    FormDialog,
    Icon,
    IconButton,
    ListRow,
    Page,
    Skeleton,
    Slider,
    Switch,
    Tabs,
    TextArea,
    TextField,
};
