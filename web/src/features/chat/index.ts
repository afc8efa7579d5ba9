// What other views and add-ons get of the chat. Each piece is loaded when it is first drawn.

import { defineAsyncComponent } from "vue";

export const chatComponents = {
    DirectChat: defineAsyncComponent(() => import("./DirectChat.vue")),
    EmojiPicker: defineAsyncComponent(() => import("./compose/EmojiPicker.vue")),
    GamePicker: defineAsyncComponent(() => import("./compose/GamePicker.vue")),
    GameMessage: defineAsyncComponent(() => import("./content/GameMessage.vue")),
    InviteCard: defineAsyncComponent(() => import("./content/InviteCard.vue")),
    LinkEmbed: defineAsyncComponent(() => import("./content/LinkEmbed.vue")),
    RichText: defineAsyncComponent(() => import("./content/RichText.vue")),
    VoiceInviteCard: defineAsyncComponent(() => import("./content/VoiceInviteCard.vue")),
};

export { setServerEmojis } from "./content/serverEmoji";
