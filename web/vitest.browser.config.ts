import { defineConfig } from "vitest/config";
import base from "./vite.config";

// Tests of the built page in the program's engine, beside what they test: *.browser.test.ts.
export default defineConfig({
    ...base,
    test: { include: ["src/**/*.browser.test.ts"], testTimeout: 300_000, hookTimeout: 300_000, maxWorkers: 3, minWorkers: 1 },
});
