// A whole desk for one test: a display with a window manager, and on request a sound server, a session bus, a keyring
// and a compositor. Nothing of it touches the person's own, and nothing is left afterwards.
//
//     const desk = await openDesk({ sound: true, keyring: true, size: "640x360", windowManager: "metacity" });
//     const pexlo = await start({ desk });                  // the driver's
//     await desk.run("xdotool", ["key", "F8"]);             // a program at this desk; gives what it printed
//     const game = desk.spawn("xev");                       // one that stays; it ends with the desk
//     desk.spawnSandboxed("xev");                           // as Flatpak starts it
//     await desk.picture("screen.png");
//     await desk.lockKeyring();                             // as where the PC signs in by itself
//     await desk.keyringAsks();                             // its question is there, and stays open
//     await desk.answerKeyring("secret");                   // types the password that it asks for; without one, cancels,
//                                                           // as who has forgotten it
//     await desk.endKeyring(); await desk.openKeyring();    // one that starts later than the programs
//     await desk.restartSound();                            // as after an update of the system
//     await desk.close();
//
// The session bus starts a keyring as soon as a program asks for it; one that is `keyring: "late"` it does not know.
// metacity guards the keyboard as most window managers do: a window that the person did not ask for stays behind.
// Sound: programs play to the sink "speakers" (listen at "speakers.monitor"); what is played to the sink "room" is what
// the source "microphone" hears.

import { execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";

import { patience, until, within } from "./waiting.mjs";

/** `display` names one that is there already, with its window manager. */
export async function openDesk({
    size = "1600x1000",
    display,
    windowManager = "openbox",
    sound,
    keyring,
    bus = keyring,
    compositor,
} = {}) {
    const folder = mkdtempSync(join(tmpdir(), "pexlo-desk-"));
    const runtime = join(folder, "runtime");
    mkdirSync(runtime, { mode: 0o700 });
    // What is opened at this desk opens nothing: a real browser would outlast the test, and write into its home.
    const programs = join(folder, "bin");
    mkdirSync(programs);
    symlinkSync("/bin/true", join(programs, "xdg-open"));
    const children = [];

    const desk = {
        folder,
        display,
        // What a program needs to find this desk, and no other.
        session: {
            PATH: `${programs}:${process.env.PATH}`,
            DISPLAY: display,
            WAYLAND_DISPLAY: undefined,
            PULSE_SERVER: `unix:${runtime}/pulse/native`,
            DBUS_SESSION_BUS_ADDRESS: bus ? `unix:path=${runtime}/bus` : "disabled:",
        },
        get env() {
            return { ...process.env, ...homeIn(folder), ...desk.session };
        },
        async run(file, args = [], { env, input, ...options } = {}) {
            const limits = { maxBuffer: 1 << 28, timeout: patience };
            const running = promisify(execFile)(file, args, { ...limits, ...options, env: { ...desk.env, ...env } });
            running.child.stdin.on("error", () => {}).end(input);
            return (await running).stdout;
        },
        spawn(file, args = [], { env, ...options } = {}) {
            // In a group of its own, so that what it starts ends with it; and it does not outlive a test that is killed.
            const child = spawn("setpriv", ["--pdeathsig", "TERM", file, ...args], {
                stdio: "ignore",
                detached: true,
                ...options,
                env: { ...desk.env, ...env },
            });
            children.push(child);
            return child;
        },
        // Its processes are counted anew, so that each knows itself by a number that is another's outside.
        spawnSandboxed(file, args = []) {
            const user = process.getuid() === 0 ? [] : ["--map-root-user"];
            const number = 1000 + Math.floor(Math.random() * 30_000);
            const first = ["sh", "-c", `echo ${number} >/proc/sys/kernel/ns_last_pid; "$@" & wait`, "sh"];
            return desk.spawn("unshare", [...user, "--pid", "--fork", "--mount-proc", ...first, file, ...args]);
        },
        picture: (file) => desk.run("import", ["-window", "root", file]),
        endKeyring: () => end(desk.keyring),
        openKeyring: (password) => openKeyring(desk, password),
        async lockKeyring() {
            await desk.endKeyring();
            await desk.openKeyring(null);
        },
        async keyringAsks() {
            const question = ["search", "--onlyvisible", "--class", "gcr-prompter", "windowactivate", "--sync"];
            const asked = () =>
                desk.run("xdotool", question).then(
                    () => true,
                    () => false,
                );
            await until(asked, "the keyring's question");
        },
        async answerKeyring(password) {
            await desk.keyringAsks();
            if (password) await desk.run("xdotool", ["type", password]);
            await desk.run("xdotool", ["key", password ? "Return" : "Escape"]);
        },
        async restartSound() {
            await end(desk.sound);
            await openSound(desk);
        },
        async close() {
            for (const child of children.splice(0).reverse()) await end(child);
            rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
        },
    };

    try {
        if (!display) await openDisplay(desk, size, windowManager);
        if (compositor) desk.spawn("xcompmgr");
        if (bus) await openBus(desk, { startsServices: keyring === true });
        if (keyring) await openKeyring(desk);
        if (sound) await openSound(desk);
    } catch (failure) {
        await desk.close();
        throw failure;
    }
    return desk;
}

/** The variables that make a folder somebody's home. */
export const homeIn = (folder) => ({
    HOME: folder,
    XDG_DATA_HOME: join(folder, "data"),
    XDG_CONFIG_HOME: join(folder, "config"),
    XDG_CACHE_HOME: join(folder, "cache"),
    XDG_RUNTIME_DIR: join(folder, "runtime"),
});

async function openDisplay(desk, size, windowManager) {
    const server = desk.spawn("Xvfb", ["-displayfd", "3", "-screen", "0", `${size}x24`, "-nolisten", "tcp", "-noreset"], {
        stdio: ["ignore", "ignore", "ignore", "pipe"],
    });
    const [number] = await within(once(server.stdio[3], "data"), "a display");
    desk.display = desk.session.DISPLAY = `:${String(number).trim()}`;
    desk.spawn(windowManager, [], { env: { GSETTINGS_BACKEND: "memory" } });
    await answers(desk, "xprop", ["-root", "_NET_SUPPORTING_WM_CHECK"], /window id/, "the window manager");
}

// The usual session bus starts what is installed when somebody asks for it, a keyring too.
async function openBus(desk, { startsServices }) {
    const address = desk.session.DBUS_SESSION_BUS_ADDRESS;
    const bare = join(desk.folder, "bus.conf");
    const rules = '<allow own="*"/><allow send_destination="*"/><allow receive_sender="*"/>';
    writeFileSync(bare, `<busconfig><listen>${address}</listen><policy context="default">${rules}</policy></busconfig>`);
    const kind = startsServices ? "--session" : `--config-file=${bare}`;
    const daemon = desk.spawn("dbus-daemon", [kind, "--nofork", `--address=${address}`, "--print-address=3"], {
        stdio: ["ignore", "ignore", "ignore", "pipe"],
    });
    await within(once(daemon.stdio[3], "data"), "the session bus");
}

// Unlocked, as the system opens it for whoever types a password to sign in, or locked.
async function openKeyring(desk, password = "secret") {
    const unlock = password === null ? [] : ["--unlock"];
    desk.keyring = desk.spawn("gnome-keyring-daemon", ["--foreground", ...unlock, "--components=secrets"], {
        stdio: ["pipe", "ignore", "ignore"],
    });
    desk.keyring.stdin.end(password);
    const question = ["--print-reply", "--dest=org.freedesktop.DBus", "/", "org.freedesktop.DBus.ListNames"];
    await answers(desk, "dbus-send", ["--session", ...question], /org\.freedesktop\.secrets/, "the keyring");
}

async function openSound(desk) {
    const modules = [
        "module-null-sink sink_name=speakers rate=48000 norewinds=1",
        "module-null-sink sink_name=room rate=48000 norewinds=1",
        // The page's engine takes no monitor for a microphone.
        "module-remap-source master=room.monitor source_name=microphone source_properties=device.description=Microphone",
        "module-native-protocol-unix auth-anonymous=1",
    ];
    desk.sound = desk.spawn(
        "pulseaudio",
        ["-n", "--daemonize=no", "--exit-idle-time=-1", ...modules.flatMap((module) => ["-L", module])],
        {
            env: { DISPLAY: undefined, DBUS_SESSION_BUS_ADDRESS: "disabled:" },
        },
    );
    await answers(desk, "pactl", ["list", "short", "sources"], /microphone/, "the sound server");
    await desk.run("pactl", ["set-default-sink", "speakers"]);
    await desk.run("pactl", ["set-default-source", "microphone"]);
}

const answers = (desk, file, args, wanted, what) =>
    until(async () => wanted.test(await desk.run(file, args).catch(() => "")), what);

async function end(child) {
    const signal = (name) => {
        try {
            process.kill(-child.pid, name);
        } catch {
            // Nobody is left in its group.
        }
    };
    const gone = child.exitCode === null && child.signalCode === null ? once(child, "exit") : null;
    signal("SIGTERM");
    const stubborn = setTimeout(signal, 3000, "SIGKILL");
    await gone;
    clearTimeout(stubborn);
    signal("SIGKILL");
}
