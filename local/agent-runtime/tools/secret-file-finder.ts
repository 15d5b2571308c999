import type { Dirent } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { mapWithConcurrency } from '../../../base/common/map-with-concurrency';
import { type PausableWork, runWithoutBlockingEventLoop } from '../../../base/common/pausable-work';
import { isSecretFileName } from './secret-file-in-call';

/** Matches the folders that aren't searched for secret files: git's own folder, and folders with installed packages. */
const LEFT_OUT = /^(?:\.git|node_modules|bower_components|\.?venv|site-packages)$/;
const MOST_AT_ONCE = 16;
/**
 * How long a folder must have been unchanged before its content is cached. Two changes in quick succession can have the
 * same timestamp, so the second one could be missed.
 */
const SETTLED_MS = 3_000;
/**
 * The maximum number of remembered folders. Without a limit, the folders of deleted worktrees would stay in the memory
 * forever.
 */
const MAX_REMEMBERED_FOLDERS = 100_000;

interface Contents {
  folders: string[];
  secrets: string[];
}

function* contentsOf(folder: string, entries: readonly Dirent[]): PausableWork<Contents> {
  const contents: Contents = { folders: [], secrets: [] };
  for (const entry of entries) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) {
      if (!LEFT_OUT.test(entry.name)) contents.folders.push(path);
    } else if (isSecretFileName(entry.name)) contents.secrets.push(path);
    yield;
  }
  return contents;
}

/**
 * Finds files whose names suggest that they contain secrets. Reads only folders that have changed since the last
 * search.
 */
export class SecretFileFinder {
  readonly #rememberedFolders = new Map<string, Contents & { changedAt: number }>();

  async find(root: string): Promise<string[]> {
    if (this.#rememberedFolders.size > MAX_REMEMBERED_FOLDERS) this.#rememberedFolders.clear();
    const secrets: string[][] = [];
    let folders = [root];
    while (folders.length > 0) {
      const contentsOfFolders = await mapWithConcurrency(MOST_AT_ONCE, folders, (folder) =>
        this.#readFolder(folder),
      );
      secrets.push(...contentsOfFolders.map((contents) => contents.secrets));
      folders = contentsOfFolders.flatMap((contents) => contents.folders);
    }
    return secrets.flat();
  }

  async #readFolder(folder: string): Promise<Contents> {
    try {
      // Compares `ctime`, because programs can set `mtime` to any value.
      const { ctimeMs: changedAt } = await stat(folder);
      const remembered = this.#rememberedFolders.get(folder);
      if (remembered?.changedAt === changedAt) return remembered;
      const isSettled = changedAt < Date.now() - SETTLED_MS;
      const entries = await readdir(folder, { withFileTypes: true });
      const contents = await runWithoutBlockingEventLoop(contentsOf(folder, entries));
      if (isSettled) this.#rememberedFolders.set(folder, { ...contents, changedAt });
      return contents;
    } catch {
      // Returns an empty result, because the folder may have been deleted in the meantime.
      return { folders: [], secrets: [] };
    }
  }
}
