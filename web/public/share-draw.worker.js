// Draws a share's JPEG pictures on the canvas that feeds the call's video. Only the newest one is decoded.

const STILL = 900; // ms without a new picture, after which the other side would see the video stall

let canvas, context, timer;
let waiting = null;
let shown = null;
let drawing = false;
let stopped = false;
let drawnAt = 0;

onmessage = ({ data }) => {
    if (data.type === "init") {
        canvas = data.canvas;
        context = canvas.getContext("2d", { alpha: false });
        timer = setInterval(repeat, 500);
    } else if (data.type === "frame") {
        waiting = data.bytes;
        if (!drawing) void drawWaiting();
    } else if (data.type === "stop") {
        stopped = true;
        waiting = null;
        clearInterval(timer);
        shown?.close();
        close();
    }
};

async function drawWaiting() {
    drawing = true;
    while (waiting && !stopped) {
        const file = new Blob([waiting], { type: "image/jpeg" });
        waiting = null;
        const picture = await createImageBitmap(file).catch(() => null);
        if (stopped) picture?.close();
        else if (picture) show(picture);
    }
    drawing = false;
}

function show(picture) {
    const { width, height } = picture;
    if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
    const before = shown;
    shown = picture;
    draw();
    if (before) before.close();
    else postMessage({ type: "first", width, height });
}

function draw() {
    context.drawImage(shown, 0, 0);
    drawnAt = performance.now();
}

function repeat() {
    if (shown && !drawing && performance.now() - drawnAt >= STILL) draw();
}
