import { webcrypto } from 'node:crypto';

// The window of the tests has only a part of it.
Object.defineProperty(globalThis, 'crypto', { value: webcrypto });

/** As in a browser, what is read belongs to the window; Node.js would make foreign objects of it. */
Response.prototype.json = async function json() {
  return JSON.parse(await this.text());
};
