// The notes of each release, newest first. An item begins with [new], [changed] or [removed]; a few words before a colon
// become its lead.

export interface Release {
    version: string;
    /** Year, month and day. */
    date: string;
    items: string[];
}

export const RELEASES: Release[] = [
    {
        version: "0.36.2",
        date: "2026-11-10",
        items: [
            "[new] One library: games from Steam, Epic Games, GOG, Ubisoft Connect, EA, Riot Games, Battle.net and Xbox stand on one shelf, with their hours and your ratings.",
            "[new] Play time counts itself: start a game as you always do, and Pexlo keeps the hours that you really played.",
            "[new] Friends: see who plays what, and write to them without leaving the game.",
            "[new] Messages and calls: end-to-end encrypted, and a call can show your screen.",
            "[new] Add-ons: servers, clips and a password vault come and go with one press.",
            "[new] Pexlo Link: show this PC on your TV or your phone.",
            "[new] No password on this PC: scan a code with your phone, or approve the PC in your browser.",
            "[new] Your look: four themes, colours of your own, and text in the size that suits your eyes.",
        ],
    },
];
