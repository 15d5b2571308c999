import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createTestAccessToken } from '../session/test-tokens';
import { type BackendConnection, createBackendLifecycle } from './backend-lifecycle';

beforeEach(() => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

/**
 * Simulates a user who signs in and out. `start` is called for each new connection to the agent runtime. If it throws
 * an error, the connection fails.
 */
function simulateSignIn(start: (attempt: number) => void | Promise<void> = () => {}) {
  let token: string | null = null;
  const links: (BackendConnection & { isOpen: boolean })[] = [];
  const onLinkGone = vi.fn();
  const lifecycle = createBackendLifecycle({
    onConnectionClosing: onLinkGone,
    getAccessToken: () => token,
    getMainWindow: () => null,
    initializeBackend: async (hold) => {
      const link = {
        isOpen: true,
        isReady: () => link.isOpen,
        recover: async () => {},
        shutdown: async () => {
          link.isOpen = false;
        },
        refreshAuthenticationCredentials: async () => {},
        refreshToolCatalog: async () => {},
      };
      links.push(link);
      hold(link);
      await start(links.length);
    },
  });
  const assign = async (account: string | null) => {
    const previous = token;
    token = account && createTestAccessToken({ sub: account });
    lifecycle.handleDesktopAccessTokenAssigned(previous, token);
    await lifecycle.propagateAccessTokenChange('test');
    await new Promise((resolve) => setTimeout(resolve, 0));
  };
  const refreshSameToken = () => lifecycle.propagateAccessTokenChange('refreshed');
  return {
    lifecycle,
    onLinkGone,
    assign,
    refreshSameToken,
    open: () => links.map(({ isOpen }) => isOpen),
  };
}

it('signing in connects the agent runtime, and signing out closes its connection', async () => {
  const { lifecycle, onLinkGone, assign, open: getOpenConnections } = simulateSignIn();
  await assign('ada');
  await assign('ada');
  expect(getOpenConnections()).toEqual([true]);
  await assign('bob');
  expect(getOpenConnections()).toEqual([false, true]);
  await assign(null);
  expect(getOpenConnections()).toEqual([false, false]);
  expect(lifecycle.current()).toBeNull();
  expect(onLinkGone).toHaveBeenCalledTimes(2);
});

it('a refresh that returns the same access token keeps the agent runtime connected', async () => {
  const { assign, refreshSameToken, open } = simulateSignIn();
  await assign('ada');
  await refreshSameToken();
  expect(open()).toEqual([true]);
});

it('signing out and in while the agent runtime is being connected creates a new connection', async () => {
  let finish = () => {};
  const { assign, open } = simulateSignIn((attempt) =>
    attempt === 1 ? new Promise((resolve) => (finish = resolve)) : undefined,
  );
  await assign('ada');
  await assign(null);
  await assign('bob');
  expect(open()).toEqual([false]);
  finish();
  await vi.waitFor(() => expect(open()).toEqual([false, true]));
});

it("a failed connection to the agent runtime is retried automatically, or immediately at the user's request", async () => {
  const { lifecycle, assign, open } = simulateSignIn((attempt) => {
    if (attempt < 3) throw new Error(`No runtime ${attempt}.`);
  });
  await assign('ada');
  expect(open()).toHaveLength(1);
  expect(lifecycle.getFailure()).toBe('No runtime 1.');
  expect(lifecycle.current()).toBeNull();
  await vi.waitFor(() => expect(open()).toHaveLength(2));
  await lifecycle.recover();
  expect(open()).toHaveLength(3);
  expect(lifecycle.getFailure()).toBeNull();
});

it("the agent runtime isn't connected again after the application has started to quit", async () => {
  const { lifecycle, assign, open } = simulateSignIn(() => {
    throw new Error('No runtime.');
  });
  await assign('ada');
  await lifecycle.close();
  await lifecycle.recover().catch(() => {});
  expect(open()).toHaveLength(1);
});
