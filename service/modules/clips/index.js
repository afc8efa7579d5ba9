// Stands in for the service's page of the clips: enough to switch the recorder on, and to list, play and cut.
(() => {
    const { h, onUnmounted, reactive, ref } = window.Vue;
    const { call, components, explain, on, say } = window.__pexlo;
    const { Button, Dialog, EmptyState, Failed, Icon, Page, Skeleton, Slider, Switch } = components;

    const atOnce = 48;

    const listen = (event, handler) => onUnmounted(on(event, handler));
    const complain = (failure) => say(explain(failure), true);
    const inSeconds = (time) => `${time.toFixed(1)} s`;

    const Recorder = {
        setup() {
            const state = ref(null);
            const read = () => call("clips_recorder_state").then((now) => (state.value = now), complain);
            const ask = (command, args) => call(command, args).catch(complain).then(read);
            read();
            listen("clips:recorder", read);

            function standing({ installed, settings, recording, error, clipKeyError, shotKeyError }) {
                if (!installed) return "It needs the video encoder first.";
                if (!settings.enabled) return "Off.";
                const keys = `${settings.clipKey} saves the last ${settings.seconds} seconds, ${settings.shotKey} a screenshot.`;
                return error ?? clipKeyError ?? shotKeyError ?? (recording ? `Recording. ${keys}` : "Getting ready…");
            }
            const controls = ({ installed, installing, recording, settings }) =>
                installed
                    ? [
                          h(Button, { icon: "camera", onClick: () => ask("clips_screenshot_now") }, () => "Screenshot"),
                          h(
                              Button,
                              { icon: "video", disabled: !recording, onClick: () => ask("clips_clip_now") },
                              () => "Clip now",
                          ),
                          h(Switch, {
                              label: "Record",
                              modelValue: settings.enabled,
                              "onUpdate:modelValue": (enabled) =>
                                  ask("clips_recorder_settings", { settings: { ...settings, enabled } }),
                          }),
                      ]
                    : [
                          h(
                              Button,
                              { icon: "download", busy: installing, onClick: () => ask("clips_recorder_install") },
                              () => "Download",
                          ),
                      ];

            return () =>
                h("section", { class: "clips-recorder" }, [
                    h("div", [
                        h("h3", "Recorder"),
                        h("p", state.value ? standing(state.value) : h(Skeleton, { width: "12rem" })),
                    ]),
                    state.value && controls(state.value),
                ]);
        },
    };

    const Card = {
        props: ["clip"],
        setup({ clip }) {
            const picture = ref(null);
            call("clips_thumb", { id: clip.id }).then(
                (address) => (picture.value = address),
                () => {}, // its sign stays
            );
            const when = new Date(clip.takenAt).toLocaleString([], { dateStyle: "medium", timeStyle: "short" });
            return () =>
                h("button", { type: "button", class: "clips-card", title: clip.name }, [
                    h("span", { class: "clips-picture" }, [
                        picture.value && h("img", { src: picture.value, alt: "" }),
                        h(Icon, { of: clip.kind === "video" ? "play" : "image" }),
                    ]),
                    h("strong", clip.name),
                    h("small", `${clip.game || "Desktop"} · ${when}`),
                ]);
        },
    };

    const Player = {
        props: ["clip"],
        emits: ["close", "cut"],
        setup({ clip }, { emit }) {
            const shown = reactive({ address: null, problem: null, length: 0, start: 0, end: 0, cutting: false, done: 0 });
            const video = ref(null);
            listen("clips:progress", ({ id, fraction }) => id === clip.id && (shown.done = fraction));
            const percent = () => `${Math.round(shown.done * 100)} %`;

            async function open() {
                const { id } = clip.playable ? clip : await call("clips_make_playable", { id: clip.id });
                if (clip.kind === "video")
                    shown.end = shown.length = (await call("clips_editor_open", { id: clip.id })).probe.duration;
                shown.address = await call("clips_url", { id });
            }
            open().catch((failure) => (shown.problem = explain(failure)));

            async function cut() {
                Object.assign(shown, { cutting: true, done: 0 });
                await call("clips_export", { id: clip.id, request: { start: shown.start, end: shown.end, target: "save" } }).then(
                    ({ name }) => emit("cut", name),
                    complain,
                );
                shown.cutting = false;
            }

            const edge = (key, label) => [
                h("span", label),
                h(Slider, {
                    label,
                    max: Math.ceil(shown.length * 10) / 10,
                    step: 0.1,
                    format: inSeconds,
                    modelValue: shown[key],
                    "onUpdate:modelValue": (time) => (video.value.currentTime = shown[key] = time),
                }),
            ];
            function content() {
                if (shown.problem) return h("p", shown.problem);
                if (!shown.address)
                    return h("p", { class: "clips-picture" }, clip.playable ? "" : `Making it playable: ${percent()}`);
                if (clip.kind === "image") return h("img", { class: "clips-shown", src: shown.address, alt: clip.name });
                return [
                    h("video", { ref: video, class: "clips-shown", src: shown.address, controls: true, autoplay: true }),
                    h("div", { class: "clips-edges" }, [edge("start", "From"), edge("end", "To")]),
                ];
            }
            const action = () =>
                h(Button, { look: "primary", icon: "scissors", busy: shown.cutting, onClick: cut }, () =>
                    shown.cutting ? percent() : "Save this part",
                );

            return () =>
                h(
                    Dialog,
                    { title: clip.name, size: "wide", onClose: () => emit("close") },
                    { default: content, actions: shown.length ? action : undefined },
                );
        },
    };

    const ClipsPage = {
        setup() {
            const [clips, problem, opened, count] = [ref(null), ref(null), ref(null), ref(atOnce)];
            const read = () =>
                call("clips_list").then(
                    (all) => ([clips.value, problem.value] = [Object.freeze(all), null]),
                    (failure) => (problem.value = explain(failure)),
                );
            read();
            listen("clips:new", read);

            function onCut(name) {
                opened.value = null;
                say(`Saved as ${name}.`);
                read();
            }
            function list() {
                if (problem.value)
                    return h(Failed, { title: "The clips could not be listed", problem: problem.value, onAgain: read });
                if (!clips.value) return h(Skeleton, { height: "10rem" });
                if (!clips.value.length)
                    return h(EmptyState, {
                        icon: "clapperboard",
                        title: "No clips yet",
                        text: "Switch the recorder on, and press its key when something good has happened.",
                    });
                const card = (clip) => h(Card, { key: clip.id, clip, onClick: () => (opened.value = clip) });
                return [
                    h("div", { class: "clips-list" }, clips.value.slice(0, count.value).map(card)),
                    clips.value.length > count.value && h(Button, { onClick: () => (count.value += atOnce) }, () => "Show more"),
                ];
            }

            return () =>
                h(Page, { title: "Clips", about: "Clips and screenshots on this PC, other programs' too." }, () => [
                    h(Recorder),
                    list(),
                    opened.value && h(Player, { clip: opened.value, onClose: () => (opened.value = null), onCut }),
                ]);
        },
    };

    window.PexloModule_clips = { Page: ClipsPage };
})();
