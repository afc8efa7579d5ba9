// What the camera's preferences ask of a camera and of the line.

import { watch } from "vue";
import { exactly, readDevices } from "./devices";
import { prefs } from "./index";

const SIZES = {
    sd: { width: 854, height: 480, bitrate: 700_000 },
    hd: { width: 1280, height: 720, bitrate: 1_600_000 },
    fhd: { width: 1920, height: 1080, bitrate: 3_000_000 },
};

// The constraints are wanted at once, so a chosen camera is looked up ahead.
watch(
    () => prefs.camera.device,
    (device) => device && readDevices(),
    { immediate: true },
);

export function cameraConstraints(): MediaStreamConstraints {
    const { device, size, fps } = prefs.camera;
    return {
        audio: false,
        video: {
            ...exactly("videoinput", device),
            width: { ideal: SIZES[size].width },
            height: { ideal: SIZES[size].height },
            frameRate: { ideal: fps },
        },
    };
}

/** In bits a second. */
export function cameraBitrate() {
    const { size, fps } = prefs.camera;
    return Math.round(SIZES[size].bitrate * (fps >= 60 ? 1.6 : fps <= 15 ? 0.7 : 1));
}
