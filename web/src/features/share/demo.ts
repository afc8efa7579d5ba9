import type { ShareSource } from "@/bridge";
import type { DemoAnswers } from "@/bridge/demo";
import { cover, demoState, games } from "@/bridge/demo/world";

const picture = (i: number) => (games[i] ? cover(games[i].slug) : null);
const plain = { app: "", browser: null, icon: null, thumb: null, width: 1920, height: 1080, primary: false };

const screens: ShareSource[] = [
    { ...plain, id: "m:1", kind: "screen", title: "Screen 1", thumb: picture(0), width: 2560, height: 1440, primary: true },
    { ...plain, id: "m:2", kind: "screen", title: "Screen 2", thumb: picture(1) },
];
const windows: Partial<ShareSource>[] = [
    { title: games[0]?.title, thumb: picture(0), icon: picture(0) },
    { title: "Patch notes - Chromium", browser: "chromium", thumb: picture(2), icon: picture(2) },
    { title: "Speedrun route - Brave", browser: "brave", icon: picture(3) },
    { title: "Terminal" },
];
const long = Array.from({ length: 24 }, (_, i) => ({
    title: "A title that goes on and on, as those of browsers and editors do - ".repeat(3),
    thumb: picture(i),
    icon: picture(i),
}));

export const answers: DemoAnswers = {
    share_sources() {
        if (demoState === "empty") return [];
        const all = demoState === "huge" ? long : windows;
        return [...screens, ...all.map((window, i) => ({ ...plain, id: `w:${i}`, kind: "window", title: "", ...window }))];
    },
    share_browser: ({ title }) => new Promise((resolve) => setTimeout(resolve, 2000, { id: "w:1", title, restarted: true })),
    share_start() {
        throw "said:The demonstration has no screen to share.";
    },
    share_stop: () => null,
    share_encoder: () => null,
};
