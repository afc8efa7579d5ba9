// What comes on a share's channel "frames", and what lies in a slot; docs/sharing.md has the layouts.

export interface CaptureReport {
    pictures: number;
    lateMs: number;
    workMs: number;
    lateBeats: number;
    encoded: boolean;
    width: number;
    height: number;
}

export type PictureMessage =
    | { kind: "slots"; address: string; header: number }
    | { kind: "notice"; slot: number; sequence: number }
    | { kind: "jpeg"; bytes: ArrayBuffer };

const NOTICE = 0x50534631; // "PSF1"
const REPORT = 0x50534632; // "PSF2"

export function readMessage(message: string | ArrayBuffer): PictureMessage | { kind: "report"; report: CaptureReport } | null {
    if (typeof message === "string") {
        const { kind, address, header } = JSON.parse(message);
        return kind === "pexlo-share" ? { kind: "slots", address, header } : null;
    }
    const length = message.byteLength;
    if (length < 4) return null;
    const view = new DataView(message);
    const number = (i: number) => view.getUint32(4 + i * 4, true);
    if (view.getUint16(0) === 0xffd8) return { kind: "jpeg", bytes: message };
    if (view.getUint32(0) === NOTICE && length >= 12) return { kind: "notice", slot: number(0), sequence: number(1) };
    if (view.getUint32(0) !== REPORT || length < 20) return null;
    const later = (i: number) => (length >= 32 ? number(i) : 0);
    const report = {
        pictures: number(0),
        lateMs: number(1),
        workMs: number(2),
        lateBeats: number(3),
        encoded: later(4) === 1,
        width: later(5),
        height: later(6),
    };
    return { kind: "report", report };
}

export interface Slot {
    format: "NV12" | "BGRX" | "H264";
    /** Of the picture that it holds, which may be a later one than the notice spoke of. */
    sequence: number;
    whole: boolean;
    width: number;
    height: number;
    bytes: Uint8Array<ArrayBuffer>;
    planes: { offset: number; stride: number }[];
    key: boolean;
    /** When it was captured, in microseconds. */
    time: number | null;
}

export function readSlot(content: ArrayBuffer | null, header: number): Slot | null {
    if (!content || header < 32 || content.byteLength < header) return null;
    const view = new DataView(content);
    const at = (offset: number) => view.getUint32(offset, true);
    const format = at(16) === 0 ? "NV12" : at(16) === 2 ? "H264" : "BGRX";
    const bytes = new Uint8Array(content, header);
    return {
        format,
        sequence: at(0),
        whole: at(0) === at(4) && (format !== "H264" || at(20) <= bytes.length),
        width: at(8),
        height: at(12),
        bytes: format === "H264" ? bytes.subarray(0, at(20)) : bytes,
        planes: [{ offset: 0, stride: at(20) }, ...(format === "NV12" ? [{ offset: at(28), stride: at(24) }] : [])],
        key: at(24) === 1,
        time: header >= 40 ? at(32) + at(36) * 2 ** 32 : null,
    };
}
