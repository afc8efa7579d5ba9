// Stands in for the service's page of the communities: enough to read and write in a channel, send a file there, and
// answer who asks to write.
(() => {
    const { h, onActivated, onBeforeUnmount, onDeactivated, reactive, ref } = window.Vue;
    const { api, call, components, dmChats, dmDecide, dmUnread, explain, fileUrl, on, say } = window.__pexlo;
    const { Avatar, Button, Dialog, DirectChat, EmptyState, Failed, Icon, IconButton, InviteCard } = components;
    const { ListRow, RichText, Skeleton, TextField } = components;

    const ask = (method, path, body) => api("community", method, `/app/community/${path}`, body);
    const complain = (failure) => say(explain(failure), true);

    async function opened(channel, messages) {
        const sealed = messages.filter(({ body }) => body.startsWith("e2g1."));
        const items = sealed.map(({ id, body, author }) => ({ id, body, author: author.username }));
        const texts = items.length ? await call("e2e_group_open", { channel, kind: "msg", items }) : [];
        return messages.map((message) => {
            const { text, locked, unverified } = texts.find(({ id }) => id === message.id) ?? { text: message.body };
            const mark = !sealed.includes(message) ? "not encrypted" : unverified ? "sender not verified" : "";
            return { ...message, text, locked, mark };
        });
    }

    function fileOf({ id, name, type, expired }) {
        const save = () =>
            call("community_file_save", { id, name }).then((saved) => say(`Saved to Downloads as ${saved}`), complain);
        const hide = ({ target }) => (target.style.display = "none"); // what cannot be shown stays a name to save
        return h("div", { key: id, class: "community-file" }, [
            !expired && type.startsWith("image/") && h("img", { src: fileUrl(id), alt: name, onError: hide }),
            !expired && type.startsWith("video/") && h("video", { src: fileUrl(id), controls: true, preload: "metadata" }),
            h(Button, { size: "small", icon: "download", disabled: expired, onClick: save }, () => name),
        ]);
    }

    function rowOf({ id, author, createdAt, text, locked, mark, files }) {
        const time = new Date(createdAt).toLocaleTimeString(undefined, { hour: "2-digit", minute: "2-digit" });
        return h("li", { key: id }, [
            h(Avatar, { name: author.displayName, picture: author.avatarUrl, size: 34 }),
            h("div", { class: "selectable" }, [
                h("p", [h("b", author.displayName), h("small", mark ? `${time} · ${mark}` : time)]),
                locked ? h("small", "This message could not be decrypted.") : text && h(RichText, { text }),
                files.map(fileOf),
            ]),
        ]);
    }

    const Channel = {
        props: ["channel"],
        setup({ channel: { id: channel, name } }) {
            const state = reactive({ messages: null, problem: null, text: "", busy: false });
            let reference = crypto.randomUUID(); // the same until the message has arrived
            let reads = 0;
            let shown = true;

            async function read() {
                const number = ++reads;
                try {
                    // Also hands the channel's key to members who are without.
                    await call("e2e_group_sync", { channel });
                    const messages = await opened(channel, (await ask("GET", `channels/${channel}/messages`)).items);
                    if (number === reads) Object.assign(state, { messages, problem: null });
                } catch (failure) {
                    if (number === reads) state.problem = explain(failure);
                }
            }

            async function post(text, picked = []) {
                if (state.busy || !(text.trim() || picked.length)) return;
                state.busy = true;
                try {
                    const uploaded = await Promise.all(picked.map(({ token }) => call("community_upload", { token, channel })));
                    const body = await call("e2e_group_seal_message", { channel, text, reference });
                    await ask("POST", `channels/${channel}/messages`, {
                        body,
                        ref: reference,
                        files: uploaded.map(({ id }) => id),
                    });
                    reference = crypto.randomUUID();
                    if (state.text === text) state.text = "";
                    await read();
                } catch (failure) {
                    complain(failure);
                }
                state.busy = false;
            }
            const sendFiles = (picked) => picked.length && post("", picked);

            const stops = [
                on(
                    "community:events",
                    ({ events, reset }) => (reset || events.some((event) => event?.channel === channel)) && read(),
                ),
                on("community:dropped", (picked) => shown && sendFiles(picked)),
                on("e2e:changed", () => state.messages?.some(({ locked }) => locked) && read()),
            ];
            onActivated(() => (shown = true));
            onDeactivated(() => (shown = false));
            onBeforeUnmount(() => stops.forEach((stop) => stop()));
            read();

            const talk = () => {
                if (state.problem)
                    return h(Failed, { title: "The channel could not be read", problem: state.problem, onAgain: read });
                if (!state.messages) return h(Skeleton, { height: "3rem" });
                return state.messages.length
                    ? h("ol", state.messages.map(rowOf))
                    : h(EmptyState, {
                          icon: "hash",
                          title: "Nothing here yet",
                          text: "What you write is end-to-end encrypted. Files in channels are not.",
                      });
            };
            return () =>
                h("section", { class: "community-channel" }, [
                    h("h2", [h(Icon, { of: "hash" }), name]),
                    h("div", { class: "community-talk", role: "log", tabindex: 0, "aria-label": name }, talk()),
                    h("div", { class: "community-write" }, [
                        h(IconButton, {
                            of: "paperclip",
                            label: "Send files",
                            disabled: state.busy,
                            onClick: () => call("community_pick_files").then(sendFiles, complain),
                        }),
                        h(TextField, {
                            label: `Write in ${name}`,
                            placeholder: `Write in #${name}`,
                            quiet: true,
                            maxlength: 2000,
                            modelValue: state.text,
                            "onUpdate:modelValue": (text) => (state.text = text),
                            onKeydown: (event) => event.key === "Enter" && !event.isComposing && post(state.text),
                        }),
                        h(Button, { look: "primary", busy: state.busy, onClick: () => post(state.text) }, () => "Send"),
                    ]),
                ]);
        },
    };

    const Page = {
        setup() {
            const servers = ref([]);
            const problem = ref(null);
            const chosen = ref(null); // a channel's id or a user name
            const invitation = ref(null);
            const textChannels = ({ channels }) => channels.filter(({ kind }) => kind === "TEXT");

            async function read() {
                try {
                    servers.value = await ask("GET", "servers");
                    problem.value = null;
                } catch (failure) {
                    problem.value = explain(failure);
                }
            }

            // A note, a card or a link may have asked for a place. One that names only a server gets its first channel.
            async function takeRequests() {
                invitation.value = (await call("community_take_invite")) ?? invitation.value;
                const [server, channel] = (await call("community_take_open")) ?? [];
                await read();
                const channels = servers.value.filter(({ id }) => id === server).flatMap(textChannels);
                if (!channels.length) return;
                chosen.value = (channels.find(({ id }) => id === channel) ?? channels[0]).id;
                invitation.value = null;
            }

            // Pexlo's own page looks at a request first, to come here: it is taken only once this page is shown.
            let shown = true;
            const stops = [
                ...["community:open", "community:invite"].map((event) =>
                    on(event, () => shown && takeRequests().catch(complain)),
                ),
                on("community:events", ({ reset }) => reset && read()),
            ];
            onActivated(() => shown || ((shown = true), takeRequests().catch(complain)));
            onDeactivated(() => (shown = false));
            onBeforeUnmount(() => stops.forEach((stop) => stop()));
            takeRequests().catch(complain);

            const place = (key, title, line, picture) =>
                h(
                    ListRow,
                    { key, title, line, "aria-current": key === chosen.value, onClick: () => (chosen.value = key) },
                    { picture },
                );
            const channelRow = ({ id, name }) => place(id, name, undefined, () => h(Icon, { of: "hash" }));
            const chatRow = ({ with: { username, displayName, avatarUrl }, request, unread }) =>
                place(username, displayName, request ? "Wants to write to you" : unread ? `${unread} unread` : undefined, () =>
                    h(Avatar, { name: displayName, picture: avatarUrl, size: 26 }),
                );

            function chatWith({ with: { username, displayName }, request }) {
                const decide = (accept) => () => dmDecide(username, accept).catch(complain);
                return [
                    request &&
                        h("p", { class: "community-request" }, [
                            h("span", `${displayName} wants to write to you.`),
                            h(Button, { size: "small", onClick: decide(false) }, () => "Decline"),
                            h(Button, { size: "small", look: "primary", onClick: decide(true) }, () => "Accept"),
                        ]),
                    h(DirectChat, {
                        key: `${username} ${request}`,
                        username,
                        embedded: true,
                        closable: true,
                        onClose: () => (chosen.value = null),
                    }),
                ];
            }

            return () => {
                const channel = servers.value.flatMap(textChannels).find(({ id }) => id === chosen.value);
                const chat = dmChats().find((one) => one.with.username === chosen.value);
                return h("div", { class: "community" }, [
                    h("nav", { "aria-label": "Channels and chats" }, [
                        h("h1", "Servers"),
                        problem.value && h(Failed, { line: true, title: "Servers", problem: problem.value, onAgain: read }),
                        servers.value.map((server) => [h("h2", server.name), textChannels(server).map(channelRow)]),
                        dmChats().length > 0 && [h("h2", "Messages"), dmChats().map(chatRow)],
                    ]),
                    h("div", { class: "community-open" }, [
                        channel && h(Channel, { key: channel.id, channel }),
                        chat && chatWith(chat),
                        !channel && !chat && h(EmptyState, { icon: "messages-square", title: "Choose a channel or a chat" }),
                    ]),
                    invitation.value &&
                        h(Dialog, { title: "You are invited", onClose: () => (invitation.value = null) }, () =>
                            h(InviteCard, { key: invitation.value, code: invitation.value }),
                        ),
                ]);
            };
        },
    };

    window.PexloModule_community = { Page, badge: () => Object.values(dmUnread()).reduce((sum, count) => sum + count, 0) };
})();
