import { createApp } from "vue";
import { connect, windowName } from "@/bridge";
import { followColoursAndMotion, startPrefs } from "@/prefs";
import { startRest } from "@/start/resting";
import { startTypingSounds } from "@/start/typing";
import { viewOf, windows } from "@/start/views";
import "@/kit/base.css";

// An unknown window gets the main view, but none of the services that belong to the one main page.
const view = windows.find(({ name }) => name === windowName);
const isMain = windowName === null;
const loading = view ? view.load() : import("@/features/frame/App.vue");
const first = isMain ? viewOf("library")!.load() : null; // most starts lead there
if (!isMain) document.querySelector("#app")!.replaceChildren();

await connect();
keepContextMenuToFields();
keepDoubleClicksTogether();
if (isMain || view?.prefs) startPrefs(isMain, view?.room);
else followColoursAndMotion();
if (isMain || view?.rest) startRest();
if (isMain || view?.typing) startTypingSounds();

const { default: component } = await loading;
await first; // the logo stays until the games take its place
createApp(component).mount("#app");

// The browser's menu helps in a text field and nowhere else.
function keepContextMenuToFields() {
    addEventListener("contextmenu", (event) => {
        const target = event.target as Element | null;
        if (!target?.closest("input, textarea, [contenteditable=''], [contenteditable=true]")) event.preventDefault();
    });
}

// The second press of a double click often meets what came by the first: stars that rate, or another's "Sign out".
function keepDoubleClicksTogether() {
    const partOf = ({ target }: Event) => {
        const pressed = target as Element;
        if (pressed.closest(".back")) return "back"; // each page has its own, and quick presses go back by several
        // What goes along with a message is removed by quick presses at one spot.
        return pressed.closest("label, .along") ?? pressed.closest("button, a, input, [role]") ?? pressed;
    };
    let first: Element | string | null = null;
    addEventListener("keydown", () => (first = null), true); // what comes after a key is a press of its own
    addEventListener(
        "click",
        (event) => {
            if (event.detail === 1) first = partOf(event);
            if (event.detail < 2 || !first || partOf(event) === first) return;
            first = partOf(event); // whoever presses once more means it
            event.preventDefault();
            event.stopImmediatePropagation();
        },
        true,
    );
}
