import { addressKey } from "@/bridge";
import type { DemoAnswers } from "@/bridge/demo";
import { app } from "@/bridge/demo/world";

// "&update=ready": a new version waits to be installed.
if (addressKey("update") === "ready") Object.assign(app.update, { state: "ready", version: "0.37.0" });

export const answers: DemoAnswers = {
    update_install: () => new Promise<null>(() => {}),
};
