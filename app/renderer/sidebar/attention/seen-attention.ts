/*
 * Decides whether a chat's marker is unread by comparing its key with two remembered keys per
 * slot: the one present when the slot was first observed, and the one last marked as seen. Both
 * maps are loaded from storage once, then changed in memory and written back later, so another
 * instance only sees changes that were saved before it was constructed.
 */
import {
  parseStoredRecord,
  readStoredText,
  type WindowStorage,
  writeStoredText,
} from '../../services/navigation/window-storage';

const KEY = 'vostrel:sidebar-seen-v2:';

/**
 * Unreadable data gives an empty map, and entries that aren't strings are dropped.
 */
function readTexts(storage: WindowStorage | null, key: string): Map<string, string> {
  const entries = Object.entries(parseStoredRecord(readStoredText(storage, key)) ?? {});
  return new Map(
    entries.filter((entry): entry is [string, string] => typeof entry[1] === 'string'),
  );
}

/** Remembers for which chats the user has already seen the attention marker in the sidebar. */
export class SeenAttention {
  private readonly seen: Map<string, string>;
  private readonly baseline: Map<string, string>;
  private readonly startedAt: number;
  private readonly unsaved = new Set<'seen' | 'baseline'>();

  constructor(
    private readonly userId: string,
    private readonly storage: WindowStorage | null,
    now = Date.now(),
  ) {
    this.seen = readTexts(storage, this.getStorageKey('seen'));
    this.baseline = readTexts(storage, this.getStorageKey('baseline'));
    const startedKey = `${KEY}${userId}:started`;
    const started = Number(readStoredText(storage, startedKey));
    // A missing or malformed value becomes 0 or NaN, and both fail `> 0`. Only then is the current
    // time stored, so later sessions keep the first start time.
    this.startedAt = started > 0 ? started : now;
    if (!(started > 0)) writeStoredText(storage, startedKey, String(now));
  }

  isUnread = (slotKey: string, itemKey: string): boolean =>
    this.seen.get(slotKey) !== itemKey && this.baseline.get(slotKey) !== itemKey;

  markAsSeen(slotKey: string, itemKey: string): void {
    if (this.seen.get(slotKey) === itemKey) return;
    this.seen.set(slotKey, itemKey);
    this.save('seen');
  }

  observe(
    slotKey: string,
    itemKey: string | null,
    isLive: boolean,
    createdAt: number | null,
  ): void {
    // Only the first observation of a slot counts. Later results must not replace the baseline, or
    // they would never be unread.
    if (this.baseline.has(slotKey)) return;
    // Without a creation time, an item is new only if it is live.
    const isNew = isLive || (createdAt !== null && createdAt > this.startedAt);
    this.baseline.set(slotKey, isNew ? '' : (itemKey ?? ''));
    this.save('baseline');
  }

  private getStorageKey = (map: 'seen' | 'baseline') =>
    `${KEY}${this.userId}${map === 'baseline' ? ':baseline' : ''}`;

  /** Many chats can change at once, so all changes are written together in a microtask. */
  private save(map: 'seen' | 'baseline'): void {
    // Has to come before `add`: only the first change finds the set empty and queues a write, and
    // later ones join it.
    if (this.unsaved.size === 0) queueMicrotask(this.write);
    this.unsaved.add(map);
  }

  /**
   * An arrow function, because `queueMicrotask` calls it without `this`.
   */
  private write = () => {
    for (const map of this.unsaved) {
      writeStoredText(
        this.storage,
        this.getStorageKey(map),
        JSON.stringify(Object.fromEntries(this[map])),
      );
    }
    this.unsaved.clear();
  };
}
