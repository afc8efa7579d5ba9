import { invoke, type LinkPreview } from "@/bridge";
import { tellFailure } from "@/store";

const MOST_PREVIEWS = 200;

const previews = new Map<string, Promise<LinkPreview | null>>();

/** In the person's browser: nothing foreign ever loads in Pexlo's own windows. */
export function openLink(url: string) {
    invoke("chat_open_link", { url }).catch((failure) =>
        tellFailure(failure === "rejected:400" ? "said:That link cannot be opened." : failure),
    );
}

export function previewOf(url: string) {
    let preview = previews.get(url);
    if (preview) return preview;
    preview = invoke("link_preview", { url }).catch(() => {
        previews.delete(url);
        return null;
    });
    previews.set(url, preview);
    if (previews.size > MOST_PREVIEWS) previews.delete(previews.keys().next().value!);
    return preview;
}
