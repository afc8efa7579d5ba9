const toast = (name, address, size, pause = 1200) => ({
    name: `toast-${name}`,
    address: `?window=${address}`,
    sizes: [size],
    transparent: true,
    show: (page) => page.waitForTimeout(pause),
});

export const pictures = [
    toast("friend", "toast", [460, 76], 2000),
    toast("message", "message-toast", [460, 150], 2500),
    toast("channel", "message-toast&channel=1", [460, 150], 2500),
    toast("clip", "clip-toast", [400, 104]),
    toast("clip-problem", "clip-toast&problem=1", [400, 104]),
    toast("call", "call-toast", [420, 192]),
    toast("link", "link-toast&name=Living%20room", [400, 104]),
    toast("tray", "tray-toast", [400, 104]),
];
