import vue from "@vitejs/plugin-vue";
import { createReadStream } from "node:fs";
import { fileURLToPath } from "node:url";
import type { Plugin } from "vite";
import { defineConfig } from "vitest/config";

export default defineConfig({
    base: "./",
    plugins: [vue(), stylesInside(), localModules()],
    resolve: { alias: { "@": fileURLToPath(new URL("./src", import.meta.url)) } },
    server: { host: "127.0.0.1", port: 1420, strictPort: true },
    build: {
        target: "chrome102",
        // The content policy takes fonts and scripts from the page's own files only.
        assetsInlineLimit: 0,
        // The program's page scheme does not know fetch, which the polyfill would use.
        modulePreload: { polyfill: false },
        rollupOptions: { output: { manualChunks: chunkOf } },
    },
    test: {
        include: ["src/**/*.test.ts"],
        exclude: ["src/**/*.browser.test.ts"],
        setupFiles: "tests/setup.ts",
        testTimeout: 60_000,
    },
});

// Every file costs a start some milliseconds: what all views share comes in two, what the main window begins with in a
// third, and the rest with the view that needs it.
function chunkOf(id: string) {
    if (id.includes("/node_modules/")) return "libraries";
    if (/\/src\/features\/(frame|library)\/(?!views)/.test(id)) return "home";
    return /\/src\/(bridge(?!\/demo)|kit|prefs|start|store|text)\//.test(id) ? "page" : undefined;
}

// The shared styles stand in index.html itself, so that the first picture waits for nothing. Views ask for them once
// more; the disabled link tells them that they are there. The fonts that every page begins with are asked for at once.
function stylesInside(): Plugin {
    return {
        name: "styles-inside",
        apply: "build",
        transformIndexHtml: {
            order: "post",
            handler: (html, { bundle }) => {
                const fonts = Object.keys(bundle!).filter((file) => /-latin-wght-normal.*\.woff2$/.test(file));
                const asked = fonts.map(
                    (file) => `<link rel="preload" href="./${file}" as="font" type="font/woff2" crossorigin />`,
                );
                const early = html.replace("<script", [...asked, "<script"].join("\n    "));
                return early.replace(/<link rel="stylesheet"([^>]*) href="\.\/(assets\/[^"]+)">/g, (_, rest, file) => {
                    const styles = bundle![file];
                    const text = styles?.type === "asset" ? String(styles.source).replaceAll("url(./", "url(./assets/") : "";
                    return `<style>${text}</style>\n    <link rel="stylesheet"${rest} href="./${file}" disabled>`;
                });
            },
        },
    };
}

// In a plain browser the add-ons are those of the local service, straight from their folders.
function localModules(): Plugin {
    return {
        name: "local-modules",
        configureServer(server) {
            server.middlewares.use("/__modules__", (request, response, next) => {
                const [, file, kind] = request.url?.match(/^(\/[a-z0-9]+\/index\.(js|css))\?/) ?? [];
                if (!file) return next();
                response.setHeader("Content-Type", kind === "js" ? "text/javascript" : "text/css");
                createReadStream(new URL(`../service/modules${file}`, import.meta.url))
                    .on("error", () => response.writeHead(404).end())
                    .pipe(response);
            });
        },
    };
}
