// Puts the pictures that the graphics card encoded into a call, in place of the placeholders that the engine encoded.
// A viewer always starts at a keyframe, and never gets a picture without the one before it.

const BEHIND = 3; // pictures that may wait for one connection
const IDLE = 5000; // ms in which a connection has asked for nothing
const ASK_AGAIN = 500;

const queues = new Set(); // one a connection
let encoded = false;

onmessage = ({ data }) => {
    if (data.picture) {
        for (const queue of queues) offer(queue, { bytes: data.picture.slice(0), key: data.key });
    } else if (data.gap) {
        queues.forEach(restart);
    } else if ("encoded" in data) {
        encoded = data.encoded;
        queues.forEach(empty);
    }
};

onrtctransform = ({ transformer: { readable, writable } }) => {
    const queue = { pending: [], synced: false, idle: false, read: performance.now(), asked: 0 };
    queues.add(queue);
    askForKey(queue);
    const transform = (frame, output) => {
        if (fill(queue, frame)) output.enqueue(frame);
    };
    readable
        .pipeThrough(new TransformStream({ transform }))
        .pipeTo(writable)
        .catch(() => {})
        .finally(() => queues.delete(queue));
};

function offer(queue, picture) {
    if (performance.now() - queue.read > IDLE) {
        queue.idle = true;
        empty(queue);
    } else if (!queue.synced) {
        if (picture.key) queue.pending = [picture];
        else if (queue.pending.length > 0) queue.pending.push(picture);
    } else if (queue.pending.push(picture) > BEHIND) {
        restart(queue);
    } else if (queue.pending.length > 1) {
        postMessage({ more: true }); // the engine has dropped a placeholder
    }
}

/** Whether the frame goes out. */
function fill(queue, frame) {
    queue.read = performance.now();
    if (queue.idle) askForKey(queue);
    queue.idle = false;
    if (!encoded) return true;
    if (frame.type === "key") askForKey(queue); // the other side wants one
    if (!queue.synced) {
        if (queue.pending.length === 0) {
            if (queue.read - queue.asked > ASK_AGAIN) askForKey(queue);
            return false;
        }
        if (queue.pending.length > BEHIND) {
            restart(queue);
            return false;
        }
        queue.synced = true;
    }
    const picture = queue.pending.shift();
    if (picture) frame.data = picture.bytes;
    return picture !== undefined;
}

function empty(queue) {
    queue.pending = [];
    queue.synced = false;
}

function restart(queue) {
    empty(queue);
    askForKey(queue);
}

function askForKey(queue) {
    queue.asked = performance.now();
    postMessage({ key: true });
}
