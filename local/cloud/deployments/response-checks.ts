import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { IncomingMessage } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { toComparable } from './own-addresses';
import type { VisitorAccessRules } from './private-files';

/** Reads and returns the beginning of a response, or returns null if the response reveals a private file. */
export type ResponseCheck = (answer: IncomingMessage) => Promise<Buffer | null>;

/** The number of bytes at the beginning of a response that are compared with private files. */
const COMPARED = 64 * 1024;
/** Files that are never public: database journals, which may appear at any time, and caches with server code. */
const NEVER_PUBLIC = /\.(?:db|sqlite3?)-(?:wal|shm|journal)|\/node_modules\/\.(?!vite\/)/;

/** Leaves out characters that may change when a server reads a file as text: “\r”, and all that aren't ASCII. */
const textOf = (bytes: Buffer) => bytes.toString('latin1').replace(/[\r\u0080-\u00ff]/g, '');

/** Returns a function that checks whether a response contains a private file, or null if no check is needed. */
export async function createResponseLeakCheck(requestUrl: string, rules: VisitorAccessRules) {
  // File systems may record a change up to 10 ms too early, so 20 ms are subtracted to be safe.
  const requestedAt = Date.now() - 20;
  const address = toComparable(`/${Buffer.from(requestUrl, 'latin1')}`);
  if (NEVER_PUBLIC.test(address)) return async () => null;
  const path = toComparable(requestUrl.replace(/\?.*/, ''));
  const known = await rules.findFiles(address);
  const isKnown = known?.some((file) => path.endsWith(`/${file.name}`));
  if (!known || (isKnown && !known.some((file) => file.isPrivate))) return null;

  async function readStart({ path }: { path: string }): Promise<string> {
    const bytes = await buffer(createReadStream(path, { end: COMPARED })).catch(() => Buffer.of());
    const { ctimeMs } = await stat(path).catch(() => ({ ctimeMs: 0 }));
    // If the file has changed since the request, only its first two characters are probably still the same.
    return textOf(bytes).slice(0, ctimeMs > requestedAt ? 2 : COMPARED);
  }

  return async (answer: IncomingMessage) => {
    const files = (await rules.findFiles(address)) ?? [];
    const publicFiles = files.filter((file) => !file.isPrivate);
    const privateFiles = files.filter((file) => file.isPrivate);
    let receivedBytes = Buffer.alloc(0);
    if (privateFiles.length === 0) return receivedBytes;
    const publicNames = publicFiles.map((file) => file.name);
    const distinct = privateFiles.filter((file) => !publicNames.includes(file.name));
    const isScript = /javascript/.test(`${answer.headers['content-type']}`);
    // Refuses compressed responses and compiled files, because they can't be compared with private files.
    if (answer.headers['content-encoding'] || distinct.some((file) => file.isClosed || isScript))
      return null;
    const publicStarts = await Promise.all(publicFiles.map(readStart));
    const starts = await Promise.all(privateFiles.map(readStart));
    const privateStarts = starts.filter((start) => !publicStarts.includes(start));
    for await (const piece of answer.iterator({ destroyOnReturn: false })) {
      receivedBytes = Buffer.concat([receivedBytes, piece]);
      const text = textOf(receivedBytes);
      if (privateStarts.some((start) => text.startsWith(start))) return null;
      const mayStillBePrivate = privateStarts.some((start) => start.startsWith(text));
      if (!mayStillBePrivate || receivedBytes.length > 4 * COMPARED) break;
    }
    return receivedBytes;
  };
}
