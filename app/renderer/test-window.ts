import { webcrypto } from 'node:crypto';

// The simulated browser lacks parts of the `crypto` interface. Replaces it by that of Node.js.
Object.defineProperty(globalThis, 'crypto', { value: webcrypto });

/**
 * Parses JSON with the simulated browser's `JSON`. Otherwise, objects would have Node.js's prototypes, and comparisons
 * would fail.
 */
Response.prototype.json = async function json() {
  return JSON.parse(await this.text());
};
