// Art made from a name must look the same every time, on every PC.

/** FNV-1a over the text's UTF-16 code units. */
export function fnv1a(text: string) {
    let hash = 2166136261;
    for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 16777619);
    return hash >>> 0;
}

/** The mulberry32 generator: numbers from 0 up to, but not including, 1. */
export function seededRandom(seed: number) {
    let state = seed;
    return () => {
        state = (state + 1831565813) | 0;
        let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
        mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
        return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296;
    };
}
