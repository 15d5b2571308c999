import { RetrySchedule } from '../../../base/node/retry-schedule';
import { resolveAccountId } from '../../shared/access-token';
import { backendChannels } from '../../shared/channels/backend';
import { failureOf } from '../../shared/ipc-failure';
import { sendToRenderer, type WindowGetter } from '../window/send-to-renderer';
import { createAccountToolCatalogRefreshController } from './account-tool-catalog-refresh';

/** What the lifecycle needs to know of the link to the agent runtime. */
export interface BackendLink {
  isReady(): boolean;
  recover(): Promise<void>;
  shutdown(): Promise<void>;
  refreshAuthenticationCredentials(): Promise<void>;
  refreshToolCatalog(reason: string): Promise<void>;
}

export interface BackendLifecycleOptions<Link extends BackendLink> {
  getAccessToken: () => string | null;
  getMainWindow: WindowGetter;
  /** Asks the cloud service at once for the access token that is missing. */
  renewSignIn?: () => Promise<unknown>;
  /**
   * Builds the link for the account that is signed in, and hands it over by `hold` before it waits
   * for the runtime. Where it fails, it is tried again.
   */
  initializeBackend: (hold: (link: Link) => void) => Promise<void>;
  /** Called for the account that was and for the one that is; null is nobody. */
  onAccountChanged?: (accountId: string | null) => void;
  onLinkFailed?: () => void;
  /** The account's link is about to end: what it asked of the user concerns nobody any more. */
  onLinkGone?: () => void;
  /** Takes the place of all of this while the runtime's channels are played. */
  emitMockedRuntimeReady?: () => void;
}

export interface BackendLifecycle<Link extends BackendLink> {
  current(): Link | null;
  /** Why the link could not be built the last time; null while nothing speaks against it. */
  getFailure(): string | null;
  /** The user's own wish, or the computer's after it slept: whatever is missing is tried at once. */
  recover(): Promise<void>;
  /** For good. */
  close(): Promise<void>;
  /** Called inside each change of the access token. */
  handleDesktopAccessTokenAssigned(previous: string | null, next: string | null): void;
  propagateAccessTokenChange(reason: string): Promise<void>;
}

/**
 * The agent runtime follows the sign-in: the first token starts it, another account starts it anew,
 * and without a token it ends.
 */
export function createBackendLifecycle<Link extends BackendLink>({
  getAccessToken,
  getMainWindow,
  renewSignIn = async () => {},
  initializeBackend,
  onAccountChanged,
  onLinkFailed,
  onLinkGone,
  emitMockedRuntimeReady,
}: BackendLifecycleOptions<Link>): BackendLifecycle<Link> {
  let backend: Link | null = null;
  let isInitialized = false;
  let isInitializing = false;
  let lastAccessTokenAccountChanged = false;
  let isClosed = false;
  let failure: string | null = null;
  const retry = new RetrySchedule();

  const toolCatalog = createAccountToolCatalogRefreshController({
    getBackend: () => backend,
    isBackendInitialized: () => isInitialized,
    onError: (error) => console.error('Backend account credential/catalog sync failed:', error),
  });

  const shutdownBackendAfterAuthCleared = async (reason: string) => {
    const link = backend;
    // Emptied first: whoever looks from now on finds no link to an account that is gone.
    backend = null;
    isInitialized = false;
    failure = null;
    retry.reset();
    if (!link) return;
    onLinkGone?.();
    console.info('[auth] Shutting down desktop backend:', reason);
    try {
      await link.shutdown();
    } catch (error) {
      console.error('Failed to shut down backend after auth cleared:', error);
    }
    sendToRenderer(getMainWindow(), backendChannels.onDisconnect);
  };

  const initialize = async () => {
    if (isInitializing || isInitialized || isClosed || !getAccessToken()) return;
    isInitializing = true;
    let built: Link | null = null;
    try {
      await initializeBackend((link) => {
        if (isClosed) throw new Error('The application is quitting.');
        built = link;
        backend = link;
      });
      if (!getAccessToken()) {
        await shutdownBackendAfterAuthCleared('access token cleared during initialization');
      } else if (backend?.isReady()) {
        isInitialized = true;
        failure = null;
        retry.reset();
        await toolCatalog.afterBackendInitialized(
          'access-token-changed-during-backend-initialization',
        );
      }
    } catch (error) {
      console.error('Backend initialisation failed:', error);
      failure = failureOf(error, 'Something unexpected happened.').error;
      onLinkFailed?.();
      // One that is only half there can't be gone on with.
      if (built && built === backend) backend = null;
    }
    isInitializing = false;
    if (isInitialized || isClosed || !getAccessToken()) return;
    // Signed out and in again meanwhile: the link that was built is gone, and nobody builds another.
    if (failure === null && built !== backend) void initialize();
    else retry.schedule(initialize);
  };

  return {
    current: () => backend,
    getFailure: () => failure,
    async recover() {
      if (!getAccessToken()) await renewSignIn();
      else if (backend && isInitialized) await backend.recover();
      else {
        retry.reset();
        await initialize();
        if (failure !== null) throw new Error(failure);
      }
    },
    async close() {
      isClosed = true;
      retry.reset();
      await backend?.shutdown();
    },
    handleDesktopAccessTokenAssigned(previous, next) {
      const [before, now] = [resolveAccountId(previous), resolveAccountId(next)];
      lastAccessTokenAccountChanged = before !== now;
      if (lastAccessTokenAccountChanged) for (const id of [before, now]) onAccountChanged?.(id);
    },
    async propagateAccessTokenChange(reason) {
      const hasToken = getAccessToken() !== null;
      const accountChanged = lastAccessTokenAccountChanged;
      if (emitMockedRuntimeReady) {
        if (hasToken) emitMockedRuntimeReady();
        return;
      }
      if (!hasToken) {
        await shutdownBackendAfterAuthCleared(reason);
        return;
      }
      if (accountChanged && isInitialized) {
        toolCatalog.markAccessTokenChangedDuringBackendInitialization(true);
        await shutdownBackendAfterAuthCleared('active account changed');
      }
      if (isInitializing) {
        toolCatalog.markAccessTokenChangedDuringBackendInitialization(accountChanged);
      } else if (isInitialized) {
        await toolCatalog.afterAccessTokenChange({ accountChanged, reason });
      } else {
        void initialize();
      }
    },
  };
}
