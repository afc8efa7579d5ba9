// Which page of the settings is shown, for whoever leads there.

import { ref } from "vue";
import { go } from "@/store";

/** It stays when the user comes back to the settings. */
export const settingsPage = ref("account");

export function openSettings(page: string) {
    settingsPage.value = page;
    go("settings");
}
