import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { IncomingMessage } from 'node:http';
import { join } from 'node:path';
import { unescape as decodePercents } from 'node:querystring';
import { buffer } from 'node:stream/consumers';
import type { VisitorAccessRules } from './private-files';
import { getComparableFileName, HIDDEN_PATH, isPrivateFileName, listFiles } from './private-files';

/** Reads and returns the beginning of a response, or returns null if the response reveals a private file. */
export type ResponseCheck = (answer: IncomingMessage) => Promise<Buffer | null>;

/** The number of bytes at the beginning of a response that are compared with private files. */
const COMPARED = 64 * 1024;
/** Files that are never public: database journals, which may appear at any time, and caches with server code. */
const NEVER_PUBLIC = /\.(?:db|sqlite3?)-(?:wal|shm|journal)|\/node_modules\/\.(?!vite\/)/;

/** Leaves out characters that may change when a server reads a file as text: “\r”, and all that aren't ASCII. */
const textOf = (bytes: Buffer) => bytes.toString('latin1').replace(/[\r\u0080-\u00ff]/g, '');

/** Decodes an address repeatedly, as some servers do. Otherwise, a doubly encoded one could reach a private file. */
function decode(url: string): string {
  let address = Buffer.from(url, 'latin1').toString();
  for (let pass = 0; pass < 3; pass += 1) address = decodePercents(address);
  return address.normalize('NFKC').toLowerCase().replaceAll('\\', '/');
}

/** Returns the first bytes of private files that the URL may refer to. Responses that start with them are refused. */
async function findPrivateStarts(files: VisitorAccessRules, address: string, requestedAt: number) {
  // Refuses all responses: a response is refused if it starts with a returned text, and all start with an empty text.
  if (NEVER_PUBLIC.test(address)) return [''];
  const privateStarts = new Set<string>();
  const publicStarts = new Set<string>();
  const { servers, loaded } = await files.serverParts;
  // Doesn't cache the list of files, because apps can create files with secrets or data at any time.
  for (const path of await listFiles(files.root)) {
    const name = getComparableFileName(path);
    if (!address.includes(name)) continue;
    if (HIDDEN_PATH.test(name) && address.includes(`/${name}`)) return [''];
    const starts = (await files.isPrivate(path)) ? privateStarts : publicStarts;
    const isCode = starts === publicStarts || servers.has(path) || loaded.has(path);
    // If the server compiles this file, the response can begin with any text. An empty text matches every beginning.
    if (isCode && /\.[cm]?[jt]sx?$/.test(name) && address.includes(`/${name}`)) starts.add('');
    const file = join(files.root, path);
    const bytes = await buffer(createReadStream(file, { end: COMPARED })).catch(() => null);
    const status = await stat(file).catch(() => null);
    if (!bytes || !status) continue;
    const start = textOf(bytes);
    // If the file has changed since the request, adds only its first two characters, which are probably still the same.
    starts.add(status.ctimeMs > requestedAt ? start.slice(0, 2) : start);
  }
  return [...privateStarts].filter((start) => !publicStarts.has(start));
}

/** Returns a function that checks whether a response contains a private file, or null if no check is needed. */
export async function createResponseLeakCheck(requestUrl: string, rules: VisitorAccessRules) {
  // File systems may record a change up to 10 ms too early, so 20 ms are subtracted to be safe.
  const requestedAt = Date.now() - 20;
  const address = decode(requestUrl);
  const { files, names } = await rules.serverParts;
  const parts = [address, ...address.split(/[^\p{L}\p{N}_.-]+/u)];
  if (!parts.some(isPrivateFileName) && !names.some((name) => address.includes(name))) return null;
  // “/app.js” may refer to “public/app.js” or “dist/app.js”. If visitors may read both, the response isn't checked.
  const [, path = ''] = /^\/([^?\\%]+)(?:\?[^/\\%]*)?$/.exec(requestUrl) ?? [];
  const matchingFiles = [...files].filter((file) => `/${file}`.endsWith(`/${path}`));
  const arePrivate = await Promise.all(matchingFiles.map(rules.isPrivate));
  if (arePrivate.length > 0 && !arePrivate.includes(true)) return null;

  return async (answer: IncomingMessage) => {
    const privateStarts = await findPrivateStarts(rules, address, requestedAt);
    let receivedBytes = Buffer.alloc(0);
    if (privateStarts.length === 0) return receivedBytes;
    // Refuses compressed responses, because they can't be checked for private files.
    if (answer.headers['content-encoding']) return null;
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
