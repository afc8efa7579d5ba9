import vue from "@vitejs/plugin-vue";
import { fileURLToPath } from "node:url";
import { defineConfig } from "vitest/config";

export default defineConfig({
    base: "./",
    plugins: [vue()],
    resolve: { alias: { "@": fileURLToPath(new URL("./src", import.meta.url)) } },
    server: { host: "127.0.0.1", port: 1420, strictPort: true },
    build: {
        target: "chrome102",
        // The content policy takes fonts and scripts from the page's own files only.
        assetsInlineLimit: 0,
        // The program's page scheme does not know fetch, which the polyfill would use.
        modulePreload: { polyfill: false },
        chunkSizeWarningLimit: 900,
    },
    test: { include: ["src/**/*.test.ts"], exclude: ["src/**/*.browser.test.ts"] },
});
