// Where main.mjs leaves word of the service that it started, so that say.mjs finds it.

import { homedir } from "node:os";
import { join } from "node:path";

export const noticeFile = join(process.env.XDG_RUNTIME_DIR ?? homedir(), ".pexlo-service.json");
