// Writes the sample PC, file by file as the launchers would: node make.mjs FOLDER GAME_PROGRAM

import { copyFileSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join, resolve } from "node:path";

import { appinfo, registry, vdf } from "./formats.mjs";
import * as games from "./games.mjs";

const [pc, gameProgram] = process.argv.slice(2).map((path) => resolve(path));
const steamFolder = "C:\\Program Files (x86)\\Steam";
const machine = {},
    user = {};

rmSync(join(pc, "dosdevices"), { recursive: true, force: true });
mkdirSync(join(pc, "dosdevices"), { recursive: true });
for (const [drive, target] of [
    ["c:", "../drive_c"],
    ["d:", "../drive_d"],
    ["z:", "/"],
])
    symlinkSync(target, join(pc, "dosdevices", drive));

laySteam();
layEpic();
layRegistered();
layRiot();
layXbox();
for (const { folder, exe, beside } of games.outside) {
    program(`${folder}\\${exe}`);
    for (const name of beside) file(`${folder}\\${name}`, "");
}
writeFileSync(join(pc, "system.reg"), registry(machine));
writeFileSync(join(pc, "user.reg"), registry(user));

function laySteam() {
    const libraries = [steamFolder, "D:\\SteamLibrary"];
    const addresses = {};
    for (const { id, name, folder = plain(name), state = 4, library = steamFolder } of games.steam) {
        file(
            `${library}\\steamapps\\appmanifest_${id}.acf`,
            vdf({
                AppState: {
                    appid: id,
                    Universe: 1,
                    name,
                    StateFlags: state,
                    installdir: folder,
                    LastUpdated: 1750000000,
                    SizeOnDisk: 48213,
                    InstalledDepots: { [id + 1]: { manifest: "5520155637093182018", size: 48213 } },
                    UserConfig: { language: "english" },
                },
            }),
        );
        addresses[`*rungameid/${id}`] = program(`${library}\\steamapps\\common\\${folder}\\${exeName(name)}`);
    }
    file(
        `${steamFolder}\\steamapps\\libraryfolders.vdf`,
        vdf({ libraryfolders: Object.fromEntries(libraries.map((path, place) => [place, { path, label: "", apps: {} }])) }),
    );

    const played = [...games.steam, ...games.steamOwned].filter(({ minutes }) => minutes);
    const now = Math.floor(Date.now() / 1000);
    file(
        `${steamFolder}\\userdata\\48213377\\config\\localconfig.vdf`,
        vdf({
            UserLocalConfigStore: {
                friends: { PersonaName: 'Mira "tide" Holm' },
                Software: {
                    Valve: {
                        Steam: {
                            apps: Object.fromEntries(
                                played.map(({ id, minutes, daysAgo }) => [
                                    id,
                                    { LastPlayed: now - daysAgo * 86400, Playtime: minutes },
                                ]),
                            ),
                        },
                    },
                },
            },
        }),
    );
    file(
        `${steamFolder}\\appcache\\appinfo.vdf`,
        appinfo([...games.steam.map((game) => ({ type: "Game", ...game })), ...games.steamOwned]),
    );

    // Steam writes its own folder in small letters.
    user["Software\\Valve\\Steam"] = { SteamPath: steamFolder.toLowerCase().replaceAll("\\", "/"), Language: "english" };
    launcher("steam", `${steamFolder}\\steam.exe`, addresses);
}

function layEpic() {
    const data = "C:\\ProgramData\\Epic\\EpicGamesLauncher\\Data",
        addresses = {},
        catalogue = [];
    for (const { app, name, exe = exeName(name), addonOf } of games.epic) {
        const folder = `C:\\Program Files\\Epic Games\\${(addonOf ?? name).replaceAll(" ", "")}`;
        file(
            `${data}\\Manifests\\${Buffer.from(app).toString("hex").toUpperCase()}.item`,
            JSON.stringify(
                {
                    FormatVersion: 0,
                    bIsIncompleteInstall: false,
                    LaunchExecutable: addonOf ? "" : exe.replaceAll("\\", "/"),
                    DisplayName: name,
                    InstallLocation: folder,
                    AppName: app,
                    MainGameAppName: addonOf ?? app,
                    AppCategories: addonOf ? ["public", "addons"] : ["public", "games", "applications"],
                },
                null,
                "\t",
            ),
        );
        catalogue.push({
            id: `item-${app}`,
            title: name,
            categories: [{ path: addonOf ? "addons" : "games" }, { path: "applications" }],
            releaseInfo: [{ appId: app, platform: ["Windows"] }],
            keyImages: [],
        });
        if (!addonOf) addresses[`*apps/${app}\\?*`] = program(`${folder}\\${exe}`);
    }
    file(`${data}\\Catalog\\catcache.bin`, Buffer.from(JSON.stringify(catalogue)).toString("base64"));
    launcher("com.epicgames.launcher", "C:\\Program Files (x86)\\Epic Games\\Launcher\\EpicGamesLauncher.exe", addresses);
}

/** The launchers that write their games into the registry. */
function layRegistered() {
    const software = "Software\\Wow6432Node";
    for (const { id, name, dependsOn } of games.gog) {
        const path = `C:\\GOG Games\\${name}`;
        machine[`${software}\\GOG.com\\Games\\${id}`] = {
            gameID: `${id}`,
            gameName: name,
            path,
            exe: `${path}\\${exeName(name)}`,
            dependsOn: `${dependsOn ?? ""}`,
        };
        program(`${path}\\${exeName(name)}`);
    }

    const ubisoft = "C:\\Program Files (x86)\\Ubisoft\\Ubisoft Game Launcher",
        ubisoftAddresses = {};
    for (const { id, name } of games.ubisoft) {
        machine[`${software}\\Ubisoft\\Launcher\\Installs\\${id}`] = {
            InstallDir: `${ubisoft}\\games\\${name}\\`.replaceAll("\\", "/"),
            Language: "en-US",
        };
        ubisoftAddresses[`*launch/${id}/0`] = program(`${ubisoft}\\games\\${name}\\${exeName(name)}`);
    }
    launcher("uplay", `${ubisoft}\\upc.exe`, ubisoftAddresses);

    const eaAddresses = {};
    file("C:\\ProgramData\\EA Desktop\\machine.ini", "");
    for (const { name } of games.ea) {
        machine[`${software}\\EA Games\\${name}`] = {
            "Install Dir": `C:\\Program Files\\EA Games\\${name}\\`,
            DisplayName: name,
        };
        eaAddresses[`*offerIds=${name}`] = program(`C:\\Program Files\\EA Games\\${name}\\${exeName(name)}`);
    }
    launcher("origin2", "C:\\Program Files\\Electronic Arts\\EA Desktop\\EALauncher.exe", eaAddresses);

    const uninstall = `${software}\\Microsoft\\Windows\\CurrentVersion\\Uninstall`,
        publisher = "Blizzard Entertainment";
    file("C:\\ProgramData\\Battle.net\\Agent\\product.db", "");
    machine[`${uninstall}\\Battle.net`] = {
        DisplayName: "Battle.net",
        Publisher: publisher,
        InstallLocation: "C:\\Program Files (x86)\\Battle.net",
    };
    machine[`${uninstall}\\Paper Folder`] = {
        DisplayName: "Paper Folder",
        Publisher: "Fold & Sons",
        InstallLocation: "C:\\Program Files\\Paper Folder",
    };
    for (const { name } of games.battlenet) {
        machine[`${uninstall}\\${name}`] = {
            DisplayName: name,
            Publisher: publisher,
            InstallLocation: `C:\\Program Files (x86)\\${name}`,
        };
        program(`C:\\Program Files (x86)\\${name}\\${exeName(name)}`);
    }
}

function layRiot() {
    for (const { product, name, exe } of games.riot) {
        const folder = `C:/Riot Games/${name}/live`;
        file(
            `C:\\ProgramData\\Riot Games\\Metadata\\${product}\\${product}.product_settings.yaml`,
            `locale_data:\n    default_locale: "en_US"\nproduct_install_full_path: "${folder}"\nproduct_install_root: "C:/Riot Games"\n`,
        );
        program(`${folder}/${exe}`);
    }
}

function layXbox() {
    file("D:\\.GamingRoot", "RGBX\x01\0\0\0X\0b\0o\0x\0G\0a\0m\0e\0s\0\0\0");
    for (const { id, name, displayName = name } of games.xbox) {
        const content = `D:\\XboxGames\\${name}\\Content`;
        file(
            `${content}\\MicrosoftGame.config`,
            `<?xml version="1.0" encoding="utf-8"?>\n<Game configVersion="1">\n  <Identity Name="${id}" Publisher="CN=Somebody" Version="1.0.0.0"/>\n` +
                `  <ShellVisuals DefaultDisplayName="${displayName}" PublisherDisplayName="Somebody"/>\n</Game>\n`,
        );
        program(`${content}\\${exeName(name)}`);
    }
}

/** A launcher's program, which starts the game that an address asks for, and its claim on such addresses. */
function launcher(scheme, path, addresses) {
    const cases = Object.entries(addresses).map(([address, game]) => `${address.replace(/ /g, "\\ ")}) game=${quoted(game)} ;;`);
    file(
        path,
        `#!/bin/sh\ncase "$*" in\n${cases.join("\n")}\n*) exit 1 ;;\nesac\ncd "$(dirname "$game")" && exec "$game"\n`,
        0o755,
    );
    machine[`Software\\Classes\\${scheme}`] = { "": `URL:${scheme}`, "URL Protocol": "" };
    machine[`Software\\Classes\\${scheme}\\shell\\open\\command`] = { "": `"${path}" "%1"` };
}

function program(path) {
    const target = native(path);
    copyFileSync(gameProgram, target);
    return target;
}

function file(path, content, mode = 0o644) {
    writeFileSync(native(path), content, { mode });
}

function native(path) {
    const [drive, ...parts] = path.split(/[\\/]+/);
    const target = join(pc, `drive_${drive[0].toLowerCase()}`, ...parts);
    mkdirSync(dirname(target), { recursive: true });
    return target;
}

function exeName(name) {
    return `${plain(name)}.exe`;
}

function plain(name) {
    return name.replace(/[^\w ]/g, "").replace(/ +/g, " ");
}

function quoted(text) {
    return `'${text.replaceAll("'", "'\\''")}'`;
}
