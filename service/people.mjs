export const people = {
    "GET A/profile": ({ world, me }) => ({
        username: me.username, displayName: me.displayName, avatarUrl: null, rated: 0, library: 0, followers: 0,
    }),
    "GET A/app/setup": ({ device }) => ({ you: device.id }),
};
