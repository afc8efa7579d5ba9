// Files of messages. They are opened by the native side, and stay in memory until somebody saves them.

import { ref } from "vue";
import { invoke, type ChatFile } from "@/bridge";
import { tell, tellFailure } from "@/store";

const MIB = 1024 * 1024;

const VIEWERS = [
    { name: "picture", shows: ({ image }: ChatFile) => image, most: 12 * MIB, command: "chat_file_preview" },
    { name: "video", shows: ({ type }: ChatFile) => type.startsWith("video/"), most: 40 * MIB, command: "chat_file_media" },
    {
        name: "text",
        shows: ({ type }: ChatFile) => type.startsWith("text/") || type === "application/json",
        most: MIB / 2,
        command: "chat_file_text",
    },
] as const;

const find = (file: ChatFile) => VIEWERS.find(({ shows, most }) => !file.expired && shows(file) && file.size <= most);

/** How the file can be shown here; null when it can only be saved. */
export const viewerFor = (file: ChatFile) => find(file)?.name ?? null;

/** A text, or a picture or a video as an address. */
export const contentOf = (file: ChatFile) => invoke(find(file)!.command, { id: file.id });

const MOST_PICTURES = 24;
const pictures = new Map<string, Promise<string>>();

/** As much of a picture as its tile shows. */
export function smallPictureOf(file: ChatFile) {
    const picture = pictures.get(file.id) ?? contentOf(file).then(small);
    pictures.set(file.id, picture);
    picture.catch(() => pictures.delete(file.id));
    if (pictures.size > MOST_PICTURES) pictures.delete(pictures.keys().next().value!);
    return picture;
}

let drawn: Promise<unknown> = Promise.resolve();

function small(picture: string) {
    // What moves goes on moving.
    if (picture.startsWith("data:image/gif") && picture.length < 4 * MIB) return picture;
    // One after the other: for a moment each takes four bytes a pixel.
    const next = drawn.then(() => shrink(picture));
    drawn = next.catch(() => {});
    return next;
}

function shrink(picture: string) {
    const worker = new Worker(new URL("./shrink.worker.ts", import.meta.url));
    return new Promise<string>((resolve, reject) => {
        worker.onmessage = ({ data }) => (data ? resolve(data) : reject("rejected:415"));
        worker.onerror = reject;
        worker.postMessage(picture);
    }).finally(() => worker.terminate());
}

export function useSaving(file: () => ChatFile) {
    const saving = ref(false);
    async function save() {
        const { id, name } = file();
        saving.value = true;
        try {
            tell(`Saved to Downloads as ${await invoke("chat_file_save", { id, name })}`);
        } catch (failure) {
            tellFailure(failure);
        }
        saving.value = false;
    }
    return { saving, save };
}
