import type { DemoAnswers } from "./index";
import { app, demoState, emit } from "./world";

export const programAnswers: DemoAnswers = {
    app_state: () => app,
    settings_set({ settings }) {
        app.settings = { ...app.settings, ...settings };
        emit("app:changed");
        return app.settings;
    },
    desktop_lacks: () => false,
    take_open_request: () => null,
    community_take_open: () => null,
    community_take_invite: () => null,
    premium_overview: () => ({
        active: demoState === "full",
        plan: "PLUS",
        until: "2027-06-01T00:00:00Z",
        source: null,
        plans: [],
    }),
    open_on_pexlo: () => null,
    notification_style_set: () => null,
    notification_test: () => null,
    window_control: () => null,
    window_show: () => null,
    window_keep_alive: () => null,
    "plugin:window|start_dragging": () => null,
    "plugin:window|start_resize_dragging": () => null,
    "plugin:window|toggle_maximize": () => null,
    "plugin:webview|set_webview_zoom": () => null,
    update_check: () => null,
    update_install: () => null,
    unpair() {
        Object.assign(app, { paired: false, profile: null });
        emit("app:changed");
        return null;
    },
    keybinds_set: ({ bindings }) => bindings.map((binding) => ({ ...binding, error: null })),
};
