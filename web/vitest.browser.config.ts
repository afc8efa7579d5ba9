import { defineConfig, mergeConfig } from "vitest/config";
import base from "./vite.config";

// Tests of the built page in Chromium, beside what they test: *.browser.test.ts.
export default mergeConfig(
    base,
    defineConfig({ test: { include: ["src/**/*.browser.test.ts"], exclude: ["node_modules/**"], testTimeout: 30_000 } }),
);
