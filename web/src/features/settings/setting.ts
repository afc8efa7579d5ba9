// A setting is described once: what it is called, which control it takes, and where it is kept. The values it takes and
// its default belong to the field that keeps it.

import { computed, type Ref } from "vue";
import type { Settings } from "@/bridge";
import type { Field } from "@/prefs/fields";
import { changeSettings, settings } from "@/store";

type Control =
    | { kind: "switch" }
    | { kind: "key"; inWindow: boolean }
    | { kind: "choice"; options: { value: string | number; label: string }[]; inMenu: boolean }
    | {
          kind: "slider";
          min: number;
          max: number;
          step: number;
          format: (value: number) => string;
          countsWhenLetGo?: boolean;
      }
    | { kind: "colour"; none: string };

/** What a desktop may lack, and what follows from that. */
export const LACKS = {
    sound: "Pexlo finds no sound server on this PC, so calls do not ring, clips are silent and a microphone may be missing.",
    keyring: "No keyring took your keys and your sign-in, so they are kept in a file that only your user can read.",
    startedKeyring: "Pexlo is waiting for the keyring with your sign-in. Start or unlock it, and you are signed in.",
    unlockedKeyring: "The keyring with your sign-in and your keys stayed locked. Unlock it and start Pexlo again.",
    accessibility: "No accessibility bus runs on this desktop, so Pexlo cannot see the sign-in pages of a browser.",
};
export type Lack = keyof typeof LACKS;

/** Everything that has a label stands here, so that the search finds it. */
export interface Setting {
    label: string;
    about?: string;
    control?: Control;
    // Each control reads and writes the kind of value that it was made for.
    // eslint-disable-next-line @typescript-eslint/no-explicit-any
    value?: Ref<any>;
    /** In place of a control, the page puts one of its own into the slot of this name. */
    slot?: string;
    /** What a reset gives back to the program, if that keeps it. */
    atFirst?: Partial<Settings>;
    /** What else a reset does. */
    reset?: () => void;
    /** It is not there just now. */
    hidden?: () => boolean;
    /** It has no effect just now. */
    idle?: () => boolean;
    /** What is wrong with its value; stands where "about" does. */
    problem?: () => string | null | undefined;
    /** What it needs of the desktop. */
    needs?: Lack;
}

export interface SettingsSection {
    title?: string;
    about?: string;
    settings: Setting[];
}

type KeptSetting = Setting & Required<Pick<Setting, "control" | "value">>;
type More = Pick<Setting, "about" | "hidden" | "idle" | "needs" | "problem">;

/** Settings of a record's group: its fields, their values now, and what else a change by the user does. */
export function settingsOf<V extends object>(
    fields: { [K in keyof V]: Field<V[K]> },
    group: () => NoInfer<V>,
    changed: (key: keyof NoInfer<V>) => void = () => {},
) {
    const kept = <K extends keyof V>(key: K) =>
        computed({
            get: () => group()[key],
            set(value) {
                group()[key] = fields[key].read(value);
                changed(key);
            },
        });
    type Keys<T> = { [K in keyof V]: V[K] extends T ? K : never }[keyof V];

    return {
        toggle: (key: Keys<boolean>, label: string, more: More = {}): KeptSetting => ({
            label,
            ...more,
            control: { kind: "switch" },
            value: kept(key),
        }),

        /** "names" says what each value is called, in the order to show; values without a name are not offered. */
        choice<K extends Keys<string | number>>(
            key: K,
            label: string,
            names: [value: V[K], name: string][],
            more: More = {},
        ): KeptSetting {
            const options = names.map(([value, name]) => ({ value: value as string | number, label: name }));
            const long = options.length > 4 || options.reduce((sum, option) => sum + option.label.length, 0) > 26;
            return { label, ...more, control: { kind: "choice", options, inMenu: long }, value: kept(key) };
        },

        slider(
            key: Keys<number>,
            label: string,
            {
                step = 1,
                unit = "",
                format = (value: number) => value + unit,
                countsWhenLetGo,
                ...more
            }: More & { step?: number; unit?: string; format?: (value: number) => string; countsWhenLetGo?: boolean } = {},
        ): KeptSetting {
            const [min, max] = fields[key].range!;
            return { label, ...more, control: { kind: "slider", min, max, step, format, countsWhenLetGo }, value: kept(key) };
        },

        key: (key: Keys<string>, label: string, more: More = {}): KeptSetting => ({
            label,
            ...more,
            control: { kind: "key", inWindow: false },
            value: kept(key),
        }),

        /** "none" says what happens without a colour of one's own. */
        colour: (key: Keys<string | null>, label: string, none: string, more: More = {}): KeptSetting => ({
            label,
            ...more,
            control: { kind: "colour", none },
            value: kept(key),
        }),
    };
}

/** A setting that the program itself keeps, with the default that it has there. */
export function programToggle(key: keyof Settings, atFirst: boolean, label: string, more: More = {}): KeptSetting {
    const value = computed({
        get: () => settings.value?.[key] ?? false,
        set: (on) => void changeSettings({ [key]: on }),
    });
    return { label, ...more, control: { kind: "switch" }, value, atFirst: { [key]: atFirst } };
}
