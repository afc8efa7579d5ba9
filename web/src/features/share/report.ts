import type { CaptureReport } from "./messages";

const FRESH = 3000;
let newest: { report: CaptureReport; at: number } | null = null;

/** The statistics of this window's share; none when nothing has come for three seconds. */
export function captureReport() {
    return newest && performance.now() - newest.at <= FRESH ? newest.report : null;
}

export function keepReport(report: CaptureReport | null) {
    newest = report && { report, at: performance.now() };
}
