// The pieces of the host object that belong to no one feature: see hostObject.ts.

import { invoke } from "@/bridge";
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
import {
    answerRequest,
    chats,
    errorText,
    friends,
    go,
    openChat,
    openGame,
    profile,
    readChats,
    tell,
    tellError,
    unread,
} from "@/store";
import { siteUrl } from "@/text/pictures";
import { call, on } from "./reach";
import { holdReloads } from "./updates";

export const members = {
    call,
    api: (module: string, method: string, path: string, body?: unknown) => invoke("module_api", { module, method, path, body }),
    on,

    async keepWindow(kept: boolean) {
        holdReloads(kept);
        await invoke("window_keep_alive", { on: kept });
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
    dmDecide: answerRequest,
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
