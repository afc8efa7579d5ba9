// An update is over in a moment; its screen takes long enough to be read.

/** The percentage to show after `elapsed` ms, `passed` of them since the last look. `reported` is null once it is done. */
export function nextShown(shown: number, elapsed: number, passed: number, reported: number | null) {
    const part = Math.min(1, elapsed / 5500);
    const eased = 100 * (part < 0.5 ? 2 * part ** 2 : 1 - (2 - 2 * part) ** 2 / 2);
    const goal = Math.min(eased, reported === null ? 100 : Math.min(96, reported));
    return Math.max(shown, shown + (goal - shown) * (1 - Math.exp(-passed / 160)));
}

export function stepText(shown: number, version: string) {
    if (shown < 14) return "Closing Pexlo";
    if (shown < 78) return `Installing version ${version}`;
    return shown < 94 ? "Updating the shortcuts" : "Almost there";
}
