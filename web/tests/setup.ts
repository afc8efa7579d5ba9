// Debian's Node.js 18 has what pages call `crypto` in a module only.
import { webcrypto } from "node:crypto";

if (!globalThis.crypto) Object.assign(globalThis, { crypto: webcrypto });
