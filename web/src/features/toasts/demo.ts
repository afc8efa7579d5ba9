import type { DemoAnswers } from "@/bridge/demo";
import { heroOf } from "@/bridge/demo/art";
import { GAMES } from "@/bridge/demo/games";
import { PEOPLE } from "@/bridge/demo/people";

const { username, displayName, avatarUrl } = PEOPLE[0]!;
const asked = new URLSearchParams(location.search);

export const answers: DemoAnswers = {
    message_toast_payload: () => ({
        username,
        displayName,
        avatarUrl,
        text: "The fox lied AGAIN. Come help me cross the Old Growth? I brought two lanterns and no plan.",
        ...(asked.has("channel") && { community: { server: "s", channel: "c", place: "Thornwake Friends, #evenings" } }),
    }),
    message_toast_size: () => null,
    clip_toast_payload: () =>
        asked.has("problem")
            ? {
                  kind: "problem",
                  title: "No clip was saved",
                  detail: "The recorder was still starting. Try again in a few seconds.",
                  thumb: null,
              }
            : {
                  kind: "clip",
                  title: "Clip saved",
                  detail: "Thornwake · the last 45 seconds",
                  thumb: heroOf(GAMES.find(({ title }) => title === "Thornwake")!),
              },
    call_toast_payload: () => ({ callId: "c1", username, displayName, avatarUrl }),
    call_answer: () => null,
};
