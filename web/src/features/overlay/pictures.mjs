const panel = (state, sizes = [[1600, 900]]) => ({ name: `overlay-${state}`, address: `?window=overlay&demo=${state}`, sizes });

export const pictures = [
    panel("full", [
        [1920, 1080],
        [1280, 720],
    ]),
    ...["empty", "loading", "offline", "huge"].map((state) => panel(state)),
    { ...panel("full"), name: "overlay-arrange", show: (page) => page.getByRole("button", { name: "Arrange" }).click() },
    { name: "overlay-voice", address: "?window=overlay-voice&demo=huge", sizes: [[236, 474]], transparent: true },
];
