const small = { sizes: [[420, 380]] };

export const pictures = [
    { name: "rate", address: "?window=rate", ...small },
    {
        name: "rate-rated",
        address: "?window=rate",
        ...small,
        show: (page) => page.getByRole("slider").click({ position: { x: 170, y: 10 } }),
    },
    { name: "rate-long", address: "?window=rate&demo=huge", ...small },
];
