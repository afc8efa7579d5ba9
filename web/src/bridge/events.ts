import type {
    CallSignal,
    ChatMessage,
    EpicImportStatus,
    InstallProgress,
    LinkFlow,
    LinkHostStatus,
    OverlaySettings,
    PickedFile,
    SetupProgress,
    VoiceShown,
} from "./records";

/** The events that the native side sends to pages, with what each carries. */
export interface Events {
    "app:changed": null;
    "call:accepted": string;
    "call:active": { username: string; active: boolean };
    "call:declined": string;
    "call:ringing-ended": string;
    "call:signal": CallSignal;
    "call:wanted": string;
    "chat:drag": boolean;
    "chat:dropped": PickedFile[];
    "clip-toast:update": null;
    "clips:install": InstallProgress;
    "clips:recorder": null;
    "community:drag": boolean;
    "community:dropped": PickedFile[];
    "community:events": { events: unknown[]; reset: boolean };
    "community:invite": null;
    "community:open": null;
    "e2e:changed": null;
    "epic:state": EpicImportStatus;
    "friends:changed": null;
    keybind: string;
    "library:changed": null;
    "link:asked": LinkFlow;
    "link:changed": LinkFlow;
    "link:problem": unknown;
    "link:state": LinkHostStatus;
    "message-toast:update": null;
    "messages:changed": null;
    "messages:missed": null;
    "messages:new": ChatMessage[];
    "messages:typing": string[];
    "module:progress": { id: string; received: number; total: number };
    "module:seen": boolean;
    "modules:changed": null;
    "open:game": null;
    "overlay:open": null;
    "overlay:settings": OverlaySettings;
    "overlay:voice": VoiceShown | null;
    /** With what went wrong, where that is known. */
    "pairing:expired": string | null;
    "setup:progress": SetupProgress;
    "share:ended": null;
    "shop:finished": { app: string; error: string | null };
    "shop:open": { app: string };
    "shop:progress": { app: string; stage: string; done: number; total: number };
    "update:changed": null;
    "vault:locked": null;
}
