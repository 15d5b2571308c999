import { createHash } from 'node:crypto';
import { appendFile, readFile } from 'node:fs/promises';
import type { IncomingMessage } from 'node:http';
import { join } from 'node:path';
import { PassThrough } from 'node:stream';
import { arrayBuffer } from 'node:stream/consumers';
import { getSha256OfFile } from '../../../base/node/file-digest';
import { pathExists } from '../../../base/node/path-exists';
import { listFilesWithGit } from './saved-files';

/** Matches program code. JavaScript is missing, because the app may have compiled it when it started. */
export const CODE = /\.(?:py|rb|pl|php|[cm]?ts|go|java|cs|rs|kt)$/i;
/** Matches code that visitors may upload. SQL files that nobody has uploaded may be backups of a database. */
const UPLOADABLE = new RegExp(`\\.sql$|${CODE.source}`, 'i');
/** The end of the record's file name. The file has the same name as the folder for the app's data. */
export const UPLOAD_RECORD_ENDING = '.uploads';
/** The maximum size of the requests that are searched for code, in bytes. Larger ones usually contain photos or videos. */
const MAX_UPLOAD_BYTES = 16 * 1024 * 1024;

/**
 * Records which code files visitors upload to an app, so that they can be opened again. All other code that the app saves
 * may be a backup. The record consists of hashes, because apps rename and move uploaded files.
 */
export function createUploadRecord(appFolder: string, dataFolder: string) {
  // The record is next to the folder for the app's data. So it is kept when a new version is published, the app doesn't
  // find it, and visitors can't read it.
  const recordFile = dataFolder + UPLOAD_RECORD_ENDING;
  let recorded = Promise.resolve();

  async function recordCode(files: Iterable<File | string>): Promise<void> {
    for (const file of files) {
      if (typeof file === 'string' || !UPLOADABLE.test(file.name)) continue;
      const hash = createHash('sha256').update(Buffer.from(await file.arrayBuffer()));
      await appendFile(recordFile, `${hash.digest('hex')}\n`);
    }
  }

  /** Returns whether a file has the same content as code that a visitor has uploaded. */
  async function has(path: string): Promise<boolean> {
    if (!UPLOADABLE.test(path)) return false;
    await recorded;
    try {
      const hashes = await readFile(recordFile, 'utf8');
      return hashes.includes(await getSha256OfFile(join(appFolder, path)));
    } catch {
      return false;
    }
  }

  return {
    /** Records the code in a request. Call this right before forwarding the request, so that no data is lost. */
    async add(request: IncomingMessage): Promise<void> {
      const { url = '', headers } = request;
      const { 'content-type': contentType = '', 'content-length': length } = headers;
      const isForm = contentType.startsWith('multipart/');
      // A request without a form can consist of a single file, whose name is in the address.
      if (!(isForm || UPLOADABLE.test(url)) || !(Number(length) <= MAX_UPLOAD_BYTES)) return;
      const body = new Uint8Array(await arrayBuffer(request.pipe(new PassThrough())));
      const readForm = () =>
        new Response(body, { headers: { 'Content-Type': contentType } }).formData();
      recorded = recorded
        .then(async () =>
          recordCode(isForm ? (await readForm()).values() : [new File([body], url)]),
        )
        .catch((error) => console.error('[deployments] an upload could not be recorded', error));
    },

    has,

    /** Finds the uploaded files. Committed files don't count, even if a visitor has uploaded the same code. */
    async find(): Promise<string[]> {
      if (!(await pathExists(recordFile))) return [];
      const args = ['ls-files', '--others', '--exclude=node_modules'];
      const uploads: string[] = [];
      for (const path of await listFilesWithGit(appFolder, ...args).catch(() => [])) {
        if (await has(path)) uploads.push(path);
      }
      return uploads;
    },
  };
}
