// From the address of a slot to its picture.

import { readSlot, type Slot } from "./messages";

export const COLOURS: Record<string, VideoColorSpaceInit> = {
    NV12: { primaries: "bt709", transfer: "iec61966-2-1", matrix: "bt709", fullRange: false },
    BGRX: { primaries: "bt709", transfer: "iec61966-2-1", matrix: "rgb", fullRange: true },
};

export interface SlotRequest {
    address: string;
    header: number;
}

/** A raw picture is in `frame`, and no longer in `bytes`. */
export type LoadedSlot = Slot & { frame?: VideoFrame };

export async function loadSlot({ address, header }: SlotRequest): Promise<LoadedSlot | null> {
    const slot = readSlot(await fetchBytes(address), header);
    if (!slot || slot.format === "H264") return slot;
    const { format, width: codedWidth, height: codedHeight, planes: layout } = slot;
    const facts = { format, codedWidth, codedHeight, layout, timestamp: 0, colorSpace: COLOURS[format] };
    return { ...slot, bytes: new Uint8Array(), frame: slot.whole ? new VideoFrame(slot.bytes, facts) : undefined };
}

// The engine's fetch knows no schemes of the program's own.
function fetchBytes(address: string) {
    return new Promise<ArrayBuffer | null>((resolve) => {
        const request = new XMLHttpRequest();
        request.open("GET", address);
        request.responseType = "arraybuffer";
        request.onloadend = () => resolve(request.response);
        request.send();
    });
}
