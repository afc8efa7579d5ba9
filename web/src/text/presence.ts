// What a friend is doing, in words.

import type { FriendMember } from "@/bridge";
import { timeAgo } from "./durations";

const ACTIVITIES = new Map([
    ["VOICE", "In a voice channel"],
    ["SHARING", "Sharing a screen"],
]);

export function isOnline({ status }: FriendMember) {
    return status === "PLAYING" || status === "ONLINE";
}

export function presenceLine(member: FriendMember) {
    const { status, game, activity, lastOnline } = member;
    if (status === "PLAYING") return game ? `Playing ${game.title}` : "Playing";
    if (isOnline(member)) return ACTIVITIES.get(activity ?? "") ?? "Online";
    return lastOnline ? `Online ${timeAgo(lastOnline)}` : "Offline";
}
