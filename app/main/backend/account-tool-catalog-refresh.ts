interface RefreshedBackend {
  isReady(): boolean;
  refreshAuthenticationCredentials(): Promise<void>;
  refreshToolCatalog(reason: string): Promise<void>;
}

export interface ToolCatalogRefreshOptions {
  getBackend: () => RefreshedBackend | null;
  isBackendInitialized: () => boolean;
  onError?: (error: unknown) => void;
  retryBaseMs?: number;
}

const MAX_RETRY_MS = 30_000;

/**
 * Brings each change of the sign-in to the agent runtime, whenever it comes: what cannot be told at
 * once is noted, and outlives the `Backend` of the moment.
 */
export function createAccountToolCatalogRefreshController({
  getBackend,
  isBackendInitialized,
  onError,
  retryBaseMs = 1000,
}: ToolCatalogRefreshOptions) {
  let credentialsDirty = false;
  let catalogDirty = false;
  let catalogReason = 'active-account-changed';
  let queue: Promise<unknown> = Promise.resolve();
  let retryTimer: NodeJS.Timeout | null = null;
  let retryAttempt = 0;

  const readyBackend = () => {
    const backend = getBackend();
    return backend && isBackendInitialized() && backend.isReady() ? backend : null;
  };

  const scheduleRetry = () => {
    if (retryTimer || !(credentialsDirty || catalogDirty)) return;
    const delay = Math.min(retryBaseMs * 2 ** retryAttempt, MAX_RETRY_MS);
    retryAttempt += 1;
    retryTimer = setTimeout(() => {
      retryTimer = null;
      void enqueue();
    }, delay).unref();
  };

  const drain = async () => {
    const backend = readyBackend();
    if (!backend) return scheduleRetry();
    const taken = { credentialsDirty, catalogDirty, catalogReason };
    credentialsDirty = false;
    catalogDirty = false;
    try {
      if (taken.credentialsDirty) await backend.refreshAuthenticationCredentials();
      if (taken.catalogDirty) await backend.refreshToolCatalog(taken.catalogReason);
      clearTimeout(retryTimer ?? undefined);
      retryTimer = null;
      retryAttempt = 0;
    } catch (error) {
      credentialsDirty ||= taken.credentialsDirty;
      catalogDirty ||= taken.catalogDirty;
      scheduleRetry();
      throw error;
    }
  };

  const enqueue = (): Promise<unknown> => {
    queue = queue.then(drain).catch((error) => onError?.(error));
    return queue;
  };

  const mark = (accountChanged: boolean) => {
    credentialsDirty = true;
    catalogDirty ||= accountChanged;
  };

  return {
    markAccessTokenChangedDuringBackendInitialization: mark,

    async afterAccessTokenChange({
      accountChanged,
      reason,
    }: {
      accountChanged: boolean;
      reason: string;
    }): Promise<void> {
      mark(accountChanged);
      if (accountChanged) catalogReason = reason;
      if (readyBackend()) await enqueue();
    },

    async afterBackendInitialized(reason: string): Promise<void> {
      if (!credentialsDirty && !catalogDirty) return;
      if (catalogDirty) catalogReason = reason;
      await enqueue();
    },
  };
}
