// What the add-ons get of the sounds: one function for each.

import { SOUNDS } from "./settings";

export const members = {
    sounds: Object.fromEntries(SOUNDS.map(({ id }) => [id, async () => (await import("./sounds")).playSound(id)])),
};
