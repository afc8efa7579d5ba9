// What add-ons get of the chat. Each component is loaded when it is first drawn.

import { defineAsyncComponent } from "vue";
import { setServerEmojis } from "./content/serverEmoji";

export const components = {
    DirectChat: defineAsyncComponent(() => import("./DirectChat.vue")),
    EmojiPicker: defineAsyncComponent(() => import("./compose/EmojiPicker.vue")),
    GamePicker: defineAsyncComponent(() => import("./compose/GamePicker.vue")),
    GameMessage: defineAsyncComponent(() => import("./content/GameMessage.vue")),
    InviteCard: defineAsyncComponent(() => import("./content/InviteCard.vue")),
    LinkEmbed: defineAsyncComponent(() => import("./content/LinkEmbed.vue")),
    RichText: defineAsyncComponent(() => import("./content/RichText.vue")),
    VoiceInviteCard: defineAsyncComponent(() => import("./content/VoiceInviteCard.vue")),
};

export const members = {
    setServerEmojis,
    /** Where a file of a channel is served, opened. */
    fileUrl: (id: string) => `http://pexlo-cfile.localhost/${id}`,
};
