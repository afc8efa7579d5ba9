// Where who is talking, and the notes, stand on the screen; in pixels of the panel, which covers it.

import type { OverlaySettings } from "@/bridge";

export interface Size {
    w: number;
    h: number;
}
export interface Box extends Size {
    x: number;
    y: number;
}
type Place = [number, number];

export const sizeFactor = ({ size }: OverlaySettings) => (size === "small" ? 0.85 : size === "large" ? 1.2 : 1);

export function voiceBox(settings: OverlaySettings, people: number, screen: Size): Box {
    const factor = sizeFactor(settings);
    const w = Math.round((settings.names ? 236 : 64) * factor);
    const h = Math.min(screen.h, Math.round(((settings.names ? 30 : 0) + Math.min(10, Math.max(1, people)) * 40 + 20) * factor));
    if (settings.voiceAt) return placed({ w, h }, settings.voiceAt, screen);
    const y =
        settings.place === "middle" ? (screen.h - h) / 2 : settings.place === "bottom" ? 0.86 * screen.h - h : 0.12 * screen.h;
    return { x: settings.side === "right" ? screen.w - w - 12 : 12, y: Math.round(y), w, h };
}

/** The box has room for everybody. Whoever is drawn in it stands as high as in a box of their own. */
export function rowsOf({ voiceAt, place }: OverlaySettings) {
    const above = voiceAt?.[1] ?? { top: 0, middle: 0.5, bottom: 1 }[place] ?? 0;
    return { gridTemplateRows: `${above}fr auto ${1 - above}fr` };
}

export function notesBox({ notesAt }: OverlaySettings, left: boolean, screen: Size): Box {
    const size = { w: 392, h: 84 };
    return notesAt ? placed(size, notesAt, screen) : { x: left ? 4 : screen.w - size.w - 4, y: 2, ...size };
}

/** The place of a box whose corner was dragged to x and y: its shares of the room that it leaves free. */
export function placeOf({ x, y, w, h }: Box, screen: Size): Place {
    const share = (at: number, room: number) => Math.min(1, Math.max(0, at / Math.max(1, room)));
    return [share(x, screen.w - w), share(y, screen.h - h)];
}

function placed({ w, h }: Size, [across, down]: Place, screen: Size): Box {
    return { x: Math.round(across * Math.max(0, screen.w - w)), y: Math.round(down * Math.max(0, screen.h - h)), w, h };
}
