// What games cost that talk to Pexlo: a request beside a bare echo, and memory when they stay or come and go.
import { readFileSync } from "node:fs";
import { connect } from "node:net";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { fileURLToPath } from "node:url";

import { startService } from "../../service/service.mjs";
import { press, seat } from "../callers.mjs";
import { until } from "../driver.mjs";
import { hello, openGame, requestOf, socketOf } from "../sdk_game.mjs";

export async function measure() {
    const service = await startService();
    const { pexlo, desk, leave } = await seat(service, "mira", { sound: false });
    try {
        const first = await openGame(pexlo);
        const reply = first.ask("CONNECT", hello("drumlin"));
        await press(await pexlo.window("sdk-consent"), "Allow");
        await reply;
        first.leave();

        const connecting = requestOf(1, "CONNECT", hello("drumlin"));
        // Again when Pexlo has not noticed yet that others have left.
        const session = () =>
            until(async () => {
                const socket = connect(socketOf(pexlo)).on("error", () => {});
                socket.write(connecting);
                return new Promise((resolve) => socket.once("data", () => resolve(socket)).once("close", () => resolve(null)));
            }, "a session");

        const timer = join(desk.folder, "round_trips");
        await desk.run("cc", ["-O2", "-o", timer, fileURLToPath(new URL("round_trips.c", import.meta.url))]);
        const frames = [connecting, requestOf(2, "SET_PRESENCE", `line: "Wave 3"`)].map((frame) => frame.toString("hex"));
        const [own, bare] = (await desk.run(timer, [socketOf(pexlo), ...frames])).split("\n").map(Number);

        const resident = () => readFileSync(`/proc/${pexlo.pid}/status`, "utf8").match(/^VmRSS:\s+(\d+)/m)[1];
        await wait(5000); // what the start and the window leave to do
        const before = resident();
        const silent = [];
        while (silent.length < 16) silent.push(await session());
        const withSilent = resident();
        for (const socket of silent) socket.destroy();
        for (let count = 0; count < 10_000; count++) (await session()).destroy();
        const note = `${own.toFixed(0)} µs beside ${bare.toFixed(0)} µs`;
        return [
            { name: "a game's request beside a bare echo", value: own / bare, unit: "times", limit: "3 times", note },
            { name: "memory with 16 silent games", value: withSilent / before, unit: "times", limit: "1.02 times" },
            { name: "memory after 10,000 games", value: resident() / before, unit: "times", limit: "1.02 times" },
        ];
    } finally {
        await leave();
        await service.stop();
    }
}
