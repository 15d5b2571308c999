/** Texts that the device keeps for when the cloud cannot be reached. */
export interface OfflineReadCache {
  read(key: string): Promise<string | undefined>;
  write(key: string, text: string): Promise<void>;
  /** Removes every key that begins so. */
  remove(prefix: string): Promise<void>;
}

const DATABASE = 'vostrel-offline-reads-v1';
const STORE = 'reads';
const LAST_CHARACTER = '\uffff';
/** A slow or blocked database must never hold a request for long. */
const PATIENCE_MS = 1000;

/** Runs one transaction; whatever goes wrong, it answers what it has by then. */
function transact<Value>(
  mode: IDBTransactionMode,
  run: (store: IDBObjectStore) => IDBRequest<Value>,
): Promise<Value | undefined> {
  return new Promise((resolve) => {
    let value: Value | undefined;
    let database: IDBDatabase | undefined;
    let hasEnded = false;
    const end = () => {
      if (hasEnded) return;
      hasEnded = true;
      clearTimeout(timer);
      database?.close();
      resolve(value);
    };
    const timer = setTimeout(end, PATIENCE_MS);
    try {
      const opening = indexedDB.open(DATABASE, 1);
      opening.onupgradeneeded = () => opening.result.createObjectStore(STORE);
      opening.onerror = end;
      opening.onblocked = end;
      opening.onsuccess = () => {
        database = opening.result;
        if (hasEnded) {
          database.close();
          return;
        }
        const transaction = database.transaction(STORE, mode);
        transaction.oncomplete = end;
        transaction.onabort = end;
        transaction.onerror = end;
        const request = run(transaction.objectStore(STORE));
        request.onsuccess = () => {
          value = request.result;
        };
      };
    } catch {
      end();
    }
  });
}

export const offlineReadCache: OfflineReadCache = {
  async read(key) {
    const text: unknown = await transact('readonly', (store) => store.get(key));
    return typeof text === 'string' ? text : undefined;
  },
  async write(key, text) {
    await transact('readwrite', (store) => store.put(text, key));
  },
  async remove(prefix) {
    await transact('readwrite', (store) =>
      store.delete(IDBKeyRange.bound(prefix, prefix + LAST_CHARACTER)),
    );
  },
};
