// What the add-ons get of the settings.

import { defineAsyncComponent } from "vue";
import { cameraBitrate, cameraConstraints } from "@/prefs/camera";
import { openSettings } from "./open";

export const members = { openSettings, camera: { constraints: cameraConstraints, bitrate: cameraBitrate } };

export const components = { UserSettings: defineAsyncComponent(() => import("./SettingsView.vue")) };
