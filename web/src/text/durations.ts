// How long and how long ago, in few words.

import { shallowRef } from "vue";

const MINUTE = 60_000;

const lastTick = shallowRef(Date.now());
setInterval(() => (lastTick.value = Date.now()), MINUTE / 3);

/** What is drawn with it is drawn again as time passes. */
export const passingTime = () => Math.max(lastTick.value, Date.now());

/** "Not yet", "42 min", "2 h 5 min", "100 h". */
export function playtime(minutes: number | null | undefined) {
    if (!minutes || minutes < 1) return "Not yet";
    const whole = Math.round(minutes);
    if (whole < 60) return `${whole} min`;
    const [hours, rest] = [Math.floor(whole / 60), whole % 60];
    return hours >= 100 || rest === 0 ? `${hours.toLocaleString()} h` : `${hours} h ${rest} min`;
}

/** "", "42 min", "1.5 h", "11 h". */
export function shortDuration(minutes: number | null | undefined) {
    if (!minutes || minutes < 1) return "";
    if (Math.round(minutes) < 60) return `${Math.round(minutes)} min`;
    const hours = minutes / 60;
    return `${hours < 10 ? Number(hours.toFixed(1)) : Math.round(hours).toLocaleString()} h`;
}

/** "", "42m", "11h". */
export function tinyDuration(minutes: number | null | undefined) {
    if (!minutes || minutes < 1) return "";
    const whole = Math.round(minutes);
    return whole < 60 ? `${whole}m` : `${Math.floor(whole / 60).toLocaleString()}h`;
}

/** "Never", "just now", "5 min ago", "3 h ago", "yesterday", "6 days ago", "4 Mar". */
export function timeAgo(time: string | number | Date | null | undefined, now = passingTime()) {
    if (time === null || time === undefined) return "Never";
    const date = new Date(time);
    const seconds = Math.max(0, Math.round((now - date.getTime()) / 1000));
    if (seconds < 45) return "just now";
    const minutes = Math.round(seconds / 60);
    if (minutes < 60) return `${minutes} min ago`;
    const hours = Math.round(minutes / 60);
    if (hours < 24) return `${hours} h ago`;
    const days = Math.round(hours / 24);
    if (days === 1) return "yesterday";
    if (days < 14) return `${days} days ago`;
    return date.toLocaleDateString(undefined, {
        day: "numeric",
        month: "short",
        ...(days > 300 && { year: "numeric" }),
    });
}

/** How long something has been going on: "just started", then its playtime. */
export function sessionAge(start: string | number | Date, now = passingTime()) {
    const minutes = Math.max(0, Math.round((now - new Date(start).getTime()) / MINUTE));
    return minutes < 1 ? "just started" : playtime(minutes);
}

/** "0:07", "12:05", "1:02:05". */
export function runningTime(seconds: number) {
    const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60];
    const twoDigits = (count: number) => String(count).padStart(2, "0");
    return `${hours ? `${hours}:${twoDigits(minutes)}` : minutes}:${twoDigits(Math.floor(seconds) % 60)}`;
}
