import { KeyedQueue } from '../../../../base/common/keyed-queue';

/** Texts that the device keeps for when the cloud cannot be reached. */
export interface OfflineReadCache {
  read(key: string): Promise<string | undefined>;
  write(key: string, text: string): Promise<void>;
  /** The same for a long text that grows: only the items that have changed are written. */
  writeList(key: string, commaSeparated: readonly string[]): Promise<void>;
  /** Removes every key that begins so. */
  remove(prefix: string): Promise<void>;
}

const DATABASE = 'vostrel-offline-reads-v1';
const STORE = 'reads';
const LAST_CHARACTER = '\uffff';
/** A slow or blocked database must never hold a request for long. */
const PATIENCE_MS = 1000;

/**
 * Runs one transaction; whatever goes wrong, it answers nothing. What it writes is written even if that
 * comes later.
 */
function transact<Value>(
  mode: IDBTransactionMode,
  run: (store: IDBObjectStore) => IDBRequest<Value>,
): Promise<Value | undefined> {
  return new Promise((resolve) => {
    let database: IDBDatabase | undefined;
    const end = (value?: Value) => {
      clearTimeout(timer);
      database?.close();
      resolve(value);
    };
    const giveUp = () => end();
    const timer = setTimeout(giveUp, PATIENCE_MS);
    try {
      const opening = indexedDB.open(DATABASE, 1);
      opening.onupgradeneeded = () => opening.result.createObjectStore(STORE);
      opening.onerror = giveUp;
      opening.onblocked = giveUp;
      opening.onsuccess = () => {
        database = opening.result;
        const transaction = database.transaction(STORE, mode);
        const request = run(transaction.objectStore(STORE));
        // Else it waits until the page has heard of each request, behind all that the page is drawing.
        transaction.commit();
        // A full device refuses only now what each request has taken for written.
        transaction.onabort = giveUp;
        transaction.oncomplete = () => end(request.result);
      };
    } catch {
      giveUp();
    }
  });
}

/** The list that was written last, which is the one that grows. */
let written: { key: string; items: readonly string[] } | null = null;

/** Each list is compared with the one before, which must have been written by then, or refused. */
const turns = new KeyedQueue();

const MOST_ITEMS = 99_999_999;
const itemKey = (listKey: string, index: number) => `${listKey}\0${String(index).padStart(8, '0')}`;

export const offlineReadCache: OfflineReadCache = {
  async read(key) {
    // A text, or the number of a list's items, which follow it: of an earlier, longer list there may be more.
    const readAll = (store: IDBObjectStore) =>
      store.getAll(IDBKeyRange.bound(key, itemKey(key, MOST_ITEMS)));
    const [held, ...items] = (await transact('readonly', readAll)) ?? [];
    if (typeof held === 'number') return items.slice(0, held).join();
    return typeof held === 'string' ? held : undefined;
  },
  writeList: (key, items) =>
    turns.run('lists', async () => {
      const before = written?.key === key ? written.items : [];
      const isWritten = await transact('readwrite', (store) => {
        for (const [index, item] of items.entries()) {
          if (item !== before[index]) store.put(item, itemKey(key, index));
        }
        return store.put(items.length, key);
      });
      written = isWritten === undefined ? null : { key, items };
    }),
  async write(key, text) {
    await transact('readwrite', (store) => store.put(text, key));
  },
  remove: (prefix) =>
    turns.run('lists', async () => {
      if (written?.key.startsWith(prefix)) written = null;
      await transact('readwrite', (store) =>
        store.delete(IDBKeyRange.bound(prefix, prefix + LAST_CHARACTER)),
      );
    }),
};
