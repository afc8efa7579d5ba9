// What the whole service knows of a person: their friends, and how they stand in an answer.

/** People who follow each other. */
export const areFriends = (one, other) =>
    one !== other && one.follows.includes(other.username) && other.follows.includes(one.username);

export const friendsOf = (world, me) => world.accounts().filter((account) => areFriends(me, account));

export const personLine = (world, { username, displayName, face: own }) => ({
    username,
    displayName,
    avatarUrl: `${world.origin}/pictures/faces/${username}${own ? `?${own}` : ""}`,
});
