import type { DemoAnswers } from "@/bridge/demo";

const asked = new URLSearchParams(location.search);
let locked = asked.has("locked");

export const answers: DemoAnswers = {
    vault_fill_card: () => ({
        launcher: asked.has("web") ? "signin.accounts.moorland-games.example" : "Steam",
        web: asked.has("web"),
        locked,
        choices: [
            { id: "1", title: asked.has("web") ? "GOG" : "Steam", username: "robin_ashdown" },
            { id: "2", title: "Steam, for the living room", username: "ashdown_family" },
        ].slice(0, asked.has("web") ? 1 : 2),
    }),
    async vault_unlock({ password }) {
        if (password !== "open") throw "said:That is not the master password.";
        locked = false;
        return null;
    },
    vault_fill_run: () => new Promise((resolve) => setTimeout(resolve, 1500, null)),
    vault_fill_close: () => null,
};
