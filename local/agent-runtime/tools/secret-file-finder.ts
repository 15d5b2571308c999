import type { Dirent } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { mapWithConcurrency } from '../../../base/common/map-with-concurrency';
import { type PausableWork, runWithPauses } from '../../../base/common/pausable-work';
import { isSecretFileName } from './secret-file-in-call';

/** Git's own files, and packages, which anybody can install. */
const LEFT_OUT = /^(?:\.git|node_modules|bower_components|\.?venv|site-packages)$/;
const MOST_AT_ONCE = 16;
/** Two changes that follow each other sooner may leave a folder with the same time. */
const SETTLED_MS = 3_000;
/** Those of worktrees that are gone would stay for ever. */
const MOST_KNOWN = 100_000;

interface Contents {
  folders: string[];
  secrets: string[];
}

function* contentsOf(folder: string, entries: readonly Dirent[]): PausableWork<Contents> {
  const found: Contents = { folders: [], secrets: [] };
  for (const entry of entries) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) {
      if (!LEFT_OUT.test(entry.name)) found.folders.push(path);
    } else if (isSecretFileName(entry.name)) found.secrets.push(path);
    yield;
  }
  return found;
}

/** Files whose names say that they hold secrets. Only folders that have changed are read again. */
export class SecretFileFinder {
  readonly #known = new Map<string, Contents & { changedAt: number }>();

  async find(root: string): Promise<string[]> {
    if (this.#known.size > MOST_KNOWN) this.#known.clear();
    const secrets: string[][] = [];
    let folders = [root];
    while (folders.length > 0) {
      const found = await mapWithConcurrency(MOST_AT_ONCE, folders, (folder) => this.#look(folder));
      secrets.push(...found.map((contents) => contents.secrets));
      folders = found.flatMap((contents) => contents.folders);
    }
    return secrets.flat();
  }

  async #look(folder: string): Promise<Contents> {
    try {
      // Unlike the time of its last change, this one can't be set back.
      const { ctimeMs: changedAt } = await stat(folder);
      const known = this.#known.get(folder);
      if (known?.changedAt === changedAt) return known;
      const isSettled = changedAt < Date.now() - SETTLED_MS;
      const entries = await readdir(folder, { withFileTypes: true });
      const contents = await runWithPauses(contentsOf(folder, entries));
      if (isSettled) this.#known.set(folder, { ...contents, changedAt });
      return contents;
    } catch {
      // It may be gone by now.
      return { folders: [], secrets: [] };
    }
  }
}
