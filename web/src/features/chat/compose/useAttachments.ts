// The files of the message being written. Each is sealed and uploaded as soon as it is attached.

import { computed, ref } from "vue";
import { invoke, type ChatFile, type PickedFile } from "@/bridge";
import { errorText, tellError } from "@/store";

const MOST_FILES = 5;
const LARGEST_PASTED = 12 * 1024 * 1024;

export interface Attachment {
    key: number;
    name: string;
    size: number;
    /** Once it is uploaded. */
    file: ChatFile | null;
}

export function useAttachments() {
    const attachments = ref<Attachment[]>([]);
    let attached = 0;

    async function add(name: string, size: number, upload: () => Promise<ChatFile>) {
        if (attachments.value.length >= MOST_FILES) return tellError(`A message takes ${MOST_FILES} files at most.`);
        const key = ++attached;
        attachments.value.push({ key, name, size, file: null });
        const own = () => attachments.value.find((one) => one.key === key); // none: removed meanwhile
        try {
            const file = await upload();
            Object.assign(own() ?? {}, { file, name: file.name });
        } catch (failure) {
            if (own()) tellError(`${name}: ${failure === "rejected:404" ? "That file is no longer there." : errorText(failure)}`);
            remove(key);
        }
    }

    function attach(files: PickedFile[]) {
        for (const { token, name, size } of files) void add(name, size, () => invoke("chat_upload", { token }));
    }

    function paste(picture: File) {
        if (picture.size > LARGEST_PASTED) return tellError("Only pictures can be pasted, up to 12 MB.");
        void add("Picture", picture.size, async () => invoke("chat_upload_bytes", { data: await base64Of(picture) }));
    }

    function remove(key: number) {
        attachments.value = attachments.value.filter((one) => one.key !== key);
    }

    return { attachments, uploading: computed(() => attachments.value.some(({ file }) => !file)), attach, paste, remove };
}

function base64Of(file: File) {
    return new Promise<string>((resolve, reject) => {
        const reader = new FileReader();
        reader.onload = () => resolve(String(reader.result).split(",")[1] ?? "");
        reader.onerror = () => reject("said:That file could not be read.");
        reader.readAsDataURL(file);
    });
}
