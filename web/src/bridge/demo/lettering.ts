// Lettering for the demonstration's covers: strokes instead of a font, since a picture cannot use the page's fonts.

const HEIGHT = 12;

const LETTERS: Record<string, [width: number, strokes: string]> = {
    A: [8, "M0 12V3L3 0H5L8 3V12M0 7.5H8"],
    B: [8, "M0 0H6L7.5 1.5V4.5L6 6H0M6 6L8 7.8V10.2L6.2 12H0V0"],
    C: [8, "M8 0H2.5L0 2.5V9.5L2.5 12H8"],
    D: [8, "M0 0H5.5L8 2.5V9.5L5.5 12H0Z"],
    E: [7.5, "M7.5 0H0V12H7.5M0 6H6.5"],
    F: [7.5, "M7.5 0H0V12M0 6H6.5"],
    G: [8, "M8 0H2.5L0 2.5V9.5L2.5 12H8V6.5H5"],
    H: [8, "M0 0V12M8 0V12M0 6H8"],
    I: [0, "M0 0V12"],
    J: [6, "M6 0V9.5L3.5 12H0"],
    K: [8, "M0 0V12M7.5 0L0 6.5M2.2 4.8L8 12"],
    L: [7, "M0 0V12H7"],
    M: [10, "M0 12V0L5 6L10 0V12"],
    N: [8, "M0 12V0L8 12V0"],
    O: [8, "M2.5 0H5.5L8 2.5V9.5L5.5 12H2.5L0 9.5V2.5Z"],
    P: [8, "M0 12V0H5.5L8 2V5L5.5 7H0"],
    Q: [8, "M2.5 0H5.5L8 2.5V9.5L5.5 12H2.5L0 9.5V2.5ZM5 8.5L8.5 12.5"],
    R: [8, "M0 12V0H5.5L8 2V5L5.5 7H0M4 7L8 12"],
    S: [8, "M8 0H2L0 2V4L2 6H6L8 8V10L6 12H0"],
    T: [8, "M0 0H8M4 0V12"],
    U: [8, "M0 0V9.5L2.5 12H5.5L8 9.5V0"],
    V: [8, "M0 0L4 12L8 0"],
    W: [11, "M0 0L2.5 12L5.5 4L8.5 12L11 0"],
    X: [8, "M0 0L8 12M8 0L0 12"],
    Y: [8, "M0 0L4 6L8 0M4 6V12"],
    Z: [8, "M0 0H8L0 12H8"],
    "&": [8, "M8 12L1.5 3.5V1.5L3 0H5L6 1.5V3L0 8V10L2 12H4L8 7.5"],
};

interface Look {
    x: number;
    width: number;
    colour: string;
    /** The strokes' thickness, for letters 12 high. */
    weight: number;
    bottom?: number;
    top?: number;
}

/** A title as a block of lines, each as wide as the block, standing on "bottom" or hanging from "top". */
export function lettering(title: string, { x, width, colour, weight, bottom, top }: Look) {
    const gap = 3.2 + weight * 0.6;
    const lines = breakLines(title.toUpperCase()).map((text) => {
        let at = weight / 2;
        const strokes = [...text].map((letter) => {
            if (letter === " ") {
                at += 5;
                return "";
            }
            const [size, path] = LETTERS[letter] ?? [0, ""];
            const drawn = `<path d="${path}" transform="translate(${round(at)} ${weight / 2})"/>`;
            at += size + gap;
            return drawn;
        });
        const scale = Math.min(width / (at - gap + weight / 2), width / 34);
        return { drawn: strokes.join(""), scale, height: (HEIGHT + weight) * scale };
    });
    const space = width * 0.045;
    const height = lines.reduce((sum, line) => sum + line.height + space, -space);
    let y = top ?? (bottom ?? 0) - height;
    const drawn = lines.map((line) => {
        const group = `<g transform="translate(${round(x)} ${round(y)}) scale(${round(line.scale)})">${line.drawn}</g>`;
        y += line.height + space;
        return group;
    });
    return `<g fill="none" stroke="${colour}" stroke-width="${weight}" stroke-linejoin="miter">${drawn.join("")}</g>`;
}

// Short words join the next one, so that no line holds only "THE".
function breakLines(title: string) {
    const lines: string[] = [];
    for (const word of title.split(" ")) {
        const last = lines.at(-1);
        if (last !== undefined && (last.length <= 3 || word.length <= 1)) lines[lines.length - 1] = `${last} ${word}`;
        else lines.push(word);
    }
    return lines;
}

const round = (value: number) => Math.round(value * 100) / 100;
