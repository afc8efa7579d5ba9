// The microphones, speakers and cameras that the page may choose from.

import { onBeforeUnmount, shallowRef } from "vue";

const NAMES: Record<MediaDeviceKind, string> = { audioinput: "Microphone", audiooutput: "Speaker", videoinput: "Camera" };

export function useDevices() {
    const devices = shallowRef<MediaDeviceInfo[]>([]);

    async function read() {
        devices.value = (await navigator.mediaDevices?.enumerateDevices().catch(() => [])) ?? [];
    }
    void read();
    navigator.mediaDevices?.addEventListener("devicechange", read);
    onBeforeUnmount(() => navigator.mediaDevices?.removeEventListener("devicechange", read));

    /** Choices for a menu: the system's own, the devices, and a chosen one that is not plugged in. */
    function choices(kind: MediaDeviceKind, chosen: string) {
        const found = devices.value
            .filter((device) => device.kind === kind && device.deviceId && device.deviceId !== "default")
            .map(({ deviceId, label }, i) => ({ value: deviceId, label: label || `${NAMES[kind]} ${i + 1}` }));
        const missing =
            chosen && !found.some(({ value }) => value === chosen) ? [{ value: chosen, label: "Not plugged in" }] : [];
        return [{ value: "", label: "Like the system" }, ...found, ...missing];
    }

    return { choices, read };
}
