import type { CallSignal, ChatMessage, EpicImportStatus, LinkFlow, LinkHostStatus, PickedFile, SetupProgress } from "./records";

/** The events that the native side sends to pages, with what each carries. */
export interface Events {
    "app:changed": null;
    "call:accepted": unknown;
    "call:active": unknown;
    "call:declined": unknown;
    "call:ringing-ended": unknown;
    "call:signal": CallSignal;
    "chat:drag": unknown;
    "chat:dropped": PickedFile[];
    "clip-toast:update": null;
    "clips:install": unknown;
    "clips:recorder": unknown;
    "community:invite": null;
    "community:open": null;
    "e2e:changed": null;
    "epic:state": EpicImportStatus;
    "friends:changed": null;
    keybind: unknown;
    "library:changed": null;
    "link:asked": unknown;
    "link:changed": LinkFlow;
    "link:problem": unknown;
    "link:state": LinkHostStatus;
    "message-toast:update": null;
    "messages:changed": null;
    "messages:new": ChatMessage;
    "messages:typing": unknown;
    "module:progress": { id: string; received: number; total: number };
    "module:seen": boolean;
    "modules:changed": null;
    "open:game": null;
    "overlay:open": unknown;
    "overlay:settings": unknown;
    "overlay:voice": unknown;
    "pairing:expired": null;
    "ptt:down": unknown;
    "ptt:up": unknown;
    "setup:progress": SetupProgress;
    "share:ended": null;
    "shop:finished": unknown;
    "shop:open": unknown;
    "shop:progress": unknown;
    "update:changed": null;
    "vault:locked": null;
}
