// Emotes are sent as their names between colons, and drawn from their provider's pictures. A name that is not here stays text.

import { siteUrl } from "@/text/pictures";

const TWITCH = {
    Kappa: 25,
    LUL: 425618,
    PogChamp: 305954156,
    "4Head": 354,
    DansGame: 33,
    FailFish: 360,
    Kreygasm: 41,
    ResidentSleeper: 245,
    SMOrc: 52,
    SwiftRage: 34,
    WutFace: 28087,
    TriHard: 120232,
    BabyRage: 22639,
    NotLikeThis: 58765,
    OpieOP: 100590,
    Keepo: 1902,
    KappaPride: 55338,
    FrankerZ: 65,
    VoHiYo: 81274,
    cmonBruh: 84608,
    TwitchLit: 166263,
    Squid1: 191762,
};

const FRANKERFACEZ = {
    OMEGALUL: 128054,
    Pog: 210748,
    PepeHands: 231552,
    widepeepoHappy: 270930,
    LULW: 139407,
    Pepega: 243789,
    KEKW: 381875,
    monkaW: 214681,
    "5Head": 239504,
    POGGERS: 214129,
};

const emotesOf = (provider: string, ids: Record<string, number>, pictureOf: (id: number) => string) =>
    Object.entries(ids).map(([name, id]) => ({ name, provider, picture: pictureOf(id) }));

export const EMOTES = [
    ...emotesOf("Twitch", TWITCH, (id) => `https://static-cdn.jtvnw.net/emoticons/v2/${id}/default/dark/2.0`),
    ...emotesOf("FrankerFaceZ", FRANKERFACEZ, (id) => `https://cdn.frankerfacez.com/emote/${id}/2`),
];

const byName = new Map(EMOTES.map((emote) => [emote.name, emote]));

export const emoteNamed = (name: string) => byName.get(name);

export const serverEmojiPicture = (code: string) => siteUrl(`/api/v1/desktop/app/community/public/emoji/${code}?v=2`)!;
