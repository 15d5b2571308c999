/*
 * Looks for a newer release in a JSON feed and downloads its archive. `check` turns the feed into
 * an offer or null, and `download` takes such an offer. The archive is hashed while it is streamed
 * into a `.part` file, which gets its final name only once size and hash match. No state is kept
 * between calls.
 */
import { createHash } from 'node:crypto';
import { open, readdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord } from '../../../base/common/is-record';
import { ensurePrivateDirectory } from '../../../base/node/private-file';
import type { OfferedUpdate, ShellUpdates, UpdateFeed } from '../updates';

const FEED_FILE = 'latest-mac.json';
const PROGRESS_EVERY_MS = 200;

function readOffer(value: unknown, feed: UpdateFeed): OfferedUpdate {
  const { version, url, size, sha512 } = isRecord(value) ? value : {};
  const isWhole =
    typeof version === 'string' &&
    typeof url === 'string' &&
    typeof size === 'number' &&
    typeof sha512 === 'string';
  // The slash keeps the last path segment when `url` is relative: with a feed under `/mac`,
  // `app.zip` resolves to `/mac/app.zip` instead of `/app.zip`.
  const base = `${feed.url}/`;
  if (!isWhole || !URL.canParse(url, base)) throw new Error('The update feed could not be read.');
  return { version, url: new URL(url, base).href, size, sha512 };
}

async function request(feed: UpdateFeed, url: string, signal: AbortSignal): Promise<Response> {
  const isSameOrigin = new URL(url).origin === new URL(feed.url).origin;
  const response = await fetch(url, { signal, ...(isSameOrigin && { headers: feed.headers }) });
  if (!response.ok) throw new Error(`The update service answered with ${response.status}.`);
  return response;
}

/** Saves the downloaded archive. Rejects if its size or checksum differs from those in the update feed. */
async function saveArchive(
  response: Response,
  { size, sha512 }: OfferedUpdate,
  path: string,
  onProgress: Parameters<ShellUpdates['download']>[3],
): Promise<void> {
  const file = await open(path, 'w', 0o600);
  const digest = createHash('sha512');
  const startedAt = performance.now();
  let lastReportedAt = 0;
  let transferred = 0;
  try {
    for await (const chunk of response.body ?? []) {
      transferred += chunk.length;
      // Stops before the surplus chunk is written, so the file never grows beyond `size`. The
      // check after the loop then throws, because `transferred` is already too large.
      if (transferred > size) break;
      digest.update(chunk);
      await file.writeFile(chunk);
      const elapsed = performance.now() - startedAt;
      if (elapsed - lastReportedAt < PROGRESS_EVERY_MS) continue;
      lastReportedAt = elapsed;
      // The average since the start, not the current speed: 5,000,000 bytes after 2,000 ms give
      // 2,500,000. `elapsed` is at least 200 here, so it can't be zero.
      const bytesPerSecond = Math.round((transferred * 1000) / elapsed);
      onProgress({ percent: (transferred * 100) / size, bytesPerSecond, transferred, total: size });
    }
    await file.sync();
  } finally {
    await file.close();
  }
  if (transferred !== size || digest.digest('base64') !== sha512) {
    throw new Error('The downloaded update is damaged.');
  }
}

export const updates: ShellUpdates = {
  async check(feed, current, signal) {
    const response = await request(feed, `${feed.url}/${FEED_FILE}`, signal);
    const offer = readOffer(await response.json(), feed);
    const { default: semver } = await import('semver');
    if (!semver.valid(offer.version)) throw new Error('The update feed could not be read.');
    // `2.0.0-beta.1` has prerelease parts, so it is offered only with `allowsPrerelease`.
    const isWanted = current.allowsPrerelease || semver.prerelease(offer.version) === null;
    return isWanted && semver.gt(offer.version, current.version) ? offer : null;
  },

  async download(feed, update, folder, onProgress, signal) {
    await ensurePrivateDirectory(folder);
    const name = `${update.version.replace(/[^\w.+-]/g, '_')}.zip`;
    const path = join(folder, name);
    const partialPath = `${path}.part`;
    try {
      const response = await request(feed, update.url, signal);
      await saveArchive(response, update, partialPath, onProgress);
      await rename(partialPath, path);
    } catch (error) {
      // `force` accepts a missing file, because the request can fail before the file is created.
      await rm(partialPath, { force: true });
      throw error;
    }
    // Runs after the rename, so a failed download leaves earlier archives in place.
    for (const entryName of await readdir(folder)) {
      if (entryName !== name) await rm(join(folder, entryName), { recursive: true, force: true });
    }
    return path;
  },
};
