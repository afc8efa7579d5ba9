export const demonstration = () => ({
    last: 0,
    accounts: Object.fromEntries([["mira", "Mira Holm"], ["kora", "Kora Lind"]].map(([username, displayName]) => [username, { username, displayName, follows: [] }])),
    devices: [],
});
