// Short notices between devices: ringing, hanging up, a phone's request. Each is delivered while it is fresh.

const freshFor = 2 * 60 * 1000;

/** `device` sends it to that one device only, `except` to all others. */
export function sendSignal(world, to, { from, callId, kind, payload }, { device = null, except = null } = {}) {
    const signals = world.passing.signals;
    while (signals.length > 0 && signals[0].at < Date.now() - freshFor) signals.shift();
    const signal = { id: world.next(), from, callId, kind, payload };
    signals.push({ at: Date.now(), to, device, except, signal });
    world.bells.ring(`messages ${to}`);
    return signal;
}

export const signalsFor = (world, device, after) =>
    world.passing.signals
        .filter(
            (one) =>
                one.signal.id > after &&
                one.to === device.username &&
                (one.device ?? device.id) === device.id &&
                one.except !== device.id,
        )
        .map((one) => one.signal);
