// Fills the store when the main window opens, and keeps it true from then on.

import { watch } from "vue";
import { invoke, listen } from "@/bridge";
import { pictureRound } from "@/text/pictures";
import { forgetNotifications, readUnreadCount } from "./bell";
import { sealOldConversations } from "./conversations";
import { askAboutPhone, forgetKeys, keys, readKeys, takeWaitingPhone } from "./keys";
import { forgetShelf, library, readLocal, readShelf, readShop } from "./library";
import { readModules } from "./modules";
import { forgetTrail, go, openGame, openPerson } from "./navigation";
import { activity, chats, forgetPeople, friends, readActivity, readChats, readFriends } from "./people";
import { paired, program, readPlan, readProgram } from "./program";

const MINUTE = 60_000;

let listening = false;

/** Also for another try, when the program could not tell its state the first time. */
export async function startStore() {
    if (!listening) {
        forgetFormerPage();
        listenToProgram();
    }
    listening = true;
    await readProgram();
    if (!program.ready) return;
    forgetFormerAccount();
    if (paired.value) await signedIn();
}

// One that crashed, or that an add-on's update loaded anew, could not take back what it had told the program.
function forgetFormerPage() {
    invoke("chat_embedded", { username: null }).catch(() => {});
    invoke("window_keep_alive", { on: false }).catch(() => {});
    invoke("community_activity_set", { kind: null }).catch(() => {});
}

function listenToProgram() {
    listen("app:changed", programChanged);
    listen("update:changed", readProgram);
    listen("library:changed", readLocal);
    listen("friends:changed", readFriends);
    listen("messages:changed", readChatsSoon);
    listen("messages:missed", lineIsBack);
    listen("e2e:changed", readKeys);
    listen("link:asked", askAboutPhone);
    listen("modules:changed", readModules);
    listen("shop:finished", readShop);
    listen("open:game", takeOpenRequest);
    listen("community:open", takeChannel);
    listen("community:invite", takeInvite);
    // The program may know friends from shortly before, and nothing else.
    watch(
        () => [friends.now, friends.problem] as const,
        ([, problem], [, before]) => !problem && (before || lacksPart()) && paired.value && serviceIsBack(),
    );
    // Not while a part goes on failing: pictures that nobody has would flicker each time.
    watch(lacksAny, (lacks) => lacks || pictureRound.value++);
    // What was sealed until then can be read.
    watch(
        () => keys.status?.state,
        (state, before) => before && state === "ready" && readChatsSoon(),
    );
}

let chatsDue = 0;

// An open chat tells the service at once that a message was read: one look at the inbox serves both.
function readChatsSoon() {
    chatsDue ||= window.setTimeout(() => {
        chatsDue = 0;
        if (paired.value) void readChats();
    }, 500);
}

async function signedIn() {
    // Who asked for a person or a game sees it at once, also while the service takes its time.
    const asked = takeOpenRequest().then(takeChannel).then(takeInvite);
    void readKeys();
    void takeWaitingPhone();
    void sealOldConversations();
    await Promise.all([readLocal(), readFriends(), readChats(), readModules()]);
    void readShelf();
    void readShop();
    void refresh();
    startRefreshing();
    await asked;
}

// Whoever has read further down in the activity keeps their place.
const lacksActivity = () => activity.problem !== null && !activity.items.length;
const lacksPart = () => chats.problem !== null || library.shelfProblem !== null || lacksActivity();
const lacksAny = () => friends.problem !== null || lacksPart();

// As when a PC starts before its network: what failed meanwhile is asked for again.
function serviceIsBack() {
    if (library.shelfProblem) void readShelf();
    if (lacksActivity()) void readActivity();
    void readShop();
    void readChats();
    void refresh();
}

// Nobody else notices a short failure: pictures do not come through the program, and friends are looked at rarely.
function lineIsBack() {
    pictureRound.value++;
    readWhatFailed();
}

function readWhatFailed() {
    if (paired.value && lacksAny()) void readFriends();
}

async function programChanged() {
    const before = paired.value;
    await readProgram();
    const hasForgotten = forgetFormerAccount();
    if (!paired.value) before && !hasForgotten && forgetAccount();
    else if (before && !hasForgotten) await refresh();
    else await signedIn();
}

const HISTORY = "pexlo.history";

/**
 * Somebody may have signed out while no page was there to hear it. And who is not signed in may only be waiting for the
 * keyring: what they left here stays.
 */
function forgetFormerAccount() {
    const history = program.app?.history;
    const before = localStorage.getItem(HISTORY);
    if (!history || history === before) return false;
    if (before) forgetAccount();
    try {
        localStorage.setItem(HISTORY, history);
    } catch {
        // The storage is full: the next account finds what this one left, and nobody loses anything.
    }
    return before !== null;
}

function forgetAccount() {
    forgetTrail();
    forgetPeople();
    forgetKeys();
    forgetShelf();
    forgetNotifications();
    program.plan = "FREE";
}

function refresh() {
    return Promise.all([readPlan(), readUnreadCount()]);
}

let refreshing = false;

function startRefreshing() {
    if (refreshing) return;
    refreshing = true;
    setInterval(() => paired.value && readUnreadCount(), 2 * MINUTE);
    setInterval(() => paired.value && readPlan(), 15 * MINUTE);
    addEventListener("focus", () => {
        if (!paired.value) return;
        void refresh();
        // What was done on the phone or in the browser meanwhile, nobody tells.
        void readFriends();
        readChatsSoon();
    });
}

// Another program, a link or a toast asked for a person or a game.
async function takeOpenRequest() {
    const request = await invoke("take_open_request").catch(() => null);
    if (!request) return;
    const [target, title] = request;
    if (target.startsWith("@")) openPerson(target.slice(1));
    else openGame({ slug: target, title });
}

// The communities' own page takes the request for good once it stands.
async function takeChannel() {
    const request = await invoke("community_take_open", { keep: true }).catch(() => null);
    if (request) go("module:community");
}

async function takeInvite() {
    const code = await invoke("community_take_invite", { keep: true }).catch(() => null);
    if (code) go("module:community");
}
