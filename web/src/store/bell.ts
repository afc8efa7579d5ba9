// The service's notifications.

import { reactive } from "vue";
import { invoke, type ServiceNotification } from "@/bridge";
import { errorText } from "@/text/errors";
import { withMore } from "./answer";
import { tellFailure } from "./notices";

const quiet = () => ({
    items: [] as ServiceNotification[],
    unread: 0,
    page: 1,
    more: false,
    loading: false,
    loaded: false,
    problem: null as string | null,
});

export const bell = reactive(quiet());

export async function readUnreadCount() {
    try {
        bell.unread = (await invoke("notifications_unread")).unread ?? 0;
    } catch {
        // The next look comes within two minutes.
    }
}

/** Reads the first page, or the next one. */
export async function readNotifications(next = false) {
    bell.loading = true;
    try {
        const page = next ? bell.page + 1 : 1;
        const answer = await invoke("notifications_list", { page });
        bell.items = withMore(next ? bell.items : [], answer.items ?? []);
        Object.assign(bell, { page, more: answer.more, problem: null });
    } catch (failure) {
        bell.problem = errorText(failure);
    }
    Object.assign(bell, { loading: false, loaded: true });
}

export async function markRead(notification: ServiceNotification) {
    if (notification.readAt) return;
    notification.readAt = new Date().toISOString();
    bell.unread = Math.max(0, bell.unread - 1);
    try {
        await invoke("notification_read", { id: notification.id });
    } catch {
        notification.readAt = null;
        bell.unread++;
    }
}

export async function markAllRead() {
    const [unread, marked] = [bell.unread, bell.items.filter((item) => !item.readAt)];
    for (const item of marked) item.readAt = new Date().toISOString();
    bell.unread = 0;
    try {
        await invoke("notifications_read_all");
    } catch (failure) {
        for (const item of marked) item.readAt = null;
        bell.unread = unread;
        tellFailure(failure, "Could not mark them read.");
    }
}

export function forgetNotifications() {
    Object.assign(bell, quiet());
}
