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

const MOST_PICTURES = 24;
const pictures = new Map<string, Promise<string>>();

/** A text, or a picture or a video as an address. A picture's tile and its viewer share one download. */
export function contentOf(file: ChatFile) {
    const { name, command } = find(file)!;
    const content = pictures.get(file.id) ?? invoke(command, { id: file.id });
    if (name !== "picture") return content;
    pictures.set(file.id, content);
    content.catch(() => pictures.delete(file.id));
    if (pictures.size > MOST_PICTURES) pictures.delete(pictures.keys().next().value!);
    return content;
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
