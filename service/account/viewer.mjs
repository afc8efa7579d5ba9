// There is no TV here: this page plays one, for a PC on this machine. docs/link.md says what it speaks.

import { anyone, page, refuse } from "../server/http.mjs";
import { ticketFor } from "./devices.mjs";

const name = "This browser";

export const viewer = { "GET S/watch": anyone(showPage) };

function showPage({ world, query }) {
    const { username } = world.account(query.get("as") ?? "mira");
    const own = world.state.devices.filter((device) => device.username === username);
    const pc = own.findLast(({ linkHost }) => linkHost) ?? refuse(404, "No PC of this person has Pexlo Link on.");
    const tv = own.find((device) => device.name === name) ?? world.addDevice(username, { name, platform: "TV" }).device;
    const settings = { port: pc.linkHost.port, ticket: ticketFor(world, tv) };
    return page(`<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>Pexlo Link</title>
<style>
    body { height: 100vh; margin: 0; display: grid; place-items: center; background: #000; color: #e9eeeb; font: 16px system-ui; }
    video { max-width: 100vw; max-height: 100vh; }
    p { position: fixed; top: 0; }
</style>
<video autoplay></video><p role="status">Connecting...</p>
<script>(${watch})(${JSON.stringify(settings)})</script>
</html>`);
}

// Runs in the browser.
function watch({ port, ticket }) {
    const video = document.querySelector("video");
    const say = (text) => (document.querySelector("p").textContent = text);
    const socket = new WebSocket(`ws://127.0.0.1:${port}/`);
    const send = (message) => socket.send(JSON.stringify(message));
    const connection = new RTCPeerConnection();
    let channel;
    const input = (record) => channel?.readyState === "open" && (channel.send(JSON.stringify(record)), true);
    globalThis.viewer = { socket, connection, send, input };

    socket.onopen = () => send({ type: "ticket", ticket });
    socket.onclose = () => (connection.close(), say("The PC is no longer shown."));
    socket.onmessage = async ({ data }) => {
        const { type, ...message } = JSON.parse(data);
        if (type === "hello") send({ type: "start", quality: "high" });
        if (type === "problem") say(message.message);
        if (type === "candidate") await connection.addIceCandidate(message);
        if (type !== "offer") return;
        await connection.setRemoteDescription({ type, sdp: message.sdp });
        await connection.setLocalDescription();
        send({ type: "answer", sdp: connection.localDescription.sdp });
    };
    connection.onicecandidate = ({ candidate }) => candidate && send({ type: "candidate", ...candidate.toJSON() });
    connection.ondatachannel = (event) => (channel = event.channel);
    // In an element of its own, the sound does not make the picture wait.
    const audio = (viewer.audio = Object.assign(new Audio(), { autoplay: true }));
    connection.ontrack = ({ track }) => ((track.kind === "video" ? video : audio).srcObject = new MediaStream([track]));
    video.onresize = () => say("");
    onclick = () => audio.play();

    video.onmousemove = (event) =>
        input({ type: "move", x: event.offsetX / video.clientWidth, y: event.offsetY / video.clientHeight });
    video.onmousedown = onmouseup = ({ type, button }) => void input({ type: "button", button, down: type === "mousedown" });
    video.onwheel = ({ deltaX, deltaY }) => input({ type: "wheel", x: Math.sign(deltaX), y: Math.sign(deltaY) });
    video.oncontextmenu = () => false;
    onkeydown = onkeyup = ({ type, code }) => void input({ type: "key", code, down: type === "keydown" });
    setInterval(() => {
        const pad = navigator.getGamepads().find((one) => one?.mapping === "standard");
        const rounded = (count, at) => Array.from({ length: count }, (_, i) => Number((at(i) ?? 0).toFixed(3)));
        if (pad) input({ type: "pad", buttons: rounded(17, (i) => pad.buttons[i]?.value), axes: rounded(4, (i) => pad.axes[i]) });
    }, 16);
}
