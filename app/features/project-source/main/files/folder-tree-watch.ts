import { lstat, readdir } from 'node:fs/promises';
import { dirname, join, sep } from 'node:path';
import { runWithPauses } from '../../../../../base/common/pausable-work';
import type { Unsubscribe } from '../../../../shell';
import { type FolderListener, watchFolder } from './folder-watch';

/** Says of a path below the root whether nobody wants to hear of that folder. */
export type LeftOut = (relativePath: string) => boolean;

export interface FolderTreeOptions {
  /** Asked before folders are walked; the root is ''. */
  findLeftOut: (folders: readonly string[]) => Promise<LeftOut>;
  /** The path below the root, or null when the system did not name the entry. */
  onChange: (relativePath: string | null) => void;
}

export interface FolderTreeWatch {
  /** Looks for folders that are no longer left out. */
  refresh(): Promise<void>;
  close(): void;
}

/** Folders read at a time: enough to keep the disk busy, and never the whole process. */
const READERS = 8;

interface Watched {
  close: Unsubscribe;
  /** The watched folders right in it: nobody looks through all others when it is gone. */
  below: Set<string>;
}

const parentOf = (folder: string) => (folder.includes(sep) ? dirname(folder) : '');

/**
 * Watches a folder with all that lies below it. Each folder has a watch of its own, found by a walk:
 * the system's recursive one stops the whole process while it begins. On macOS many do that as they
 * end, and one hears everything: there the walk only finds the folders that count.
 */
export async function watchFolderTree(
  root: string,
  { findLeftOut, onChange }: FolderTreeOptions,
): Promise<FolderTreeWatch> {
  const isOneForAll = process.platform === 'darwin';
  const watches = new Map<string, Watched>();
  /** What appeared, vanished or was replaced, and was not looked at yet. */
  const moved = new Set<string>();
  let isFollowing = false;
  let isRefreshDue = false;
  let refreshing: Promise<void> | null = null;
  let isClosed = false;
  let saidThatNoneAreLeft = false;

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
    if (isOneForAll && folder !== '') {
      watches.set(folder, { close() {}, below: new Set() });
      return;
    }
    try {
      const listener: FolderListener = {
        onChange: (name, isRename) => {
          const path = name && join(folder, name);
          if (path === null) onChange(null);
          else if (!watches.has(parentOf(path))) return;
          else if (isRename) follow(path);
          else onChange(path);
        },
        onStopped: () => forget(folder),
      };
      const close = watchFolder(join(root, folder), listener, { recursive: isOneForAll });
      watches.set(folder, { close, below: new Set() });
    } catch (error) {
      if (folder === '') throw error;
      const { code, message } = error as NodeJS.ErrnoException;
      const isExhausted = code === 'ENOSPC' || code === 'EMFILE';
      if (!isExhausted || saidThatNoneAreLeft) return;
      saidThatNoneAreLeft = true;
      console.warn(`Changes in some folders of ${root} go unnoticed:`, message);
    }
  };

  const walk = (starts: readonly string[], isLeftOut: LeftOut) =>
    new Promise<void>((resolve) => {
      const waiting = starts.filter((folder) => folder === '' || !isLeftOut(folder));
      let reading = 0;
      const read = async (folder: string) => {
        // Watched before it is read: what appears in between is heard of or found.
        add(folder);
        const entries = await readdir(join(root, folder), { withFileTypes: true }).catch(() => []);
        for (const entry of entries) {
          const path = join(folder, entry.name);
          if (entry.isDirectory() && !isLeftOut(path)) waiting.push(path);
        }
      };
      const next = () => {
        while (!isClosed && reading < READERS && waiting.length > 0) {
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

  function* tell(paths: readonly string[]) {
    for (const path of paths) {
      if (isClosed) return;
      onChange(path);
      yield undefined;
    }
  }

  const followAll = async () => {
    isFollowing = true;
    while (moved.size > 0 && !isClosed) {
      const paths = [...moved];
      moved.clear();
      const folders: string[] = [];
      for (const path of paths) {
        const status = await lstat(join(root, path)).catch(() => null);
        // A folder of the same name may be another one.
        forget(path);
        if (status?.isDirectory()) folders.push(path);
      }
      // Files may have come into a new folder before its watch: it is told of when all are heard.
      if (folders.length > 0) await walk(folders, await findLeftOut(folders));
      await runWithPauses(tell(paths));
    }
    isFollowing = false;
  };
  const follow = (path: string) => {
    moved.add(path);
    if (!isFollowing) void followAll();
  };

  const refreshAll = async () => {
    while (isRefreshDue && !isClosed) {
      isRefreshDue = false;
      const isLeftOut = await findLeftOut(['']);
      // What has taken the place of a root that is gone is another folder.
      if (watches.has('')) await walk([''], isLeftOut);
    }
  };
  /** One at a time: what changes while the folders are found is looked at once more. */
  const refresh = () => {
    isRefreshDue = true;
    refreshing ??= refreshAll().finally(() => {
      refreshing = null;
    });
    return refreshing;
  };
  add('');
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
