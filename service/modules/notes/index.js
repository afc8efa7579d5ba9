// A page of notes, kept on this PC. The program's own page brings Vue.
(() => {
    const { h, ref, watch } = window.Vue;
    const place = "pexlo.notes";

    function kept() {
        try {
            const notes = JSON.parse(localStorage.getItem(place));
            return Array.isArray(notes)
                ? notes.filter((note) => typeof note?.title === "string" && typeof note?.text === "string")
                : [];
        } catch {
            return [];
        }
    }

    const notes = ref(kept());
    watch(notes, (now) => localStorage.setItem(place, JSON.stringify(now)), { deep: true });

    const field = (note, key, tag, label, more) =>
        h(tag, {
            class: `notes-${key}`,
            value: note[key],
            placeholder: label,
            "aria-label": label,
            ...more,
            onInput: (event) => {
                note[key] = event.target.value;
            },
        });

    const Page = {
        setup: () => () =>
            h("section", { class: "notes" }, [
                h("header", [
                    h("h1", "Notes"),
                    h(
                        "button",
                        { type: "button", onClick: () => notes.value.unshift({ id: Date.now(), title: "", text: "" }) },
                        "New note",
                    ),
                ]),
                notes.value.length === 0 && h("p", { class: "notes-none" }, "Nothing written down yet."),
                h(
                    "ul",
                    notes.value.map((note) =>
                        h("li", { key: note.id }, [
                            field(note, "title", "input", "Game or place", { maxlength: 80 }),
                            field(note, "text", "textarea", "What to remember", { rows: 4 }),
                            h(
                                "button",
                                {
                                    type: "button",
                                    class: "notes-remove",
                                    onClick: () => {
                                        notes.value = notes.value.filter((one) => one !== note);
                                    },
                                },
                                "Remove",
                            ),
                        ]),
                    ),
                ),
            ]),
    };

    window.PexloModule_notes = { Page, badge: () => 0 };
})();
