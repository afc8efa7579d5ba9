// Dates and times follow the language settings wherever the page, or an add-on in it, writes one.

import { desktop } from "@/bridge";
import type { Prefs } from "./record";

export function localeOf({ date, language }: Prefs["language"], { month, weekday }: Intl.DateTimeFormatOptions = {}) {
    if (date === "dmy") return "en-GB";
    if (date === "mdy" || date === "ymd") return "en-US";
    const locale = clockLocaleOf({ language });
    const hasWords = weekday || (month && !["numeric", "2-digit"].includes(month));
    return hasWords && language !== "cs" && locale ? inOwnWords(locale) : locale;
}

/** The desktop may write dates as another country than it speaks: "3. Dezember" has no place in an English sentence. */
function inOwnWords(locale: string) {
    return new Intl.Locale(navigator.language, { region: new Intl.Locale(locale).region }).toString();
}

// The order of a date says nothing about how many hours a clock has.
function clockLocaleOf({ language }: Pick<Prefs["language"], "language">) {
    return language === "cs" ? "cs-CZ" : desktop?.dates || undefined;
}

/** From now on a date text asked for without a locale takes the one of the settings. */
export function followLanguage(language: () => Prefs["language"]) {
    const { toLocaleString, toLocaleDateString, toLocaleTimeString } = Date.prototype;
    type Locales = Intl.LocalesArgument;
    type Options = Intl.DateTimeFormatOptions;

    const clock = (options?: Options): Options | undefined => {
        const choice = language().clock;
        return choice === "auto" ? options : { hourCycle: choice === "12" ? "h12" : "h23", ...options };
    };
    const systemClock = (): Options => {
        const { hourCycle } = new Intl.DateTimeFormat(clockLocaleOf(language()), { hour: "numeric" }).resolvedOptions();
        return { hourCycle };
    };
    const isNamed = (locales: Locales) => !!locales && !(Array.isArray(locales) && !locales.length);
    const inOrder = (text: string) => (language().date === "ymd" ? yearFirst(text) : text);

    Date.prototype.toLocaleString = function (locales?: Locales, options?: Options) {
        if (isNamed(locales)) return toLocaleString.call(this, locales, clock(options));
        return inOrder(toLocaleString.call(this, localeOf(language(), options), { ...systemClock(), ...clock(options) }));
    };
    Date.prototype.toLocaleDateString = function (locales?: Locales, options?: Options) {
        if (isNamed(locales)) return toLocaleDateString.call(this, locales, options);
        return inOrder(toLocaleDateString.call(this, localeOf(language(), options), options));
    };
    Date.prototype.toLocaleTimeString = function (locales?: Locales, options?: Options) {
        return toLocaleTimeString.call(this, isNamed(locales) ? locales : clockLocaleOf(language()), clock(options));
    };
}

/** No kind of English begins with the year: "2026 May 5" and "2026-05-05" are made from the American text. */
function yearFirst(text: string) {
    return text
        .replace(/(\p{L}+)( \d+)?,? (\d{4})\b/u, "$3 $1$2")
        .replace(/(\d+)\/(\d+)\/(\d+)/, (_, month: string, day: string, year: string) =>
            [year, month.padStart(2, "0"), day.padStart(2, "0")].join("-"),
        );
}
