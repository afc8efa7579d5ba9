// A signed-in Pexlo, and Chromium with the service's page that plays a TV.

import { join } from "node:path";

import puppeteer from "puppeteer-core";

import { startService } from "../../service/service.mjs";
import { start, until } from "../driver.mjs";

export async function startHost(desk, env) {
    const service = await startService();
    const pexlo = await start({ desk, service, pc: desk.folder, env });
    const main = await pexlo.window("main");
    const status = (wanted = () => true) =>
        until(async () => {
            const now = await main.invoke("link_status");
            return wanted(now) && now;
        }, `a status with ${wanted}`);
    const signIn = () => pexlo.signIn("mira");
    // The page asks the service for the port.
    async function listening() {
        const { port } = await status(({ running }) => running);
        const isTold = ({ body, status }) => body.port === port && status === 204;
        await until(() => service.peer.requests("PUT A/app/link/host").some(isTold), "the registration");
        return port;
    }
    return { service, pexlo, main, status, signIn, listening, stop: () => pexlo.stop().finally(() => service.stop()) };
}

export function startBrowser(desk) {
    return puppeteer.launch({
        executablePath: "/usr/bin/chromium",
        timeout: 120_000,
        userDataDir: join(desk.folder, "viewer"),
        env: desk.env,
        args: [
            "--no-sandbox",
            "--disable-gpu",
            "--ignore-certificate-errors",
            "--autoplay-policy=no-user-gesture-required",
            "--allow-loopback-in-peer-connection",
        ],
    });
}

/** What the viewer shows now, made small, and the size that it came in. */
export const pictureOf = (page) =>
    page.evaluate(() => {
        const video = document.querySelector("video");
        const canvas = new OffscreenCanvas(96, 64).getContext("2d");
        const at = Date.now();
        canvas.drawImage(video, 0, 0, 96, 64);
        return { at, size: `${video.videoWidth}x${video.videoHeight}`, pixels: [...canvas.getImageData(0, 0, 96, 64).data] };
    });

/** The last fifth of a second that the viewer heard. */
export const soundOf = (page) =>
    page.evaluate(() => {
        if (!viewer.ear) {
            const context = new AudioContext({ sampleRate: 48000 });
            viewer.ear = new AnalyserNode(context, { fftSize: 8192 });
            (viewer.heard = context.createMediaStreamSource(viewer.audio.srcObject)).connect(viewer.ear);
        }
        const samples = new Float32Array(8192);
        viewer.ear.getFloatTimeDomainData(samples);
        return [...samples].map((sample) => sample * 32768);
    });
