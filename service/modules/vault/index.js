// Stands in for the service's page of the password vault: enough to try its commands by hand.
(() => {
    const { h, onActivated, onBeforeUnmount, reactive, ref, watch } = window.Vue;
    const { call, components, explain, on, say } = window.__pexlo;
    const { Button, EmptyState, FormDialog, IconButton, Page, TextField } = components;

    const status = ref(null);
    const rows = ref([]);
    const query = ref("");
    const complain = (failure) => say(explain(failure), true);

    async function read() {
        status.value = await call("vault_status");
        rows.value = status.value.unlocked ? await call("vault_list", { query: query.value }) : [];
    }
    const refresh = () => read().catch(complain);
    watch(query, refresh);
    on("vault:locked", refresh);

    const model = (holder, key) => ({ modelValue: holder[key], "onUpdate:modelValue": (text) => (holder[key] = text) });

    const Door = {
        setup() {
            const form = reactive({ password: "", again: "", problem: null, busy: false });

            async function open(event) {
                event.preventDefault();
                const { exists } = status.value;
                form.problem = !exists && form.password !== form.again ? "The two are not the same." : null;
                if (form.problem || form.busy) return;
                form.busy = true;
                await call(exists ? "vault_unlock" : "vault_create", { password: form.password })
                    .then(read)
                    .catch((failure) => (form.problem = explain(failure)));
                form.busy = false;
            }

            return () => {
                const { exists } = status.value;
                const field = (key, label, problem) => h(TextField, { label, type: "password", problem, ...model(form, key) });
                return [
                    h(EmptyState, {
                        icon: exists ? "lock" : "key-round",
                        title: exists ? "Your vault is locked" : "Make your vault",
                        text: exists ? "" : "Choose a master password. Nobody can reset it for you.",
                    }),
                    h("form", { class: "vault-form vault-door", onSubmit: open }, [
                        field("password", "Master password", exists ? form.problem : null),
                        !exists && field("again", "Once more", form.problem),
                        h(Button, { type: "submit", look: "primary", busy: form.busy, disabled: !form.password }, () =>
                            exists ? "Unlock" : "Create",
                        ),
                    ]),
                ];
            };
        },
    };

    const NewLogin = {
        emits: ["close"],
        setup(_, { emit }) {
            const entry = reactive({ id: "", title: "", url: "", username: "", password: "", totp: "" });
            const field = (key, label, more) => h(TextField, { label, ...model(entry, key), ...more });
            const known = async () => (await call("vault_list", { query: "" })).map(({ id }) => id);
            async function save() {
                const before = await known();
                await call("vault_save", { entry: { ...entry } }).catch(async (failure) => {
                    // What could not be written stays in the vault for the next try. That one, corrected or not, means it.
                    entry.id ||= (await known()).find((id) => !before.includes(id)) ?? "";
                    throw failure;
                });
                emit("close");
                await refresh();
            }
            return () =>
                h(
                    FormDialog,
                    { title: "New login", action: "Save", ready: !!entry.title.trim(), save, onClose: () => emit("close") },
                    ({ problem }) =>
                        h("div", { class: "vault-form" }, [
                            field("title", "Name", { autofocus: true }),
                            field("url", "Site"),
                            field("username", "User name"),
                            field("password", "Password", { type: "password" }),
                            field("totp", "Two-factor secret, if it has one", { problem }),
                        ]),
                );
        },
    };

    // Shown until it runs out, and asked for only by a press: asking keeps the vault from locking itself.
    const Code = {
        props: ["id"],
        setup(props) {
            const shown = ref(null);
            const ticking = setInterval(() => shown.value && --shown.value.remaining < 1 && (shown.value = null), 1000);
            onBeforeUnmount(() => clearInterval(ticking));
            const show = () => call("vault_totp", { id: props.id }).then((code) => (shown.value = code), complain);
            return () =>
                shown.value
                    ? h("output", { class: "vault-code" }, [h("b", shown.value.code), h("small", `${shown.value.remaining} s`)])
                    : h(Button, { look: "quiet", size: "small", onClick: show }, () => "Show code");
        },
    };

    const copy = (id) => call("vault_copy", { id, field: "password" }).then(() => say("Copied for 20 seconds."), complain);

    const login = ({ id, title, username, url, hasTotp }) =>
        h("li", { key: id }, [
            h("span", { class: "vault-words" }, [
                h("b", { class: "one-line" }, title),
                h("small", { class: "one-line" }, [username, url].filter(Boolean).join(" · ")),
            ]),
            hasTotp && h(Code, { id }),
            h(IconButton, { of: "copy", label: "Copy the password", onClick: () => copy(id) }),
        ]);

    function logins() {
        if (!status.value.entries)
            return h(EmptyState, {
                icon: "key-round",
                title: "No logins yet",
                text: "What you add stays on this PC, encrypted.",
            });
        return h("div", { class: "vault-form" }, [
            h(TextField, {
                label: "Search",
                placeholder: "Search",
                quiet: true,
                icon: "search",
                clearable: true,
                ...model(query, "value"),
            }),
            rows.value.length
                ? h("ul", { class: "vault-list" }, rows.value.map(login))
                : h(EmptyState, { icon: "search", title: "No login fits that" }),
        ]);
    }

    const Vault = {
        setup() {
            const adding = ref(false);
            refresh();
            onActivated(refresh);
            const actions = () => [
                h(Button, { icon: "lock", onClick: () => call("vault_lock").catch(complain) }, () => "Lock"),
                h(Button, { icon: "plus", look: "primary", onClick: () => (adding.value = true) }, () => "New login"),
            ];
            const unlocked = () => [logins(), adding.value && h(NewLogin, { onClose: () => (adding.value = false) })];
            return () =>
                h(
                    Page,
                    { title: "Vault", narrow: true },
                    status.value?.unlocked ? { actions, default: unlocked } : () => status.value && h(Door),
                );
        },
    };

    window.PexloModule_vault = { Page: Vault };
})();
