import { RetrySchedule } from '../../../base/node/retry-schedule';
import { resolveAccountId } from '../../shared/access-token';
import { backendChannels } from '../../shared/channels/backend';
import { toIpcFailure } from '../../shared/ipc-failure';
import { sendToRenderer, type WindowGetter } from '../window/send-to-renderer';
import { createAccountToolCatalogRefreshController } from './account-tool-catalog-refresh';

/** The methods of the agent runtime's connection that `createBackendLifecycle` calls. */
export interface BackendConnection {
  isReady(): boolean;
  recover(): Promise<void>;
  shutdown(): Promise<void>;
  refreshAuthenticationCredentials(): Promise<void>;
  refreshToolCatalog(reason: string): Promise<void>;
}

export interface BackendLifecycleOptions<Connection extends BackendConnection> {
  getAccessToken: () => string | null;
  getMainWindow: WindowGetter;
  /** Immediately requests a new access token from the cloud service. */
  renewSignIn?: () => Promise<unknown>;
  /**
   * Connects to the agent runtime. Passes the connection to `hold` before it is ready, so that the caller can close it
   * early.
   */
  initializeBackend: (hold: (link: Connection) => void) => Promise<void>;
  /**
   * Called twice when the account changes: with the ID of the previous account, and then with that of the new one. The
   * ID is null if no user is signed in.
   */
  onAccountChanged?: (accountId: string | null) => void;
  onConnectionFailed?: () => void;
  /** Called before an account's connection closes, to withdraw the permission prompts of its agents. */
  onConnectionClosing?: () => void;
  reportMockedRuntimeReadyForTests?: () => void;
}

export interface BackendLifecycle<Connection extends BackendConnection> {
  current(): Connection | null;
  /** Returns why the last attempt to create the connection failed; null if there was no failure. */
  getFailure(): string | null;
  /** Immediately retries failed connections, after the computer has woken up or because the user asked for it. */
  recover(): Promise<void>;
  /** Closes the connection permanently, when the application quits. */
  close(): Promise<void>;
  handleDesktopAccessTokenAssigned(previous: string | null, next: string | null): void;
  propagateAccessTokenChange(reason: string): Promise<void>;
}

/**
 * Ties the agent runtime to the user's sign-in: starts it with the first access token, restarts it for another
 * account, and stops it when the user signs out.
 */
export function createBackendLifecycle<Connection extends BackendConnection>({
  getAccessToken,
  getMainWindow,
  renewSignIn = async () => {},
  initializeBackend,
  onAccountChanged,
  onConnectionFailed,
  onConnectionClosing,
  reportMockedRuntimeReadyForTests,
}: BackendLifecycleOptions<Connection>): BackendLifecycle<Connection> {
  let backend: Connection | null = null;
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
    // Sets `backend` to null before the connection is closed, so that nothing else uses the connection in the meantime.
    backend = null;
    isInitialized = false;
    failure = null;
    retry.reset();
    if (!link) return;
    onConnectionClosing?.();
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
    let built: Connection | null = null;
    try {
      await initializeBackend((link) => {
        if (isClosed) throw new Error('Vostrel is quitting.');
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
      failure = toIpcFailure(error, 'An unexpected error occurred.').error;
      onConnectionFailed?.();
      // The connection could not be initialized, so forget it, unless another one has replaced it.
      if (built && built === backend) backend = null;
    }
    isInitializing = false;
    if (isInitialized || isClosed || !getAccessToken()) return;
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
      const [previousAccountId, now] = [resolveAccountId(previous), resolveAccountId(next)];
      lastAccessTokenAccountChanged = previousAccountId !== now;
      if (lastAccessTokenAccountChanged)
        for (const id of [previousAccountId, now]) onAccountChanged?.(id);
    },
    async propagateAccessTokenChange(reason) {
      const hasToken = getAccessToken() !== null;
      const accountChanged = lastAccessTokenAccountChanged;
      // Resets the flag, because a refresh that returns the same token again assigns none.
      lastAccessTokenAccountChanged = false;
      if (reportMockedRuntimeReadyForTests) {
        if (hasToken) reportMockedRuntimeReadyForTests();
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
