import type { LoadedSlot, SlotRequest } from "./loadSlot";

// One fetch may take longer than a beat, and would keep the page's own thread busy all the time.
const WORKERS = 4;

/** Hands on the slots of notices in their order. While all workers are busy, only the newest notice waits. */
export function slotLoader(
    { address, header }: { address: string; header: number },
    take: (slot: LoadedSlot, sequence: number) => void,
) {
    const workers = Array.from({ length: WORKERS }, () => new Worker(new URL("./loadSlot.worker.ts", import.meta.url)));
    const idle = [...workers];
    let waiting: { slot: number; sequence: number } | null = null;
    let before = Promise.resolve();

    function load(notice: { slot: number; sequence: number }) {
        const worker = idle.pop();
        waiting = worker ? null : notice;
        if (!worker) return;
        const loading = new Promise<LoadedSlot | null>((resolve) => {
            worker.onmessage = ({ data }) => {
                resolve(data);
                idle.push(worker);
                if (waiting) load(waiting);
            };
        });
        worker.postMessage({ address: address + notice.slot, header } satisfies SlotRequest);
        before = before
            .then(() => loading)
            .then((slot) => void (slot && take(slot, notice.sequence))) // of a lost one the next tells, by its number
            .catch(() => {});
    }

    return { load, stop: () => workers.forEach((worker) => worker.terminate()) };
}
