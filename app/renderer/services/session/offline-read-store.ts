import { KeyedQueue } from '../../../../base/common/keyed-queue';

/** Stores responses of the cloud service on this device, for times without a connection. */
export interface OfflineReadCache {
  read(key: string): Promise<string | undefined>;
  write(key: string, text: string): Promise<void>;
  /** Stores a long text that was split at its commas. Writes only the parts that have changed since the last call. */
  writeList(key: string, commaSeparated: readonly string[]): Promise<void>;
  /** Removes all entries whose keys start with the prefix. */
  remove(prefix: string): Promise<void>;
}

const DATABASE = 'vostrel-offline-reads-v1';
const STORE = 'reads';
const LAST_CHARACTER = '\uffff';
/** A slow or blocked database must not delay requests for longer than this. */
const TIMEOUT_MS = 1000;

/**
 * Runs a transaction with a single request, and returns its result. Returns undefined after an error or a timeout.
 * After a timeout, a write may still succeed later.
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
    const timer = setTimeout(giveUp, TIMEOUT_MS);
    try {
      const opening = indexedDB.open(DATABASE, 1);
      opening.onupgradeneeded = () => opening.result.createObjectStore(STORE);
      opening.onerror = giveUp;
      opening.onblocked = giveUp;
      opening.onsuccess = () => {
        database = opening.result;
        const transaction = database.transaction(STORE, mode);
        const request = run(transaction.objectStore(STORE));
        // Commits explicitly. Otherwise, the transaction would only end after the page has handled its events, which
        // takes long while the page is rendering.
        transaction.commit();
        // Listens for `abort` too: if the disk is full, each request succeeds, but the transaction as a whole fails.
        transaction.onabort = giveUp;
        transaction.oncomplete = () => end(request.result);
      };
    } catch {
      giveUp();
    }
  });
}

/** The list that was written last, so that only the differences from it have to be written the next time. */
let lastList: { key: string; items: readonly string[] } | null = null;

const queue = new KeyedQueue();

const MAX_INDEX = 99_999_999;
const itemKey = (listKey: string, index: number) => `${listKey}\0${String(index).padStart(8, '0')}`;

export const offlineReadCache: OfflineReadCache = {
  async read(key) {
    const readAll = (store: IDBObjectStore) =>
      store.getAll(IDBKeyRange.bound(key, itemKey(key, MAX_INDEX)));
    const entries = await transact('readonly', readAll);
    const [textOrLength, ...items] = entries ?? [];
    if (typeof textOrLength === 'number') return items.slice(0, textOrLength).join();
    return typeof textOrLength === 'string' ? textOrLength : undefined;
  },
  writeList: (key, items) =>
    queue.run('lists', async () => {
      const previousItems = lastList?.key === key ? lastList.items : [];
      const isWritten = await transact('readwrite', (store) => {
        for (const [index, item] of items.entries()) {
          if (item !== previousItems[index]) store.put(item, itemKey(key, index));
        }
        return store.put(items.length, key);
      });
      lastList = isWritten === undefined ? null : { key, items };
    }),
  async write(key, text) {
    await transact('readwrite', (store) => store.put(text, key));
  },
  remove: (prefix) =>
    queue.run('lists', async () => {
      if (lastList?.key.startsWith(prefix)) lastList = null;
      await transact('readwrite', (store) =>
        store.delete(IDBKeyRange.bound(prefix, prefix + LAST_CHARACTER)),
      );
    }),
};
