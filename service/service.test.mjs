import assert from "node:assert/strict";
import { createCipheriv, hkdfSync, randomBytes, verify } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { request } from "node:https";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, beforeEach, test } from "node:test";
import { identityOf, newSecrets, openText, published, sealText } from "./e2e/sealing.mjs";
import { startService } from "./service.mjs";

const service = await startService();
const { peer } = service;
after(() => service.stop());
beforeEach(() => peer.reset());

test("a PC gets its token when somebody types its code on the site", async () => {
    const pc = client();
    const offer = await pc.post("A/pairing", { name: "Desk <1>", platform: "WINDOWS", appVersion: "1.0.0" });
    const collect = (pollSecret) => pc.post("A/pairing/collect", { pollSecret });
    assert.deepEqual(await collect(offer.pollSecret), { approved: false, token: null });

    const asked = await pc.ask("GET", `S/link?code=${offer.code.toLowerCase().replace(/(....)/, "$1-")}`);
    assert.match(asked.text, /Desk &#60;1&#62;/);
    assert.doesNotMatch(asked.text, /WINDOWS/, "its name for every PC");
    const allow = (code) => pc.ask("POST", "S/link", Buffer.from(`as=kora&code=${code}`));
    assert.match((await allow("WRONG234")).text, /role="alert"/);
    assert.deepEqual(await collect(offer.pollSecret), { approved: false, token: null });
    assert.match((await allow(offer.code)).text, /is linked/);

    await fails(404, collect("another secret"));
    const { token } = await collect(offer.pollSecret);
    assert.deepEqual(await collect(offer.pollSecret), { approved: true, token }, "a lost answer can be had again");
    assert.equal((await client(token).get("A/profile")).username, "kora");
    await client(token).post("A/unpair");
    await fails(401, client(token).get("A/profile"));
});

test("a phone that scans a new PC's code signs it in and hands it the keys", async () => {
    const [pc, phone] = [client(), signedIn("mira", "ANDROID")];
    const { code, pollSecret } = await pc.post("A/pairing", { name: "Desk", platform: "WINDOWS", appVersion: "1.0.0" });
    const [pub, holderPub, handoff] = [32, 32, 200].map((length) => randomBytes(length).toString("base64"));
    const link = await pc.post("A/link", { role: "NEWCOMER", pub, code, pollSecret });
    const read = (secret, query = "wait=15") => pc.get(`A/link/${link.id}?${query}`, { "x-pexlo-link": secret });

    await fails(404, read("a guess"));
    const joined = read(link.secret);
    await phone.post(`A/link/${link.id}/join`, { pub: holderPub });
    assert.deepEqual(await joined, {
        state: "JOINED",
        newcomer: { name: "Desk", platform: "WINDOWS", pub, proof: null },
        handoff: null,
        holderPub,
    });
    const done = read(link.secret, "wait=15&seen=JOINED");
    assert.deepEqual(await phone.post(`A/link/${link.id}/approve`, { handoff }), { name: "Desk" });
    assert.deepEqual(await done, {
        state: "DONE",
        newcomer: { name: "Desk", platform: "WINDOWS", pub, proof: null },
        handoff,
        holderPub,
    });
    assert.equal((await pc.post("A/pairing/collect", { pollSecret })).approved, true);
});

test("a phone without an account joins the one of the PC that allows it", async () => {
    const pc = signedIn("mira");
    const [pub, phonePub, handoff] = [32, 32, 100].map((length) => randomBytes(length).toString("base64"));
    const { id, secret } = await pc.post("A/link", { role: "HOLDER", pub });
    await fails(409, pc.post(`A/link/${id}/approve`, { handoff }));
    peer.push({ type: "join", link: id, name: "Pocket", pub: phonePub, proof: "123456" });
    const { newcomer } = await pc.get(`A/link/${id}?wait=15`, { "x-pexlo-link": secret });
    assert.deepEqual(newcomer, { name: "Pocket", platform: "ANDROID", pub: phonePub, proof: "123456" });
    await pc.post(`A/link/${id}/approve`, { handoff });
    assert.deepEqual([peer.link(id).handoff, peer.link(id).holderPub], [handoff, pub]);
    assert.deepEqual(
        (await pc.get("A/app/account/devices")).map(({ name }) => name),
        ["Test PC", "Pocket"],
    );
});

test("a second PC of the same person is announced to the first, and to nobody else", async () => {
    const [first, second, other] = [signedIn("mira"), signedIn("mira"), signedIn("kora")];
    const { cursor, signalCursor } = await first.get("A/app/messages/inbox");
    const heard = first.get(`A/app/messages/poll?after=${cursor}&sig=${signalCursor}&wait=15`);
    const pub = randomBytes(32).toString("base64");
    const { id } = await second.post("A/link", { role: "NEWCOMER", pub });
    assert.deepEqual(
        (await heard).signals.map(({ kind, callId }) => [kind, callId]),
        [["link", id]],
    );
    assert.deepEqual(
        (await first.get("A/link/announced")).map((link) => [link.id, link.pub]),
        [[id, pub]],
    );
    assert.deepEqual(await second.get("A/link/announced"), []);
    assert.deepEqual(await other.get("A/link/announced"), []);
    await fails(404, other.post(`A/link/${id}/approve`, { handoff: "AAAA" }));
});

test("of two holders the one that approves counts, and a PC that asks anew has left its earlier link", async () => {
    const [newcomer, one, other] = [signedIn("mira"), signedIn("mira"), signedIn("mira")];
    const [pub, onePub, otherPub] = [32, 32, 32].map((length) => randomBytes(length).toString("base64"));
    const earlier = await newcomer.post("A/link", { role: "NEWCOMER", pub });
    const { id } = await newcomer.post("A/link", { role: "NEWCOMER", pub });
    await fails(404, one.post(`A/link/${earlier.id}/join`, { pub: onePub }));
    await one.post(`A/link/${id}/join`, { pub: onePub });
    await other.post(`A/link/${id}/join`, { pub: otherPub });
    await one.post(`A/link/${id}/approve`, { handoff: "AAAA" });
    assert.equal(peer.link(id).holderPub, onePub);
});

test("what a PC reports becomes its owner's library, and a session counts once", async () => {
    const mira = signedIn("mira");
    await mira.post("A/library", {
        appVersion: "1.0.0",
        source: "STEAM",
        games: [{ displayName: "Some Old Game: Remastered", externalId: "77", installed: true }],
    });
    const session = {
        activeMinutes: 30,
        clientRef: "one",
        displayName: "Some Old Game: Remastered",
        source: "STEAM",
        externalId: "77",
        startedAt: "2026-01-01T10:00:00Z",
        endedAt: "2026-01-01T11:00:00Z",
    };
    await mira.post("A/sessions", {
        appVersion: "1.0.0",
        sessions: [session, { ...session, clientRef: "two", activeMinutes: null }],
    });
    await mira.post("A/sessions", { appVersion: "1.0.0", sessions: [session] });

    const { items } = await mira.post("A/app/games/lookup", {
        items: [
            { key: "STEAM:77", source: "STEAM", externalId: "77", name: "Some Old Game: Remastered" },
            { key: "GOG:1", source: "GOG", externalId: "1", name: "TIDEWRIGHT™" },
            { key: "MANUAL:x", source: "MANUAL", externalId: "x", name: "My Spreadsheet" },
        ],
    });
    assert.deepEqual(
        items.map(({ key, card }) => [key, card?.slug ?? null, card?.minutes ?? null]),
        [
            ["STEAM:77", "some-old-game-remastered", 90],
            ["GOG:1", "tidewright", items[1].card.minutes],
            ["MANUAL:x", null, null],
        ],
    );
    assert.deepEqual(await mira.get("A/game?source=MANUAL&externalId=x"), {
        known: false,
        title: null,
        slug: null,
        coverUrl: null,
        releaseYear: null,
        yourRating: null,
        status: null,
        index: null,
    });

    const slug = "some-old-game-remastered";
    await mira.put(`A/app/games/${slug}/rating`, { value: 9 });
    await mira.put(`A/app/games/${slug}/status`, { status: "COMPLETED" });
    const { yourRating, status } = await mira.get("A/game?source=STEAM&externalId=77");
    assert.deepEqual([yourRating, status], [9, "COMPLETED"]);
    assert.ok((await mira.get("A/app/library?status=COMPLETED")).items.some((card) => card.slug === slug));
    assert.deepEqual(
        (await signedIn("kora").get(`A/app/games/${slug}`)).friendRatings.map(({ user, value }) => [user.username, value]),
        [["mira", 9]],
    );
    await fails(422, mira.put(`A/app/games/${slug}/rating`, { value: 11 }));
});

test("friends see each other playing, until one keeps it to themselves", async () => {
    const [mira, kora] = [signedIn("mira"), signedIn("kora")];
    const seenBy = async (pc, name) => (await pc.get("A/app/friends/activity")).members.find(({ username }) => username === name);
    const game = { clear: false, source: "EPIC", externalId: "e1", startedAt: "2026-01-01T10:00:00Z", sdk: null };
    await mira.post("A/presence", { ...game, displayName: "Drumlin" });
    await kora.post("A/presence", {
        ...game,
        displayName: "Hexwater",
        externalId: "e2",
        sdk: { app: "hex", environment: "live", line: "Third river", params: { level: 3 } },
    });
    assert.deepEqual(
        [(await seenBy(kora, "mira")).game.slug, (await seenBy(mira, "kora")).game.slug, (await seenBy(mira, "kora")).detail],
        ["drumlin", "hexwater", "Third river"],
    );

    const second = signedIn("kora");
    await kora.post("A/unpair");
    assert.equal((await seenBy(mira, "kora")).game, null, "the PC that played is gone");

    const playedLately = async () =>
        (await second.get("A/app/friends/activity")).recent.some(({ username }) => username === "mira");
    await mira.post("A/presence", { clear: true, forget: true });
    const { status, lastOnline } = await seenBy(second, "mira");
    assert.deepEqual([status, lastOnline, await playedLately()], ["OFFLINE", null, false]);
    await mira.post("A/presence", { clear: false, forget: false, share: true });
    assert.deepEqual([(await seenBy(second, "mira")).status, await playedLately()], ["ONLINE", true]);
    await second.ask("DELETE", "W/users/mira/follow");
    assert.equal(await seenBy(second, "mira"), undefined);
});

test("what two people both play is what both have played", async () => {
    const mira = signedIn("mira");
    const { members } = await mira.get("A/app/friends/activity");
    const shared = await Promise.all(members.map(({ username }) => mira.get(`W/users/${username}/games/common`)));
    const games = shared.flatMap(({ items }) => items);
    assert.ok(games.length > 0);
    assert.deepEqual(
        games.filter(({ yourMinutes, theirMinutes }) => !yourMinutes || !theirMinutes),
        [],
    );
});

test("a held request brings messages, typing and signals, each once", async () => {
    const [mira, kora] = [signedIn("mira"), signedIn("kora")];
    let { cursor, signalCursor } = await kora.get("A/app/messages/inbox");
    const poll = async () => {
        const news = await kora.get(`A/app/messages/poll?after=${cursor}&sig=${signalCursor}&wait=15`);
        ({ cursor, signalCursor } = news);
        return [
            news.items.map(({ body, mine }) => [body, mine]),
            news.typing,
            news.signals.map(({ kind, from }) => [kind, from]),
        ];
    };
    let held = poll();
    await mira.post("A/app/calls/signal", { callId: "call-0001", kind: "invite", payload: null, to: "kora" });
    assert.deepEqual(await held, [[], [], [["invite", "mira"]]]);
    held = poll();
    const sent = await mira.post("A/app/messages", { to: "kora", body: "Hello", ref: "r1" });
    assert.deepEqual(await held, [[["Hello", false]], [], []]);
    assert.equal(
        (await mira.post("A/app/messages", { to: "kora", body: "Hello", ref: "r1" })).id,
        sent.id,
        "sent again after a lost answer",
    );
    held = poll();
    await mira.post("A/app/messages/with/kora/typing");
    assert.deepEqual(await held, [[], ["mira"], []]);

    held = poll();
    peer.revoke("kora");
    await fails(401, held);
});

test("where people go about their day, a friend whose call is answered hangs up", async () => {
    const own = await startService({ lively: true });
    try {
        const mira = client(own.peer.signIn({ as: "mira" }).token, own);
        const answering = async (callId) => {
            const { cursor, signalCursor } = await mira.get("A/app/messages/inbox");
            await mira.post("A/app/calls/signal", { callId, kind: "accept", payload: null, to: "kora" });
            const { signals } = await mira.get(`A/app/messages/poll?after=${cursor}&sig=${signalCursor}&wait=15`);
            return signals.map(({ from, callId, kind }) => [from, callId, kind]);
        };
        assert.deepEqual(await answering("call-0001"), [["kora", "call-0001", "hangup"]]);

        own.peer.signIn({ as: "kora" });
        own.peer.push({ type: "signal", from: "kora", to: "mira", callId: "call-0002", kind: "invite" });
        assert.deepEqual(await answering("call-0002"), [["kora", "call-0002", "hangup"]], "also where she has a PC of her own");
    } finally {
        await own.stop();
    }
});

test("a stranger can write only after an answer", async () => {
    const [mira, stranger] = [signedIn("mira"), signedIn("stranger_42")];
    const write = () => stranger.post("A/app/messages", { to: "mira", body: "Harbours?", ref: randomBytes(8).toString("hex") });
    assert.equal(
        (await mira.get("A/app/messages/inbox")).items.find((chat) => chat.with.username === "stranger_42").request,
        true,
    );
    await fails(409, write());
    await mira.put("A/app/messages/requests/stranger_42", { accept: true });
    assert.equal((await write()).mine, true);
    assert.equal((await mira.get("A/app/messages/inbox")).requests, 0);

    await signedIn("kora").ask("DELETE", "W/users/mira/follow");
    await fails(409, mira.post("A/app/messages", { to: "kora", body: "Still there?", ref: "r2" }));
    assert.equal((await mira.get("A/app/messages/inbox")).requests, 0, "whom one has written to is no stranger");
});

test("files go to those they were sent to, whole or in part", async () => {
    const [mira, kora, yuki] = [signedIn("mira"), signedIn("kora"), signedIn("yuki")];
    const { id, size } = await mira.post("A/app/messages/files?name=sealed.bin&sealed=true", Buffer.from("0123456789"));
    assert.equal(size, 10);
    await fails(404, kora.get(`A/app/messages/files/${id}`));
    await mira.post("A/app/messages", { to: "kora", body: "", ref: "f", files: [id] });
    await fails(404, yuki.get(`A/app/messages/files/${id}`));
    for (const [range, status, text, contentRange] of [
        [undefined, 200, "0123456789", undefined],
        ["bytes=2-4", 206, "234", "bytes 2-4/10"],
        ["bytes=7-", 206, "789", "bytes 7-9/10"],
        ["bytes=-2", 206, "89", "bytes 8-9/10"],
        ["bytes=0-99", 206, "0123456789", "bytes 0-9/10"],
        ["bytes=10-", 416, "", "bytes */10"],
    ]) {
        const answer = await kora.ask("GET", `A/app/messages/files/${id}`, undefined, range && { range });
        assert.deepEqual([answer.status, answer.text, answer.headers["content-range"]], [status, text, contentRange], range);
    }
    peer.push({ type: "expire", file: id });
    await fails(410, kora.get(`A/app/messages/files/${id}`));
    assert.equal((await kora.get("A/app/messages/with/mira")).items.at(-1).files[0].expired, true);
});

test("a lone per cent sign in an address stands for itself in its preview", async () => {
    const address = encodeURIComponent("https://a.example/100%");
    assert.equal((await signedIn("mira").get(`A/app/link-previews?url=${address}`)).title, "100%");
});

test("people who live here read and write sealed messages, and a phone's request is signed with the account's keys", async () => {
    const mira = signedIn("mira");
    const { userId } = await mira.get("A/app/e2e/me");
    const secrets = newSecrets();
    const me = identityOf({ id: userId }, secrets);
    const recoveryKey = randomBytes(20);
    const backup = backupOf(userId, secrets, recoveryKey);
    await fails(409, mira.put("A/app/e2e/me", { ...published(me, 2), backup }));
    await mira.put("A/app/e2e/me", { ...published(me, 1), backup });
    for (const time of ["first", "again"]) assert.ok(await mira.put("A/app/e2e/me", { ...published(me, 2), backup }), time);
    await fails(409, mira.put("A/app/e2e/me", { ...published(me, 1), backup }));
    await fails(409, mira.put("A/app/e2e/me", { ...published(me, 4), backup }));
    await fails(422, mira.put("A/app/e2e/me", { ...published(me, 2), generation: 3, backup }));

    const {
        keys: [kora],
    } = await mira.post("A/app/e2e/keys", { usernames: ["kora", "nobody"] });
    const { body } = peer.push({ type: "message", from: "kora", to: "mira", text: "Psst", game: "drumlin" });
    assert.deepEqual(openText(me, Buffer.from(kora.sign, "base64"), body), { text: "Psst", game: "drumlin", files: [] });
    const own = sealText(me, { id: kora.userId, encOpen: Buffer.from(kora.enc, "base64") }, { text: "Mine" });
    assert.equal(
        openText(me, Buffer.from(published(me).sign, "base64"), own).text,
        "Mine",
        "the sender's other PCs can read it too",
    );

    const { cursor, signalCursor } = await mira.get("A/app/messages/inbox");
    peer.push({ type: "remote", to: "mira", action: "play", slug: "drumlin", recoveryKey: base32(recoveryKey) });
    const {
        signals: [signal],
    } = await mira.get(`A/app/messages/poll?after=${cursor}&sig=${signalCursor}&wait=15`);
    const { signed, device } = JSON.parse(signal.payload);
    assert.equal(device, (await mira.get("A/app/setup")).you);
    const { p, s } = JSON.parse(signed);
    const context = `remote|${userId.replaceAll("-", "")}`;
    const length = Buffer.from([0, 0, 0, context.length]);
    assert.ok(
        verify(
            null,
            Buffer.concat([Buffer.from("pexlo-signal-v1"), length, Buffer.from(context + p)]),
            me.sign,
            Buffer.from(s, "base64"),
        ),
    );
});

test("a login goes from one vault to another, sealed, and then is gone", async () => {
    const [mira, tamsin, stranger] = [signedIn("mira"), signedIn("tamsin"), signedIn("stranger_42")];
    await fails(409, stranger.post("A/app/vault/shares", { to: "mira", envelope: "AAAA" }));
    const { id } = await mira.post("A/app/vault/shares", { to: "tamsin", envelope: "AAAA" });
    const {
        incoming: [share],
    } = await tamsin.get("A/app/vault/shares");
    assert.deepEqual([share.id, share.from, share.envelope], [id, { username: "mira", displayName: "Mira Holm" }, "AAAA"]);
    assert.equal((await stranger.ask("DELETE", `A/app/vault/shares/${id}`)).status, 404);
    assert.equal((await tamsin.ask("DELETE", `A/app/vault/shares/${id}`)).status, 204);
    assert.deepEqual((await mira.get("A/app/vault/shares")).outgoing, []);
});

test("the account changes its password, its picture and its devices", async () => {
    const [mira, other] = [signedIn("mira"), signedIn("mira")];
    const change = (currentPassword) => mira.post("A/app/account/password", { currentPassword, newPassword: "correct horse" });
    await fails(422, change("guess"));
    await change("mira");
    await change("correct horse");

    const png = Buffer.from("89504e470d0a1a0a0d0a2d2d00", "hex");
    const form = Buffer.concat([
        Buffer.from(
            '--b1\r\nContent-Disposition: form-data; name="file"; filename="avatar.png"\r\nContent-Type: image/png\r\n\r\n',
        ),
        png,
        Buffer.from("\r\n--b1--\r\n"),
    ]);
    const { text } = await mira.ask("POST", "A/app/account/avatar", form, { "content-type": "multipart/form-data; boundary=b1" });
    const shown = await client().ask("GET", JSON.parse(text).avatarUrl.replace(service.origin, "S"));
    assert.deepEqual([shown.headers["content-type"], shown.bytes], ["image/png", png]);

    const [, { id }] = await mira.get("A/app/account/devices");
    await mira.ask("DELETE", `A/app/account/devices/${id}`);
    await fails(401, other.get("A/profile"));
});

test("a channel's key moves on one step at a time", async () => {
    const [mira, kora] = [signedIn("mira"), signedIn("kora")];
    const [
        {
            channels: [{ id }],
        },
    ] = await mira.get("A/app/community/servers");
    const keys = `A/app/community/channels/${id}/keys`;
    const wrapped = (...names) => names.map((username) => ({ username, wrapped: "AAAA" }));
    for (const [who, epoch, names, status] of [
        [mira, 2, ["mira"], 409], // there is no first one yet
        [mira, 1, ["mira"], 204],
        [kora, 1, ["kora", "mira"], 409], // made at the same time as Mira's, and too late
        [mira, 1, ["kora"], 204], // handed on
        [kora, 2, ["kora", "mira"], 204],
        [mira, 1, ["yuki"], 204], // an older key for somebody who reads back
        [mira, 4, ["mira"], 409],
    ]) {
        assert.equal(
            (await who.ask("POST", keys, { epoch, envelopes: wrapped(...names) })).status,
            status,
            `${epoch} for ${names}`,
        );
    }
    const { epoch, mine } = await mira.get(keys);
    assert.deepEqual(
        [epoch, mine.map((key) => [key.epoch, key.from])],
        [
            2,
            [
                [1, "mira"],
                [2, "kora"],
            ],
        ],
    );
    await fails(404, signedIn("femi").get(keys));
});

test("community events reach members; a PC that lost its place starts over", async () => {
    const [mira, femi] = [signedIn("mira"), signedIn("femi")];
    const poll = (pc, query) => pc.get(`A/app/community/poll?voice=0&${query}`);
    const { cursor } = await poll(mira, "wait=0");
    const held = poll(mira, `wait=15&after=${cursor}`);
    peer.push({ type: "channel", from: "kora", channel: "general", text: "Ahoy" });
    const {
        events: [event],
    } = await held;
    assert.deepEqual(
        [event.type, event.data.message.author.username, event.data.message.body],
        ["message.create", "kora", "Ahoy"],
    );
    assert.deepEqual((await poll(femi, `wait=0&after=${cursor}`)).events, []);
    assert.equal((await poll(mira, "wait=15&after=5")).reset, true);
});

test("a script can mean some requests only, come after the deed, and change the true answer", async () => {
    const [mira, kora] = [signedIn("mira"), signedIn("kora")];
    const say = (kind) => mira.post("A/app/calls/signal", { to: "kora", callId: "call-0001", kind, payload: null });
    peer.script({ on: "POST A/app/calls/signal", where: { kind: "offer" }, status: 502 });
    peer.script({ on: "POST A/app/calls/signal", where: { kind: "answer" }, status: 502, done: true });
    await say("invite");
    await fails(502, say("offer"));
    await fails(502, say("answer"));
    const { signals } = await kora.get("A/app/messages/poll?after=0&sig=0&wait=0");
    assert.deepEqual(
        signals.map((signal) => signal.kind),
        ["invite", "answer"],
    );
    peer.script({ on: "GET A/profile", change: (profile) => ({ ...profile, displayName: "Somebody else" }) });
    assert.equal((await mira.get("A/profile")).displayName, "Somebody else");
});

test("a busy service turns every so many requests away, and does nothing for them", async () => {
    const mira = signedIn("mira");
    peer.busy(3);
    const answers = [];
    for (let asked = 0; asked < 6; asked++)
        answers.push(
            await mira.post("A/app/e2e/keys", { usernames: [] }).then(
                () => 200,
                (failure) => failure.status,
            ),
        );
    assert.deepEqual(answers, [200, 200, 429, 200, 200, 503]);
    peer.busy();
});

test("answers can be scripted, and requests awaited", async () => {
    const mira = signedIn("mira");
    const next = peer.request("GET A/app/games/{slug}");
    peer.script({ on: "GET A/app/games/{slug}", status: 502, body: { message: "Soon" } });
    await fails(502, mira.get("A/app/games/drumlin"));
    assert.deepEqual([(await next).path, (await next).by], ["/api/v1/desktop/app/games/drumlin", "mira"]);
    assert.equal((await mira.get("A/app/games/drumlin")).card.slug, "drumlin", "only once");
    for (const cut of [true, 4]) {
        peer.script({ on: "GET A/profile", body: { username: "mira" }, cut });
        await assert.rejects(mira.get("A/profile"), { code: "ECONNRESET" });
    }
    await mira.ask("POST", "S/_peer/push", { type: "message", from: "kora", to: "mira", text: "By network" });
    await fails(404, mira.post("S/_peer/push", { type: "message", from: "nobody", to: "mira", text: "Boo" }));
    assert.equal((await mira.get("A/app/messages/inbox")).items[0].last.body, "By network");
});

test("a service with a folder remembers its devices, files and numbers", async () => {
    const data = mkdtempSync(join(tmpdir(), "pexlo-service-test-"));
    try {
        let own = await startService({ data });
        const ca = readFileSync(own.ca, "utf8");
        const { token } = own.peer.signIn({ as: "mira" });
        const file = await client(token, own).post("A/app/messages/files?name=a.png", Buffer.from("picture"));
        const { seq } = await client(token, own).post("A/app/messages", {
            to: "kora",
            body: "Before",
            ref: "b",
            files: [file.id],
        });
        await own.stop();

        own = await startService({ data });
        assert.equal(readFileSync(own.ca, "utf8"), ca);
        const {
            items: [{ last }],
            cursor,
        } = await client(token, own).get("A/app/messages/inbox");
        assert.deepEqual([last.body, last.seq], ["Before", seq]);
        assert.ok(cursor >= seq);
        assert.equal((await client(token, own).ask("GET", `A/app/messages/files/${file.id}`)).text, "picture");
        await own.stop();
    } finally {
        rmSync(data, { recursive: true });
    }
});

function signedIn(as, platform = "WINDOWS") {
    return client(peer.signIn({ as, platform }).token);
}

/** Asks the service; get, post and put give the body, or reject with the refusal. */
function client(token = null, { origin, ca } = service) {
    const ask = (method, path, body, headers = {}) =>
        new Promise((resolve, reject) => {
            const url = origin + path.replace(/^[AWS]/, (place) => ({ A: "/api/v1/desktop", W: "/api/v1", S: "" })[place]);
            const type =
                body === undefined
                    ? {}
                    : { "content-type": Buffer.isBuffer(body) ? "application/octet-stream" : "application/json" };
            const call = request(
                url,
                {
                    method,
                    ca: readFileSync(ca),
                    headers: { ...type, ...(token && { authorization: `Bearer ${token}` }), ...headers },
                },
                async (answer) => {
                    const pieces = [];
                    try {
                        for await (const piece of answer) pieces.push(piece);
                    } catch (fault) {
                        return reject(fault);
                    }
                    return resolve({
                        status: answer.statusCode,
                        headers: answer.headers,
                        bytes: Buffer.concat(pieces),
                        text: Buffer.concat(pieces).toString(),
                    });
                },
            );
            call.on("error", reject);
            call.end(body === undefined || Buffer.isBuffer(body) ? body : JSON.stringify(body));
        });
    const value = async (...request) => {
        const { status, text } = await ask(...request);
        if (status >= 300) throw Object.assign(new Error(`${status} ${text}`), { status });
        return text ? JSON.parse(text) : null;
    };
    return {
        ask,
        get: (path, headers) => value("GET", path, undefined, headers),
        post: (path, body) => value("POST", path, body),
        put: (path, body) => value("PUT", path, body),
    };
}

const fails = (status, answer) => assert.rejects(answer, { status });

/** The backup that a PC leaves at the service: its secrets, sealed under the recovery key. */
function backupOf(userId, { enc, sign }, recoveryKey) {
    const id = Buffer.from(userId.replaceAll("-", ""), "hex");
    const nonce = randomBytes(12);
    const cipher = createCipheriv(
        "chacha20-poly1305",
        Buffer.from(hkdfSync("sha256", recoveryKey, id, "pexlo-e2e-backup-v1", 32)),
        nonce,
        { authTagLength: 16 },
    );
    const plaintext = Buffer.concat([Buffer.from(enc, "base64"), Buffer.from(sign, "base64"), Buffer.from([0, 0, 0, 1])]);
    cipher.setAAD(id, { plaintextLength: plaintext.length });
    return Buffer.concat([nonce, cipher.update(plaintext), cipher.final(), cipher.getAuthTag()]).toString("base64");
}

const base32 = (bytes) =>
    [...bytes]
        .map((byte) => byte.toString(2).padStart(8, "0"))
        .join("")
        .match(/.{5}/g)
        .map((bits) => "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567"[parseInt(bits, 2)])
        .join("")
        .match(/.{4}/g)
        .join("-");
