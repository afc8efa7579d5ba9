// What somebody likes, worked out from how they rate and how long they play.

import { riskWords, traitWords } from "../demonstration/games.mjs";
import { gameLine, gameOf } from "./games.mjs";
import { friendsOf, personLine } from "../people/persons.mjs";

const needed = 5;

export const taste = {
    "GET W/users/me/dna": mine,
    "GET W/users/me/dna/friends": friends,
    "GET W/users/me/dna/picks": picks,
    "GET W/users/{name}/dna/match": match,
    "GET W/games/{slug}/dna": game,
};

/**
 * How much each trait and risk moves this person, from -1 to 1: the mean opinion of the games that have it,
 * against the mean opinion of all. Hours count where no rating was given.
 */
function tasteOf(world, account) {
    const opinions = Object.entries(account.shelf).flatMap(([slug, { rating, minutes }]) => {
        const value = rating ?? (minutes >= 600 ? 7.5 : null);
        return value === null ? [] : [{ game: gameOf(world, slug), value, rated: rating !== null }];
    });
    const mean = average(opinions.map(({ value }) => value));
    const pull = (words, kind) =>
        Object.keys(words).flatMap((key) => {
            const having = opinions.filter((opinion) => opinion.game[kind].includes(key));
            // Two games say little, ten say a lot.
            const strength = ((average(having.map(({ value }) => value)) - mean) / 3) * (having.length / (having.length + 2));
            return having.length < 2 ? [] : [{ key, strength: Math.max(-1, Math.min(1, strength)), having }];
        });
    return {
        ready: opinions.length >= needed,
        opinions,
        mean,
        traits: pull(traitWords, "traits"),
        risks: pull(riskWords, "risks"),
    };
}

const average = (values) => (values.length ? values.reduce((sum, value) => sum + value, 0) / values.length : 0);
const strongest = (list) => [...list].sort((a, b) => Math.abs(b.strength) - Math.abs(a.strength));
const named = (key) => ({ key, group: traitWords[key][0], words: traitWords[key][1] });

function mine({ world, me }) {
    const { ready, opinions, mean, traits, risks } = tasteOf(world, me);
    const trait = ({ key, strength, having }) => ({
        ...named(key),
        strength: Math.abs(strength),
        games: having
            .sort((a, b) => (b.value - a.value) * Math.sign(strength))
            .slice(0, 3)
            .map((opinion) => gameLine(world, opinion.game)),
    });
    const risk = (one) => riskLine(one, mean);
    return {
        state: ready ? "READY" : "BUILDING",
        games: opinions.length,
        needed,
        goFor: ready
            ? strongest(traits.filter(({ strength }) => strength > 0.05))
                  .slice(0, 6)
                  .map(trait)
            : [],
        steerAround: ready
            ? strongest(traits.filter(({ strength }) => strength < -0.05))
                  .slice(0, 4)
                  .map(trait)
            : [],
        putsYouOff: ready
            ? strongest(risks.filter(({ strength }) => strength < -0.05))
                  .slice(0, 3)
                  .map(risk)
            : [],
        fineWith: ready
            ? strongest(risks.filter(({ strength }) => strength >= -0.05))
                  .slice(0, 3)
                  .map(risk)
            : [],
        rateNext: Object.entries(me.shelf)
            .filter(([, { rating, minutes }]) => !rating && minutes > 60)
            .sort(([, a], [, b]) => b.minutes - a.minutes)
            .slice(0, 6)
            .map(([slug]) => gameLine(world, gameOf(world, slug))),
        fromHours: opinions.filter(({ rated }) => !rated).length,
    };
}

/** Of so many games with this risk, how many were still liked. */
function riskLine({ key, having }, mean) {
    const notForYou = having.filter(({ value }) => value < mean).length;
    return { key, words: riskWords[key], of: having.length, notForYou, forYou: having.length - notForYou };
}

function game({ world, me, path }) {
    const asked = gameOf(world, path.slug);
    const person = tasteOf(world, me);
    return {
        state: "READY",
        traits: asked.traits.map((key, place) => ({ ...named(key), much: place === 0, strength: 1 - place * 0.2 })),
        risks: asked.risks.map((key) => ({ key, words: riskWords[key], strength: 0.6 })),
        fit: fitOf(person, asked, standingsFor(world, person)),
    };
}

/** How this game stands among all for somebody of this taste. */
function fitOf(person, asked, standings) {
    if (!person.ready) return { state: "BUILDING", level: null, percentile: null, because: [], against: [], careful: [] };
    const percentile = Math.round(standings.get(worthOf(person, asked)) * 100);
    const its = person.traits.filter(({ key }) => asked.traits.includes(key));
    return {
        state: "READY",
        level: levelOf(percentile),
        percentile,
        because: strongest(its.filter(({ strength }) => strength > 0)).map(({ key }) => named(key)),
        against: strongest(its.filter(({ strength }) => strength < 0)).map(({ key }) => named(key)),
        careful: person.risks
            .filter(({ key, strength }) => asked.risks.includes(key) && strength < -0.05)
            .map((risk) => riskLine(risk, person.mean)),
    };
}

/** For each worth that a game can have for this person, the share of the catalogue that is worth no more. */
function standingsFor(world, person) {
    const worths = Object.values(world.state.games)
        .map((one) => worthOf(person, one))
        .sort((a, b) => a - b);
    return new Map(worths.map((worth, place) => [worth, (place + 1) / worths.length]));
}

const worthOf = (person, { traits, risks }) =>
    [...person.traits.filter(({ key }) => traits.includes(key)), ...person.risks.filter(({ key }) => risks.includes(key))].reduce(
        (sum, { strength }) => sum + strength,
        0,
    );

const levelOf = (percent) => (percent >= 85 ? "GREAT" : percent >= 60 ? "GOOD" : percent >= 35 ? "FAIR" : "LOW");

function picks({ world, me }) {
    const person = tasteOf(world, me);
    if (!person.ready) return { state: "BUILDING", fromLibrary: [], discover: [] };
    const standings = standingsFor(world, person);
    const all = Object.values(world.state.games)
        .map((one) => ({ one, place: me.shelf[one.slug], fit: fitOf(person, one, standings) }))
        .filter(({ fit }) => fit.because.length > 0)
        .sort((a, b) => b.fit.percentile - a.fit.percentile);
    const pick = ({ one, place, fit }) => ({
        ...gameLine(world, one),
        level: fit.level,
        percentile: fit.percentile,
        because: fit.because,
        shelf: place?.status ?? null,
        hiddenGem: world.accounts().filter(({ shelf }) => Object.hasOwn(shelf, one.slug)).length <= 3,
    });
    return {
        state: "READY",
        fromLibrary: all
            .filter(({ place }) => place && place.minutes < 120)
            .slice(0, 12)
            .map(pick),
        discover: all
            .filter(({ place }) => !place)
            .slice(0, 12)
            .map(pick),
    };
}

function friends({ world, me }) {
    const mineNow = tasteOf(world, me);
    if (!mineNow.ready) return { state: "BUILDING", friends: [] };
    const compared = friendsOf(world, me)
        .map((account) => ({ account, theirs: tasteOf(world, account) }))
        .filter(({ theirs }) => theirs.ready)
        .map(({ account, theirs }) => {
            const similarity = similarityOf(mineNow, theirs);
            return {
                ...personLine(world, account),
                level: levelOf(similarity * 100),
                similarity,
                shared: bothGoFor(mineNow, theirs)[0]?.words ?? null,
            };
        });
    return { state: "READY", friends: compared.sort((a, b) => b.similarity - a.similarity) };
}

function match({ world, me, path }) {
    const account = world.account(path.name);
    const [yours, theirs] = [tasteOf(world, me), tasteOf(world, account)];
    if (!yours.ready || !theirs.ready) {
        return {
            state: yours.ready ? "THEIRS_BUILDING" : "BUILDING",
            level: null,
            similarity: null,
            bothGoFor: [],
            differ: [],
            playTogether: [],
        };
    }
    const similarity = similarityOf(yours, theirs);
    const differ = yours.traits.flatMap(({ key, strength }) => {
        const other = theirs.traits.find((trait) => trait.key === key);
        return other && Math.sign(other.strength) !== Math.sign(strength)
            ? [{ ...named(key), youMore: strength > other.strength, gap: Math.abs(strength - other.strength) }]
            : [];
    });
    return {
        state: "READY",
        level: levelOf(similarity * 100),
        similarity,
        bothGoFor: bothGoFor(yours, theirs).map(({ having, ...trait }) => ({
            ...trait,
            games: having.slice(0, 3).map((opinion) => gameLine(world, opinion.game)),
        })),
        differ: differ
            .sort((a, b) => b.gap - a.gap)
            .slice(0, 4)
            .map(({ gap, ...difference }) => difference),
        playTogether: Object.values(world.state.games)
            .filter(({ slug, traits }) => traits.includes("together") && (me.shelf[slug] || account.shelf[slug]))
            .map((one) => ({
                ...gameLine(world, one),
                coop: true,
                yourShelf: me.shelf[one.slug]?.status ?? null,
                theirShelf: account.shelf[one.slug]?.status ?? null,
            }))
            .sort((a, b) => Boolean(b.yourShelf && b.theirShelf) - Boolean(a.yourShelf && a.theirShelf))
            .slice(0, 8),
    };
}

const bothGoFor = (yours, theirs) =>
    strongest(
        yours.traits.flatMap(({ key, strength, having }) => {
            const other = theirs.traits.find((trait) => trait.key === key);
            return strength > 0 && other?.strength > 0
                ? [{ ...named(key), strength: Math.min(strength, other.strength), having }]
                : [];
        }),
    );

/** From 0, opposite tastes, to 1, the same. */
function similarityOf(yours, theirs) {
    const strengths = (person) =>
        Object.keys(traitWords).map((key) => person.traits.find((trait) => trait.key === key)?.strength ?? 0);
    const [a, b] = [strengths(yours), strengths(theirs)];
    const size = (list) => Math.hypot(...list) || 1;
    return (1 + a.reduce((sum, value, place) => sum + value * b[place], 0) / size(a) / size(b)) / 2;
}
