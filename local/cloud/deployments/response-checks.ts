import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { IncomingMessage } from 'node:http';
import { join } from 'node:path';
import { unescape as decodePercents } from 'node:querystring';
import { buffer } from 'node:stream/consumers';
import { HIDDEN_PATH, hasPrivateName, listFiles, type PrivateFileCheck, normalizeFileName } from './private-files';

/** Returns what had to be read of an answer, or null if that reveals a private file. */
export type ResponseCheck = (answer: IncomingMessage) => Promise<Buffer | null>;

/** In bytes. An answer that begins with so much of a private file is withheld. */
const COMPARED = 64 * 1024;
/** Journals of databases may exist only for a moment, and caches of packages can contain server code. */
const NEVER_PUBLIC = /\.(?:db|sqlite3?)-(?:wal|shm|journal)|\/node_modules\/\.(?!vite\/)/;

/** Leaves out what may change if a server reads a file as text: line endings, and all but ASCII characters. */
const textOf = (bytes: Buffer) => bytes.toString('latin1').replace(/[\r\u0080-\u00ff]/g, '');

/** Decodes an address as often as any server might. */
function decode(url: string): string {
  let address = Buffer.from(url, 'latin1').toString();
  for (let pass = 0; pass < 3; pass += 1) address = decodePercents(address);
  return address.normalize('NFKC').toLowerCase().replaceAll('\\', '/');
}

/** Recognizes answers in which an app sends its private files. Many servers offer their whole folder. */
export function createResponseChecks(root: string, { isPrivate, serverParts }: PrivateFileCheck) {
  /** Returns how the private files that an address may mean begin. Every answer begins with ''. */
  async function privateStarts(address: string, askedAt: number) {
    if (NEVER_PUBLIC.test(address)) return [''];
    const secret = new Set<string>();
    const shown = new Set<string>();
    const { servers, loaded } = await serverParts;
    // Secrets and data can be created at any time.
    for (const path of await listFiles(root)) {
      const name = normalizeFileName(path);
      if (!address.includes(name)) continue;
      if (HIDDEN_PATH.test(name) && address.includes(`/${name}`)) return [''];
      const starts = (await isPrivate(path)) ? secret : shown;
      // Some servers translate source code for browsers, which no comparison recognizes.
      const isCode = starts === shown || servers.has(path) || loaded.has(path);
      if (isCode && /\.[cm]?[jt]sx?$/.test(name) && address.includes(`/${name}`)) starts.add('');
      const file = join(root, path);
      const bytes = await buffer(createReadStream(file, { end: COMPARED })).catch(() => null);
      const status = await stat(file).catch(() => null);
      if (!bytes || !status) continue;
      const start = textOf(bytes);
      // The app may have sent the former content, which usually begins with the same characters.
      starts.add(status.ctimeMs > askedAt ? start.slice(0, 2) : start);
    }
    return [...secret].filter((start) => !shown.has(start));
  }

  /** Returns null if no private file can be at an address. */
  return async (url: string): Promise<ResponseCheck | null> => {
    // File systems round the times of changes down, by up to 10 ms.
    const askedAt = Date.now() - 20;
    const address = decode(url);
    const { files, names } = await serverParts;
    const parts = [address, ...address.split(/[^\p{L}\p{N}_.-]+/u)];
    if (!parts.some(hasPrivateName) && !names.some((name) => address.includes(name))) return null;
    const [, path = ''] = /^\/([^?\\%]+)(?:\?[^/\\%]*)?$/.exec(url) ?? [];
    const found = [...files].filter((file) => `/${file}`.endsWith(`/${path}`));
    if (found.length > 0 && !(await Promise.all(found.map(isPrivate))).includes(true)) return null;

    return async (answer) => {
      const starts = await privateStarts(address, askedAt);
      let read = Buffer.alloc(0);
      if (starts.length === 0) return read;
      // Some servers compress all answers, although the request doesn't allow it. These can't be compared.
      if (answer.headers['content-encoding']) return null;
      for await (const piece of answer.iterator({ destroyOnReturn: false })) {
        read = Buffer.concat([read, piece]);
        const text = textOf(read);
        if (starts.some((start) => text.startsWith(start))) return null;
        if (!starts.some((start) => start.startsWith(text)) || read.length > 4 * COMPARED) break;
      }
      return read;
    };
  };
}
