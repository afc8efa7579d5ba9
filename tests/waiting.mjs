// How tests wait: for what they need, never for a time.

export const patience = 120_000; // of what never comes; a busy machine needs some

// Asks again until there is an answer.
export async function until(question, what = "what was awaited") {
    const end = Date.now() + patience;
    for (;;) {
        const answer = await question();
        if (answer) return answer;
        if (Date.now() > end) throw new Error(`Waited ${patience / 1000} s for ${what}.`);
        await new Promise((resolve) => setTimeout(resolve, 20));
    }
}

export function within(promise, what) {
    let timer;
    const late = new Promise((_, reject) => {
        timer = setTimeout(() => reject(new Error(`Waited ${patience / 1000} s for ${what}.`)), patience);
    });
    return Promise.race([promise, late]).finally(() => clearTimeout(timer));
}
