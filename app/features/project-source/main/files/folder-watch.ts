import { type FSWatcher, type Stats, statSync, watch } from 'node:fs';
import { stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { runWithoutBlocking } from '../../../../../base/common/pausable-work';
import type { Unsubscribe } from '../../../../shell';

export interface FolderListener {
  /** Called with the name of a changed entry, or null if the system doesn't say which one it is. */
  onChange(name: string | null, isRename: boolean): void;
  /** Called when the folder can't be watched any longer. */
  onStopped(error: Error): void;
}

interface FolderWatch {
  watcher: FSWatcher;
  listeners: Set<FolderListener>;
}

/** One watch for each folder, shared by all its listeners, because the system limits their number. */
const watches = new Map<string, FolderWatch>();

/**
 * Returns a text that identifies a folder. It includes the creation time, because the inode number of a deleted folder
 * is soon reused.
 */
const identityOf = ({ dev, ino, birthtimeMs }: Stats) => `${dev} ${ino} ${birthtimeMs}`;

/** Pending checks whether watched folders still exist. Deleting a large folder causes thousands of them at once. */
const pendingChecks = new Set<() => void>();

function* runPendingChecks() {
  for (const check of pendingChecks) {
    pendingChecks.delete(check);
    check();
    yield undefined;
  }
}

function scheduleCheck(check: () => void): void {
  if (pendingChecks.size === 0) setImmediate(() => void runWithoutBlocking(runPendingChecks()));
  pendingChecks.add(check);
}

function open(folder: string, key: string, recursive: boolean): FolderWatch {
  const listeners = new Set<FolderListener>();
  const identity = identityOf(statSync(folder));
  const watcher = watch(folder, { persistent: false, recursive });
  const opened: FolderWatch = { watcher, listeners };

  const stop = (error: Error) => {
    if (watches.get(key) === opened) watches.delete(key);
    watcher.close();
    for (const listener of Array.from(listeners)) listener.onStopped(error);
    listeners.clear();
  };
  const stopWhenGone = async () => {
    const there = await stat(folder).then(identityOf, () => null);
    if (there !== identity) stop(new Error(`The folder is gone: ${folder}`));
  };
  watcher.on('change', (type, name) => {
    const isRename = type === 'rename';
    const text = name === null ? null : String(name);
    // The system reports the folder's own name if the folder was deleted or moved away. A folder that then takes its
    // place is a different one, which this watch doesn't cover.
    if (isRename && text === basename(folder)) {
      if (watches.get(key) === opened) watches.delete(key);
      scheduleCheck(stopWhenGone);
    }
    for (const listener of Array.from(listeners)) listener.onChange(text, isRename);
  });
  watcher.on('error', stop);
  watches.set(key, opened);
  return opened;
}

/**
 * Watches a folder. Throws if it is missing, or if the system has no watches left. A recursive watch also covers all
 * subfolders, and reports paths relative to the folder.
 */
export function watchFolder(
  folder: string,
  listener: FolderListener,
  { recursive = false } = {},
): Unsubscribe {
  const key = recursive ? join(folder, '**') : folder;
  const shared = watches.get(key) ?? open(folder, key, recursive);
  shared.listeners.add(listener);
  return () => {
    shared.listeners.delete(listener);
    if (shared.listeners.size > 0) return;
    shared.watcher.close();
    if (watches.get(key) === shared) watches.delete(key);
  };
}
