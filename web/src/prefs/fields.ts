// What stored records are made of: a field knows where it starts, which values it takes, and how any JSON value is read
// as one.

export interface Field<T> {
    initial: T;
    read(value: unknown): T;
    /** For a field with a few values: all of them. */
    values?: readonly T[];
    /** For a number: the least and the most. */
    range?: readonly [number, number];
}

/** The record that a tree of fields describes. */
export type Values<D> = D extends Field<infer T> ? T : { -readonly [K in keyof D]: Values<D[K]> };

/** Any JSON value as a whole record: what it lacks or has wrong takes its default. */
export function readRecord<D extends object>(definition: D, value: unknown): Values<D> {
    if (isField(definition)) return definition.read(value) as Values<D>;
    const source = isObject(value) ? value : {};
    return Object.fromEntries(
        Object.entries(definition).map(([key, inner]) => [key, readRecord(inner as object, own(source, key))]),
    ) as Values<D>;
}

function isField(definition: object): definition is Field<unknown> {
    return "read" in definition;
}

export function isObject(value: unknown): value is Record<string, unknown> {
    return typeof value === "object" && value !== null && !Array.isArray(value);
}

export function own(value: Record<string, unknown>, key: string) {
    return Object.hasOwn(value, key) ? value[key] : undefined;
}

export function whole(initial: number, least: number, most: number): Field<number> {
    return {
        initial,
        range: [least, most],
        read: (value) =>
            typeof value === "number" && Number.isFinite(value) ? Math.min(most, Math.max(least, Math.round(value))) : initial,
    };
}

export function flag(initial: boolean): Field<boolean> {
    return { initial, read: (value) => (typeof value === "boolean" ? value : initial) };
}

export function choice<const T extends string | number>(initial: T, ...others: T[]): Field<T> {
    const values: readonly T[] = [initial, ...others];
    return { initial, values, read: (value) => (values.includes(value as T) ? (value as T) : initial) };
}

export function text(most: number): Field<string> {
    return { initial: "", read: (value) => (typeof value === "string" && value.length <= most ? value : "") };
}

export function colour<T extends string | null>(initial: T): Field<T | string> {
    return {
        initial,
        read: (value) => (typeof value === "string" && /^#[0-9a-f]{6}$/i.test(value) ? value.toLowerCase() : initial),
    };
}
