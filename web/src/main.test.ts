import { readFile } from "node:fs/promises";
import { createServer } from "vite";
import { expect, it } from "vitest";

it("opens under `npm run dev`", async () => {
    const server = await createServer({
        server: { middlewareMode: true, ws: false, watch: null },
        optimizeDeps: { noDiscovery: true }, // it would clear what a running one has made
        logLevel: "silent",
    });
    try {
        const page = await server.transformIndexHtml("/", await readFile("index.html", "utf8"));
        expect(page).toContain("/src/main.ts");
    } finally {
        await server.close();
    }
});
