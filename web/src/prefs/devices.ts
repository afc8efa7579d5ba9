// The microphones, speakers and cameras. A choice is kept by the device's name: the engine gives each page ids of its own,
// which mean nothing in another window or after the next start.

import { shallowRef } from "vue";

const NAMELESS: Record<MediaDeviceKind, string> = { audioinput: "Microphone", audiooutput: "Speaker", videoinput: "Camera" };

const known = shallowRef<MediaDeviceInfo[]>([]);

/** Looks what is plugged in, now and after each change. */
export async function readDevices() {
    navigator.mediaDevices?.addEventListener("devicechange", readDevices);
    known.value = (await navigator.mediaDevices?.enumerateDevices().catch(() => [])) ?? [];
}

/** The ids of those that were seen last, by their names. Two of the same make are numbered. */
export function devicesOf(kind: MediaDeviceKind) {
    const ids = new Map<string, string>();
    for (const device of known.value) {
        if (device.kind !== kind || !device.deviceId || device.deviceId === "default") continue;
        const label = device.label || NAMELESS[kind];
        let name = label;
        for (let number = 2; ids.has(name); number++) name = `${label} (${number})`;
        ids.set(name, device.deviceId);
    }
    return ids;
}

/** Asks for this device and no other, so that one that is not plugged in is refused. No name: the system's own. */
export function exactly(kind: MediaDeviceKind, name: string) {
    return name ? { deviceId: { exact: devicesOf(kind).get(name) ?? "unplugged" } } : {};
}

/** For a menu: the system's own, the devices, and a chosen one that is not plugged in. */
export function deviceChoices(kind: MediaDeviceKind, chosen: string) {
    const found = devicesOf(kind);
    return [
        { value: "", label: "Like the system" },
        ...[...found.keys()].map((name) => ({ value: name, label: name })),
        ...(chosen && !found.has(chosen) ? [{ value: chosen, label: "Not plugged in" }] : []),
    ];
}
