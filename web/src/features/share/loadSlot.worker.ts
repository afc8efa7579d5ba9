import { loadSlot } from "./loadSlot";

onmessage = async ({ data }) => {
    const slot = await loadSlot(data).catch(() => null); // one that makes no frame costs that picture
    postMessage(slot, { transfer: slot?.frame ? [slot.frame] : [] });
};
