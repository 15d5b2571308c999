import { lstat, readdir } from 'node:fs/promises';
import { dirname, join, sep } from 'node:path';
import { runWithoutBlockingEventLoop } from '../../../../../base/common/pausable-work';
import type { Unsubscribe } from '../../../../shell';
import { type FolderListener, watchFolder } from './folder-watch';

/** Returns whether a folder is excluded from watching. The path is relative to the root. */
export type IsExcludedFolder = (relativePath: string) => boolean;

export interface FolderTreeOptions {
  /**
   * Creates the filter for excluded folders. Called before each search, with the folders to search as paths relative to
   * the root.
   */
  createExclusionFilter: (folders: readonly string[]) => Promise<IsExcludedFolder>;
  /** Called with a changed path relative to the root, or null if the system didn't name the entry. */
  onChange: (relativePath: string | null) => void;
}

export interface FolderTreeWatch {
  /** Searches for folders that are no longer excluded, and watches them. */
  refresh(): Promise<void>;
  close(): void;
}

/** The number of folders that are read at the same time: enough to keep the disk busy without blocking other work. */
const FOLDERS_AT_ONCE = 8;

/** How long to wait after the root was deleted, before checking whether it was created again. */
const ROOT_CHECK_DELAY_MS = 1000;

interface Watched {
  close: Unsubscribe;
  /** The watched folders directly inside this one, so that they can be found quickly when this one is deleted. */
  below: Set<string>;
}

const parentOf = (folder: string) => (folder.includes(sep) ? dirname(folder) : '');

/**
 * Watches a folder and all its subfolders. On macOS, uses one recursive watcher, because closing many watchers blocks
 * the process. On other systems, uses one watcher for each folder, because starting a recursive watcher blocks the
 * process.
 */
export async function watchFolderTree(
  root: string,
  { createExclusionFilter, onChange }: FolderTreeOptions,
): Promise<FolderTreeWatch> {
  const hasSingleWatch = process.platform === 'darwin';
  const watches = new Map<string, Watched>();
  /**
   * Paths that were created, deleted or replaced. Each of them still has to be checked, because a new folder must be
   * watched, too.
   */
  const uncheckedPaths = new Set<string>();
  let isChecking = false;
  let isRefreshDue = false;
  let refreshing: Promise<void> | null = null;
  let hasStarted = false;
  let isClosed = false;
  let hasWarned = false;

  const forget = (folder: string) => {
    const watched = watches.get(folder);
    if (!watched) return;
    watched.close();
    watches.delete(folder);
    watches.get(parentOf(folder))?.below.delete(folder);
    for (const path of Array.from(watched.below)) forget(path);
  };

  const add = (folder: string) => {
    if (isClosed) return;
    if (folder !== '') watches.get(parentOf(folder))?.below.add(folder);
    if (watches.has(folder)) return;
    if (hasSingleWatch && folder !== '') {
      watches.set(folder, { close() {}, below: new Set() });
      return;
    }
    try {
      const listener: FolderListener = {
        onChange: (name, isRename) => {
          const path = name && join(folder, name);
          if (path === null) onChange(null);
          else if (!watches.has(parentOf(path))) return;
          else if (isRename) scheduleCheck(path);
          else onChange(path);
        },
        onStopped() {
          forget(folder);
          if (folder === '') setTimeout(() => scheduleCheck(''), ROOT_CHECK_DELAY_MS).unref();
        },
      };
      const close = watchFolder(join(root, folder), listener, { recursive: hasSingleWatch });
      watches.set(folder, { close, below: new Set() });
    } catch (error) {
      if (folder === '' && !hasStarted) throw error;
      const { code, message } = error as NodeJS.ErrnoException;
      const isExhausted = code === 'ENOSPC' || code === 'EMFILE';
      if (!isExhausted || hasWarned) return;
      hasWarned = true;
      console.warn(`Some folders in ${root} can't be watched for changes:`, message);
    }
  };

  const walk = (starts: readonly string[], isLeftOut: IsExcludedFolder) =>
    new Promise<void>((resolve) => {
      const waiting = starts.filter((folder) => folder === '' || !isLeftOut(folder));
      let reading = 0;
      const read = async (folder: string) => {
        // The folder is watched before it is read, so that each new entry is either reported or found.
        add(folder);
        const entries = await readdir(join(root, folder), { withFileTypes: true }).catch(() => []);
        for (const entry of entries) {
          const path = join(folder, entry.name);
          if (entry.isDirectory() && !isLeftOut(path)) waiting.push(path);
        }
      };
      const next = () => {
        while (!isClosed && reading < FOLDERS_AT_ONCE && waiting.length > 0) {
          reading += 1;
          void read(waiting.pop() ?? '').finally(() => {
            reading -= 1;
            next();
          });
        }
        if (reading === 0) resolve();
      };
      next();
    });

  function* reportChanges(paths: readonly string[]) {
    for (const path of paths) {
      if (isClosed) return;
      // The root itself has an empty path. If it was created again, everything in it may have changed.
      onChange(path || null);
      yield undefined;
    }
  }

  const checkPaths = async () => {
    isChecking = true;
    while (uncheckedPaths.size > 0 && !isClosed) {
      const paths = [...uncheckedPaths];
      uncheckedPaths.clear();
      const folders: string[] = [];
      for (const path of paths) {
        const status = await lstat(join(root, path)).catch(() => null);
        // Removes the old watch, because the path may belong to a new folder by now.
        forget(path);
        if (status?.isDirectory()) folders.push(path);
      }
      // Reports the new folders only after everything in them is watched, so that no new file is missed.
      if (folders.length > 0) await walk(folders, await createExclusionFilter(folders));
      await runWithoutBlockingEventLoop(reportChanges(paths));
    }
    isChecking = false;
  };
  const scheduleCheck = (path: string) => {
    uncheckedPaths.add(path);
    if (!isChecking) void checkPaths();
  };

  const refreshAll = async () => {
    while (isRefreshDue && !isClosed) {
      isRefreshDue = false;
      const isLeftOut = await createExclusionFilter(['']);
      if (watches.has('')) await walk([''], isLeftOut);
    }
  };
  /** Runs one search at a time. If folders change during a search, another one follows. */
  const refresh = () => {
    isRefreshDue = true;
    refreshing ??= refreshAll().finally(() => {
      refreshing = null;
    });
    return refreshing;
  };
  add('');
  hasStarted = true;
  await refresh();
  return {
    refresh,
    close() {
      isClosed = true;
      for (const { close } of watches.values()) close();
      watches.clear();
    },
  };
}
