// What the link menu says, and which source is the chosen one.

import type { LinkHostStatus, ShareSource } from "@/bridge";

/** A device was asked to show this PC and has not come yet. */
export interface Asked {
    kind: "tv" | "phone";
    name: string;
}

export function stateLine(status: LinkHostStatus, asked: Asked | null) {
    const { source, viewer } = status;
    if (status.error) return status.error;
    if (!status.enabled) return "Off - your TV cannot find this PC";
    if (!status.encoderInstalled) return "One download is needed first";
    if (!status.running) return "Opening...";
    if (viewer && status.streaming)
        return `Showing ${source.kind === "window" ? source.title || source.app : "your screen"} on ${viewer.name}`;
    if (viewer) return `${viewer.name} is connecting...`;
    if (asked)
        return asked.kind === "tv"
            ? `Asking ${asked.name} to show this PC...`
            : "Sent to your phone: open Pexlo on it and say yes";
    return "On - show this PC on a device below, or open Pexlo Link on your TV";
}

export function stateMark({ error, enabled, streaming }: LinkHostStatus) {
    return error ? "warn" : !enabled ? "off" : streaming ? "live" : "on";
}

/** One of the user's devices switches the link for as long as Pexlo runs; the switch itself decides for its starts too. */
export function switchLine({ enabled, auto }: LinkHostStatus) {
    if (enabled && !auto) return "On for now: when Pexlo starts again, it is off. To keep it on, switch it off and on.";
    if (!enabled && auto) return "Off for now: when Pexlo starts again, it is on. To keep it off, switch it on and off.";
    return "This PC is offered to your TVs and phone whenever Pexlo starts. Off: nothing is offered and nothing is listened for.";
}

export function controllerLine({ pointerNow, virtualController }: LinkHostStatus) {
    if (pointerNow)
        return `The TV's controller moves the pointer.${virtualController ? " Hold Back and Start for a second to play instead." : ""}`;
    if (virtualController) return "The TV's controller plays games as an Xbox controller.";
    return "The TV's controller is not available to games yet: see Controller support in the settings.";
}

export function tilesOf(sources: ShareSource[], chosen: LinkHostStatus["source"]) {
    const screens = sources.filter(({ kind }) => kind === "screen");
    const windows = sources.filter(({ kind }) => kind === "window");
    const ofApp = chosen.kind === "window" ? windows.filter(({ app }) => app.toLowerCase() === chosen.app.toLowerCase()) : [];
    const shown = chosen.kind === "screen" ? screens[chosen.n] : (ofApp.find(({ title }) => title === chosen.title) ?? ofApp[0]);
    const screenName = (n: number) =>
        screens.length === 1 ? "Your screen" : `Screen ${n + 1}${screens[n]!.primary ? " (main)" : ""}`;
    return [
        ...screens.map((source, n) => ({ source, name: screenName(n), choice: { kind: "screen", n } })),
        ...windows.map((source) => ({
            source,
            name: source.title || source.app,
            choice: { kind: "window", app: source.app, title: source.title },
        })),
    ].map((tile) => ({ ...tile, selected: tile.source === shown }));
}
