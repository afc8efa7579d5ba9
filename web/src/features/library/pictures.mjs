export const pictures = [
    { name: "library" },
    { name: "library-empty", address: "?demo=empty" },
    { name: "library-loading", address: "?demo=loading" },
    { name: "library-offline", address: "?demo=offline" },
    { name: "library-failed", address: "?demo=failed" },
    { name: "library-huge", address: "?demo=huge" },
];
