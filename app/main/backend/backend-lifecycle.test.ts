import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createToken } from '../session/test-tokens';
import { type BackendLink, createBackendLifecycle } from './backend-lifecycle';

beforeEach(() => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

/** A sign-in whose links to the agent runtime start as the test says. */
function createSession(start: (attempt: number) => void | Promise<void> = () => {}) {
  let token: string | null = null;
  const links: (BackendLink & { isOpen: boolean })[] = [];
  const onLinkGone = vi.fn();
  const lifecycle = createBackendLifecycle({
    onLinkGone,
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
    token = account && createToken({ sub: account });
    lifecycle.handleDesktopAccessTokenAssigned(previous, token);
    await lifecycle.propagateAccessTokenChange('test');
    await new Promise((resolve) => setTimeout(resolve, 0));
  };
  return { lifecycle, onLinkGone, assign, open: () => links.map(({ isOpen }) => isOpen) };
}

it('follows the account: one link for each, none while signed out', async () => {
  const { lifecycle, onLinkGone, assign, open } = createSession();
  await assign('ada');
  await assign('ada');
  expect(open()).toEqual([true]);
  await assign('bob');
  expect(open()).toEqual([false, true]);
  await assign(null);
  expect(open()).toEqual([false, false]);
  expect(lifecycle.current()).toBeNull();
  // What the runtime of an account has asked is nothing for the next one.
  expect(onLinkGone).toHaveBeenCalledTimes(2);
});

it('builds a link anew when the user signed out and in while the first was starting', async () => {
  let finish = () => {};
  const { assign, open } = createSession((attempt) =>
    attempt === 1 ? new Promise((resolve) => (finish = resolve)) : undefined,
  );
  await assign('ada');
  await assign(null);
  await assign('bob');
  expect(open()).toEqual([false]);
  finish();
  await vi.waitFor(() => expect(open()).toEqual([false, true]));
});

it('tries a link that did not start again by itself, and at once when the user wants it', async () => {
  const { lifecycle, assign, open } = createSession((attempt) => {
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

it('builds no link any more once the application quits', async () => {
  const { lifecycle, assign, open } = createSession(() => {
    throw new Error('No runtime.');
  });
  await assign('ada');
  await lifecycle.close();
  await lifecycle.recover().catch(() => {});
  expect(open()).toHaveLength(1);
});
