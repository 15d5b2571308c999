import { type FSWatcher, type Stats, statSync, watch } from 'node:fs';
import { stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { runWithPauses } from '../../../../../base/common/pausable-work';
import type { Unsubscribe } from '../../../../shell';

export interface FolderListener {
  /** An entry of the folder, or null when the system does not say which. */
  onChange(name: string | null, isRename: boolean): void;
  /** Nothing more is heard of the folder. */
  onStopped(error: Error): void;
}

interface FolderWatch {
  watcher: FSWatcher;
  listeners: Set<FolderListener>;
}

/** One for each folder, however many listen: the system has few of them to give. */
const watches = new Map<string, FolderWatch>();

/** Numbers of a deleted folder are given again at once; the time of its making is not. */
const identityOf = ({ dev, ino, birthtimeMs }: Stats) => `${dev} ${ino} ${birthtimeMs}`;

/** Whoever deletes a large folder makes thousands of them doubtful in the same moment. */
const doubtful = new Set<() => void>();

function* lookAtAll() {
  for (const look of doubtful) {
    doubtful.delete(look);
    look();
    yield undefined;
  }
}

function lookSoon(look: () => void): void {
  if (doubtful.size === 0) setImmediate(() => void runWithPauses(lookAtAll()));
  doubtful.add(look);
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
    // The system tells by the folder's own name that it was deleted or moved away. What then takes
    // its place is another folder, which this watch never hears of.
    if (isRename && text === basename(folder)) {
      if (watches.get(key) === opened) watches.delete(key);
      lookSoon(stopWhenGone);
    }
    for (const listener of Array.from(listeners)) listener.onChange(text, isRename);
  });
  watcher.on('error', stop);
  watches.set(key, opened);
  return opened;
}

/**
 * Fails when the folder is missing or the system has no watches left. A recursive watch also hears of all
 * that lies below, and names it by its path from the folder on.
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
