const sizes = [
    [880, 560],
    [600, 420],
];

export const pictures = [
    { name: "call-ringing", address: "?window=call&u=kora&rings=1", sizes },
    { name: "call-calling", address: "?window=call&u=kora&start=voice", sizes },
    { name: "call-no-name", address: "?window=call&u=x", sizes },
];
