// What a failed command says to the user.

const SENTENCES: [pattern: RegExp, sentence: string | ((text: string) => string)][] = [
    [/said:\s*\S/, (text) => text.slice(text.indexOf("said:") + "said:".length).trim()],
    [/epic:/, epicText],
    [/rejected:410/, "That file has expired. Pexlo keeps files for 3 days."],
    [/rejected:41[35]/, "That file is too big to show here. Save it instead."],
    [/offline/, "Pexlo could not be reached. Check the connection."],
    [/unpaired/, "This PC is no longer linked to your Pexlo account."],
    [/rejected:40[45]/, "Pexlo has not been updated for this yet. It works as soon as the server update is out."],
    [/rejected:429/, "Too many requests for a moment. Try again in a few seconds."],
    [/not allowed/i, "This part of Pexlo may not do that yet. It works after the next update."],
];

export function errorText(failure: unknown) {
    const text = failure instanceof Error ? failure.message : String(failure);
    const [, sentence] = SENTENCES.find(([pattern]) => pattern.test(text)) ?? [];
    if (!sentence) return "Something went wrong on the server. Try again in a moment.";
    return typeof sentence === "string" ? sentence : sentence(text);
}

function epicText(text: string) {
    const known: Record<string, string> = {
        "epic:bad-code":
            "Epic did not accept that code. It works once, and only for a few minutes: sign in again and copy the new one.",
        "epic:offline": "Epic could not be reached. Check the connection and try again.",
        "epic:refused:429": "Epic asked for a pause. Try again in a few minutes.",
        "epic:busy": "A read of your Epic account is already running.",
        "epic:window": "The sign-in window could not be opened.",
        "epic:unexpected":
            "Epic answered in a way this program does not understand - it has probably changed something. Nothing was added.",
    };
    const [, sentence] = Object.entries(known).find(([code]) => text.includes(code)) ?? [];
    if (sentence) return sentence;
    const status = text.match(/epic:refused:(\d{3})/)?.[1];
    return `Epic refused the request${status ? ` (${status})` : ""}. Sign in again and copy a new code; if it keeps happening, Epic may have changed something.`;
}
