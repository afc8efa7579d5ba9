// What the name of a share's quality stands for: "hd30", "fhd60", "qhd30"…

export function frameRateOf(quality: string) {
    return ["hd60", "fhd60", "qhd60"].includes(quality) ? 60 : quality === "sharp" ? 15 : 30;
}

export function linesOf(quality: string) {
    return ["qhd30", "qhd60"].includes(quality) ? 1440 : ["smooth", "hd30", "hd60"].includes(quality) ? 720 : 1080;
}

/** What each of so many viewers gets at most: bits and pictures a second. */
export function limitsOf(quality: string, viewers = 1) {
    const [lines, rate, count] = [linesOf(quality), frameRateOf(quality), Math.max(1, viewers)];
    const [quick, normal] = lines >= 1440 ? [12e6, 8e6] : lines >= 1080 ? [8e6, 5e6] : [4e6, 2.5e6];
    const stream = rate >= 60 ? quick : normal;
    return {
        maxBitrate: Math.max(2.5e6, Math.min(stream, (1.4 * stream) / count)),
        maxFramerate: Math.max(15, Math.min(rate, Math.floor(120 / count))),
    };
}
