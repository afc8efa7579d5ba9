// Dates and times follow the language settings wherever the page, or an add-on in it, writes one.

import type { Prefs } from "./record";

export function localeOf({ date, language }: Prefs["language"]) {
    if (date === "dmy") return "en-GB";
    if (date === "mdy") return "en-US";
    if (date === "ymd") return "sv-SE";
    return language === "cs" ? "cs-CZ" : undefined;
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
    Date.prototype.toLocaleString = function (locales?: Locales, options?: Options) {
        return toLocaleString.call(this, locales ?? localeOf(language()), clock(options));
    };
    Date.prototype.toLocaleDateString = function (locales?: Locales, options?: Options) {
        return toLocaleDateString.call(this, locales ?? localeOf(language()), options);
    };
    Date.prototype.toLocaleTimeString = function (locales?: Locales, options?: Options) {
        return toLocaleTimeString.call(this, locales ?? localeOf(language()), clock(options));
    };
}
