import { webcrypto } from 'node:crypto';

// Replaces `crypto` with the one from Node.js, because jsdom's lacks some functions.
Object.defineProperty(globalThis, 'crypto', { value: webcrypto });

/**
 * Parses JSON with the simulated browser's `JSON`. Otherwise, objects would have Node.js's prototypes, and comparisons
 * would fail.
 */
Response.prototype.json = async function json() {
  return JSON.parse(await this.text());
};
