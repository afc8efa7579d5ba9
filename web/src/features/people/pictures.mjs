export const pictures = [
    { name: "person", address: "?open=@mika" },
    { name: "person-resting", address: "?open=@theo" },
    { name: "person-stranger", address: "?open=@nightowl_77" },
    { name: "person-me", address: "?open=@robin" },
    { name: "person-long", address: "?demo=huge&open=@mika0" },
    { name: "person-gone", address: "?open=@nobody" },
    { name: "person-offline", address: "?demo=offline&open=@mika" },
    { name: "person-loading", address: "?demo=loading&open=@mika" },
];
