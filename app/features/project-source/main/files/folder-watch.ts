import { type FSWatcher, type Stats, statSync, watch } from 'node:fs';
import { stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { runWithoutBlockingEventLoop } from '../../../../../base/common/pausable-work';
import type { Unsubscribe } from '../../../../shell';

export interface FolderListener {
  /** Called with the name of a changed entry, or null if the system doesn't say which one it is. */
  onChange(name: string | null, isRename: boolean): void;
  /** Called when the folder can't be watched any longer. */
  onStopped(error: Error): void;
}

const watches = new Map<string, SharedFolderWatch>();

/**
 * Returns a string that identifies a folder. It includes the creation time, because the inode number of a deleted
 * folder is soon reused.
 */
const identityOf = ({ dev, ino, birthtimeMs }: Stats) => `${dev} ${ino} ${birthtimeMs}`;

/**
 * Pending checks of whether a watched folder still exists. They run in short steps, because deleting a large folder
 * causes thousands of them at once.
 */
const pendingChecks = new Set<() => void>();

function* runPendingChecks() {
  for (const check of pendingChecks) {
    pendingChecks.delete(check);
    check();
    yield undefined;
  }
}

function scheduleCheck(check: () => void): void {
  if (pendingChecks.size === 0)
    setImmediate(() => void runWithoutBlockingEventLoop(runPendingChecks()));
  pendingChecks.add(check);
}

/** The watch for one folder. All listeners share it, because the system limits the number of watches. */
class SharedFolderWatch {
  private readonly listeners = new Set<FolderListener>();
  private readonly identity: string;
  private readonly watcher: FSWatcher;

  constructor(
    private readonly folder: string,
    private readonly key: string,
    recursive: boolean,
  ) {
    this.identity = identityOf(statSync(folder));
    this.watcher = watch(folder, { persistent: false, recursive });
    this.watcher.on('change', this.handleChange);
    this.watcher.on('error', this.stop);
    watches.set(key, this);
  }

  /** Returns a function that removes the listener. The watch is closed after its last listener was removed. */
  addListener(listener: FolderListener): Unsubscribe {
    this.listeners.add(listener);
    return () => {
      this.listeners.delete(listener);
      if (this.listeners.size > 0) return;
      this.watcher.close();
      this.makeWayForNewWatch();
    };
  }

  private makeWayForNewWatch(): void {
    if (watches.get(this.key) === this) watches.delete(this.key);
  }

  private handleChange = (type: string, name: string | Buffer | null): void => {
    const isRename = type === 'rename';
    const text = name === null ? null : String(name);
    // If the system reports the folder's own name, the folder was deleted or moved away. This watch doesn't cover a new
    // folder at the same path.
    if (isRename && text === basename(this.folder)) {
      this.makeWayForNewWatch();
      scheduleCheck(this.stopIfFolderIsGone);
    }
    for (const listener of Array.from(this.listeners)) listener.onChange(text, isRename);
  };

  private stopIfFolderIsGone = async (): Promise<void> => {
    const currentIdentity = await stat(this.folder).then(identityOf, () => null);
    if (currentIdentity !== this.identity) {
      this.stop(new Error(`The folder no longer exists: ${this.folder}`));
    }
  };

  private stop = (error: Error): void => {
    this.makeWayForNewWatch();
    this.watcher.close();
    for (const listener of Array.from(this.listeners)) listener.onStopped(error);
    this.listeners.clear();
  };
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
  const folderWatch = watches.get(key) ?? new SharedFolderWatch(folder, key, recursive);
  return folderWatch.addListener(listener);
}
