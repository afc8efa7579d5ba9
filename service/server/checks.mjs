// What a request's body must look like. The program's mistakes show here, as a 422 that names the key.

import { refuse } from "./http.mjs";

export const text = { means: "a text", holds: (value) => typeof value === "string" };
export const whole = { means: "a whole number", holds: Number.isSafeInteger };
export const truth = { means: "true or false", holds: (value) => typeof value === "boolean" };
export const anything = { means: "anything", holds: () => true };
export const time = {
    means: "a time",
    holds: (value) => typeof value === "string" && /^\d{4}-\d\d-\d\dT/.test(value) && !Number.isNaN(Date.parse(value)),
};
export const base64 = (length) => ({
    means: length ? `base64 of ${length} bytes` : "base64",
    holds: (value) =>
        typeof value === "string" &&
        Buffer.from(value, "base64").toString("base64") === value &&
        (!length || Buffer.from(value, "base64").length === length),
});
export const oneOf = (...values) => ({ means: `one of ${values.join(", ")}`, holds: (value) => values.includes(value) });
export const orNull = (check) => ({
    ...check,
    means: `${check.means} or null`,
    holds: (value) => value === null || holds(check, value),
});
export const listOf = (check) => ({
    means: `a list, each ${meaning(check)}`,
    holds: (value) => Array.isArray(value) && value.every((one) => holds(check, one)),
});

/** A key that may be left out. */
export const maybe = (check) => ({ check, optional: true });

/** Gives the body back when it has exactly these keys with values of these kinds. */
export function checked(body, keys) {
    const fault = Buffer.isBuffer(body) ? "The body must be JSON, sent as application/json." : faultOf(body, keys);
    return fault ? refuse(422, fault) : body;
}

function faultOf(value, keys) {
    if (value === null || typeof value !== "object" || Array.isArray(value)) return "The body must be a JSON object.";
    for (const [name, kind] of Object.entries(keys)) {
        if (!Object.hasOwn(value, name)) {
            if (!kind.optional) return `"${name}" is missing.`;
        } else {
            const check = kind.optional ? kind.check : kind;
            if (!holds(check, value[name])) return `"${name}" must be ${meaning(check)}.`;
        }
    }
    const unknown = Object.keys(value).find((name) => !Object.hasOwn(keys, name));
    return unknown === undefined ? null : `"${unknown}" is not known here.`;
}

// A check is one of the kinds above, or an object whose keys have checks of their own.
const holds = (check, value) => (check.holds ? check.holds(value) : faultOf(value, check) === null);
const meaning = (check) => check.means ?? `an object of ${Object.keys(check).join(", ")}`;
