// The few ASN.1 values that a certificate is made of, in their DER form.

const encode = (tag, ...parts) => {
    const content = Buffer.concat(parts);
    return Buffer.concat([Buffer.from([tag]), lengthOf(content), content]);
};

export const sequence = (...parts) => encode(0x30, ...parts);
export const set = (...parts) => encode(0x31, ...parts);
export const octets = (bytes) => encode(0x04, bytes);
export const text = (value) => encode(0x0c, Buffer.from(value));
export const truth = () => encode(0x01, Buffer.from([0xff]));

/** A part that the surrounding structure knows by its number: `explicit` keeps the tag of the value inside. */
export const explicit = (number, ...parts) => encode(0xa0 | number, ...parts);
export const implicit = (number, bytes) => encode(0x80 | number, bytes);

export function integer(bytes) {
    let start = 0;
    while (start < bytes.length - 1 && bytes[start] === 0) start++;
    const digits = bytes.subarray(start);
    // A leading one bit would read as a negative number.
    return encode(0x02, digits[0] & 0x80 ? Buffer.from([0]) : Buffer.alloc(0), digits);
}

export const bits = (bytes, unused = 0) => encode(0x03, Buffer.from([unused]), bytes);

/** "2.5.29.17": the first two numbers share a byte, the others go in groups of seven bits. */
export function identifier(dotted) {
    const [first, second, ...rest] = dotted.split(".").map(Number);
    const bytes = [first * 40 + second];
    for (const number of rest) {
        const groups = [number & 0x7f];
        for (let left = number >>> 7; left > 0; left >>>= 7) groups.unshift((left & 0x7f) | 0x80);
        bytes.push(...groups);
    }
    return encode(0x06, Buffer.from(bytes));
}

/** Two-digit years up to 2049, four digits from then on: certificates allow nothing else. */
export function time(date) {
    const digits = date.toISOString().replace(/[-:T]|\.\d+/g, "");
    return date.getUTCFullYear() < 2050 ? encode(0x17, Buffer.from(digits.slice(2))) : encode(0x18, Buffer.from(digits));
}

function lengthOf({ length }) {
    if (length < 0x80) return Buffer.from([length]);
    const bytes = [];
    for (let left = length; left > 0; left >>>= 8) bytes.unshift(left & 0xff);
    return Buffer.from([0x80 | bytes.length, ...bytes]);
}
