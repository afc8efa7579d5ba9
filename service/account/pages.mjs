// The web pages that a person sees in a browser: typing a PC's code and approving it.

import { type } from "node:os";

export function codePage(visitor, { code = "", problem = null } = {}) {
    return frame(
        "Link a PC",
        `
        <h1>Link a PC</h1>
        <p>Type the code that Pexlo shows on your PC.</p>
        <form action="/link">
            <input class="code" name="code" value="${safe(code)}" aria-label="Code" placeholder="ABCD2345" maxlength="12"
                autocomplete="off" autocapitalize="characters" spellcheck="false" autofocus required>
            ${problem ? `<p class="problem" role="alert">${safe(problem)}</p>` : ""}
            ${accountChoice(visitor)}
            <button>Continue</button>
        </form>`,
    );
}

export function approvalPage(visitor, offer) {
    return frame(
        "Allow this PC?",
        `
        <h1>Allow this PC?</h1>
        <p>It will be signed in to your account, and can read and write there as you.</p>
        <dl>
            <dt>PC</dt><dd>${safe(offer.name)}</dd>
            <dt>System</dt><dd>${safe(systemOf(offer))}</dd>
            <dt>Pexlo</dt><dd>${safe(offer.appVersion)}</dd>
            <dt>Code</dt><dd>${safe(offer.code.slice(0, 4))} ${safe(offer.code.slice(4))}</dd>
        </dl>
        <form method="post" action="/link">
            <input type="hidden" name="code" value="${safe(offer.code)}">
            ${accountChoice(visitor)}
            <button autofocus>Allow</button>
            <a class="quiet" href="/link">Cancel</a>
        </form>`,
    );
}

export function donePage(offer, account) {
    return frame(
        "PC linked",
        `
        <div class="mark" aria-hidden="true">✓</div>
        <h1>${safe(offer.name)} is linked</h1>
        <p>It is signed in as ${safe(account.displayName)}. You can close this page and go back to your PC.</p>`,
    );
}

/** For the site's other pages, which the program opens in the browser. */
export function elsewherePage(path) {
    return frame(
        "Pexlo",
        `<h1>This page is on the web site</h1>
        <p>Pexlo opened <b>${safe(path)}</b>. The service on this machine has only <a href="/link">the page that links a PC</a>.</p>`,
    );
}

// Every PC calls itself "WINDOWS". This service answers only those that run on the same machine.
const systemOf = ({ platform }) => (platform === "WINDOWS" ? type() : platform);

const accountChoice = ({ people, as }) => `
    <label class="as">Signed in as
        <select name="as">${people
            .map(
                (person) => `
            <option value="${safe(person.username)}"${person.username === as ? " selected" : ""}>${safe(person.displayName)} (${safe(person.username)})</option>`,
            )
            .join("")}
        </select>
    </label>`;

const safe = (text) => String(text).replace(/[&<>"']/g, (character) => `&#${character.codePointAt(0)};`);

const frame = (title, content) => `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${safe(title)} · Pexlo</title>
<style>
    :root { color-scheme: dark; font: 16px/1.5 Inter, system-ui, sans-serif; background: #0b0d0c; color: #e9eeeb; }
    body { min-height: 100vh; margin: 0; display: grid; place-items: center; background: radial-gradient(60rem 30rem at 50% -10rem, #12301f, transparent); }
    main { width: min(25rem, 100vw - 4rem); padding: 2.25rem; border: 1px solid #232a26; border-radius: 1.25rem; background: #121513; box-sizing: border-box; }
    .brand { display: block; margin-bottom: 1.75rem; color: #36e27b; font-weight: 700; letter-spacing: .02em; text-decoration: none; }
    h1 { margin: 0 0 .5rem; font: 600 1.6rem/1.2 "Space Grotesk", Inter, system-ui, sans-serif; overflow-wrap: anywhere; }
    p { margin: 0 0 1.5rem; color: #a3ada7; }
    a { color: #36e27b; }
    input.code { width: 100%; box-sizing: border-box; padding: .8rem; text-align: center; text-transform: uppercase; letter-spacing: .3em;
        font: 600 1.5rem "Space Grotesk", monospace; color: inherit; background: #0b0d0c; border: 1px solid #333c37; border-radius: .75rem; }
    input.code::placeholder { color: #3d4742; }
    .problem { margin: .75rem 0 0; color: #ff9b8a; }
    .as { display: flex; justify-content: space-between; align-items: center; gap: 1rem; margin: 1.25rem 0; color: #a3ada7; font-size: .9rem; }
    select { min-width: 0; max-width: 60%; padding: .4rem .5rem; font: inherit; color: #e9eeeb; background: #1a1f1c; border: 1px solid #333c37; border-radius: .5rem; }
    button { width: 100%; padding: .8rem; font: 600 1rem Inter, system-ui, sans-serif; color: #06140b; background: #36e27b; border: 0; border-radius: .75rem; cursor: pointer; }
    button:hover { background: #5bea94; }
    :focus-visible { outline: 2px solid #36e27b; outline-offset: 3px; }
    .quiet { display: block; margin-top: 1rem; text-align: center; color: #a3ada7; }
    dl { display: grid; grid-template-columns: auto 1fr; gap: .5rem 1.5rem; margin: 0 0 1.25rem; padding: 1rem 1.25rem; border-radius: .75rem; background: #0b0d0c; }
    dt { color: #a3ada7; } dd { margin: 0; font-weight: 600; overflow-wrap: anywhere; }
    .mark { width: 3.5rem; height: 3.5rem; margin-bottom: 1.25rem; display: grid; place-items: center; border-radius: 50%; color: #06140b; background: #36e27b; font-size: 1.75rem; }
</style>
<main><a class="brand" href="/link">Pexlo</a>${content}</main>
</html>`;
