// The search field stands in the title bar, and what it finds in a view of its own.

import { ref } from "vue";

/** What the keyboard is to do with the first result as soon as there is one. */
export const askedOfFirst = ref<"open" | "focus" | null>(null);
