// A page of notes, kept on this PC. It is also the example of an add-on: see docs/add-ons.md.
(() => {
    // A script cannot import. The program's page brings Vue, its controls, and what else an add-on may use.
    const { h, reactive, ref, watch } = window.Vue;
    const { components, say } = window.__pexlo;
    const { Button, Dialog, EmptyState, IconButton, Page, Switch, TextArea, TextField } = components;

    const place = "pexlo.notes";

    function kept() {
        try {
            const { notes, counted } = JSON.parse(localStorage.getItem(place));
            return {
                notes: notes.filter(({ title, text }) => typeof title === "string" && typeof text === "string"),
                counted: counted === true,
            };
        } catch {
            return { notes: [], counted: false };
        }
    }

    // Outside the page, so that the badge counts while another place is open.
    const state = reactive(kept());
    watch(state, () => {
        try {
            localStorage.setItem(place, JSON.stringify(state));
        } catch {
            say("There is no room left for your notes.", true);
        }
    });

    /** What v-model is in a template. */
    const model = (owner, key) => ({ modelValue: owner[key], "onUpdate:modelValue": (value) => (owner[key] = value) });

    const add = () => state.notes.unshift({ id: Date.now(), title: "", text: "" });

    const NotesPage = {
        setup() {
            const removing = ref(null);

            function remove(note) {
                state.notes = state.notes.filter(({ id }) => id !== note.id);
                removing.value = null;
            }
            const askFirst = (note) => (note.title || note.text ? (removing.value = note) : remove(note));

            const card = (note) =>
                h("li", { key: note.id }, [
                    h(TextField, { label: "Game or place", maxlength: 80, ...model(note, "title") }),
                    h(IconButton, { of: "trash-2", label: "Remove this note", onClick: () => askFirst(note) }),
                    h(TextArea, { class: "notes-text", label: "What to remember", rows: 4, ...model(note, "text") }),
                ]);

            const question = (note) =>
                h(
                    Dialog,
                    { title: "Remove this note?", onClose: () => (removing.value = null) },
                    {
                        default: () => h("p", "It cannot be brought back."),
                        actions: () => [
                            h(Button, { look: "quiet", onClick: () => (removing.value = null) }, () => "Keep it"),
                            h(Button, { look: "danger", onClick: () => remove(note) }, () => "Remove"),
                        ],
                    },
                );

            return () =>
                h(
                    Page,
                    { title: "Notes", about: "They stay on this PC." },
                    {
                        actions: () => h(Button, { look: "primary", icon: "plus", onClick: add }, () => "New note"),
                        default: () => [
                            state.notes.length
                                ? h("ul", { class: "notes-list" }, state.notes.map(card))
                                : h(EmptyState, {
                                      icon: "notebook-pen",
                                      title: "Nothing written down yet",
                                      text: "The code for the safe, the name of the ferryman: it all fits here.",
                                  }),
                            removing.value && question(removing.value),
                        ],
                    },
                );
        },
    };

    const label = "Show their number in the sidebar";
    const Settings = () => h("label", { class: "notes-setting" }, [label, h(Switch, { label, ...model(state, "counted") })]);

    window.PexloModule_notes = { Page: NotesPage, Settings, badge: () => (state.counted ? state.notes.length : 0) };
})();
