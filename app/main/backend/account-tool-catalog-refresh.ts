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

  const getReadyBackend = () => {
    const backend = getBackend();
    return backend && isBackendInitialized() && backend.isReady() ? backend : null;
  };

  const scheduleRetry = () => {
    if (retryTimer || !(credentialsDirty || catalogDirty)) return;
    const delay = Math.min(retryBaseMs * 2 ** retryAttempt, MAX_RETRY_MS);
    retryAttempt += 1;
    retryTimer = setTimeout(() => {
      retryTimer = null;
      void enqueueDelivery();
    }, delay).unref();
  };

  const deliverChanges = async () => {
    const backend = getReadyBackend();
    if (!backend) return scheduleRetry();
    const changes = { credentialsDirty, catalogDirty, catalogReason };
    credentialsDirty = false;
    catalogDirty = false;
    try {
      if (changes.credentialsDirty) await backend.refreshAuthenticationCredentials();
      if (changes.catalogDirty) await backend.refreshToolCatalog(changes.catalogReason);
      clearTimeout(retryTimer ?? undefined);
      retryTimer = null;
      retryAttempt = 0;
    } catch (error) {
      credentialsDirty ||= changes.credentialsDirty;
      catalogDirty ||= changes.catalogDirty;
      scheduleRetry();
      throw error;
    }
  };

  const enqueueDelivery = (): Promise<unknown> => {
    queue = queue.then(deliverChanges).catch((error) => onError?.(error));
    return queue;
  };

  const markChanged = (accountChanged: boolean) => {
    credentialsDirty = true;
    catalogDirty ||= accountChanged;
  };

  return {
    markAccessTokenChangedDuringBackendInitialization: markChanged,

    async afterAccessTokenChange({
      accountChanged,
      reason,
    }: {
      accountChanged: boolean;
      reason: string;
    }): Promise<void> {
      markChanged(accountChanged);
      if (accountChanged) catalogReason = reason;
      if (getReadyBackend()) await enqueueDelivery();
    },

    async afterBackendInitialized(reason: string): Promise<void> {
      if (!credentialsDirty && !catalogDirty) return;
      if (catalogDirty) catalogReason = reason;
      await enqueueDelivery();
    },
  };
}
