/*
 * Checks how long repository sessions live and who may close them. Each test installs a resolver
 * that supplies fake sessions, then counts how often it is asked and whether close reaches the
 * session. Requests run through withRepositoryApplicationRequest, which also provides the current
 * scope and, for reading pull requests, enforces the deadline. The resolver and the open sessions
 * outlive a single call, so the resolvers are removed after each test.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { HostActionRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import type { RepositoryClient } from 'vostrel-sidecar-runtime/repository/repository-client';
import {
  closeRepositoryApplications,
  getCurrentHostActionScope,
  openRepositoryApplications,
  repositoryApplication,
  setRepositoryApplicationResolver,
  withRepositoryApplicationRequest,
} from './repository-application';

const sessionOf = () => ({ close: vi.fn(async () => {}) }) as unknown as RepositoryClient;

/**
 * A negative `timeLeft` gives a request whose deadline has already passed.
 */
const requestOf = (operationName: string, timeLeft = 60_000) =>
  HostActionRequest.fromPartial({
    operationName,
    conversationId: 'c',
    deadline: new Date(Date.now() + timeLeft),
  });

const uninstall: (() => void)[] = [];
const install = (resolve: (root: string) => Promise<RepositoryClient | null>) => {
  const remove = setRepositoryApplicationResolver(resolve);
  uninstall.push(remove);
  return remove;
};
afterEach(() => {
  // `splice(0)` empties the list while returning its entries, so a later test doesn't run the same
  // removal again.
  for (const remove of uninstall.splice(0)) remove();
});

it('requesting a repository session returns null if no resolver for sessions is registered', async () => {
  expect(await repositoryApplication('/shop')).toBeNull();
});

it('each call of repositoryApplication opens a new session for accessing the repository', async () => {
  const resolve = vi.fn(async () => sessionOf());
  install(resolve);
  // The two calls run one after the other, and this operation isn't a pull request read, so the
  // resolver is asked twice.
  const seen = await withRepositoryApplicationRequest(requestOf('git.push'), true, async () => {
    await repositoryApplication('/shop');
    await repositoryApplication('/shop');
    return getCurrentHostActionScope();
  });
  expect(resolve).toHaveBeenCalledTimes(2);
  expect(seen).toMatchObject({ conversationId: 'c', enabled: true });
  expect(getCurrentHostActionScope()).toBeUndefined();
});

describe('an operation that reads pull requests', () => {
  it('uses a single session, and closes it at the end', async () => {
    const session = sessionOf();
    const resolve = vi.fn(async () => session);
    install(resolve);
    const read = withRepositoryApplicationRequest(
      requestOf('repository.pr.list'),
      true,
      async () => {
        // Both calls start before either has a session, yet they must lead to a single call of the
        // resolver.
        const [one] = await Promise.all([repositoryApplication('/a'), repositoryApplication('/a')]);
        await one?.close();
        expect(session.close).not.toHaveBeenCalled();
        // Fails on purpose: the session must be closed even then, and the caller must still
        // receive this error.
        throw new Error('unreadable');
      },
    );
    await expect(read).rejects.toThrow('unreadable');
    expect(resolve).toHaveBeenCalledTimes(1);
    expect(session.close).toHaveBeenCalledTimes(1);
  });

  it('fails if its deadline has passed, even if it has a result by then', async () => {
    // Takes 60 ms. With -1 ms left, the operation must not even start; with 20 ms left, it starts
    // but the deadline passes before its result arrives.
    const operation = vi.fn(() => new Promise((resolve) => setTimeout(resolve, 60)));
    const run = (timeLeft: number) =>
      withRepositoryApplicationRequest(requestOf('repository.pr.files', timeLeft), true, operation);
    const timedOut = { name: 'TimeoutError', message: 'Pull request read timed out.' };
    await expect(run(-1)).rejects.toMatchObject(timedOut);
    expect(operation).not.toHaveBeenCalled();
    await expect(run(20)).rejects.toMatchObject(timedOut);
  });
});

it('closing a shared repository session keeps the session open for other callers', async () => {
  const session = sessionOf();
  const resolve = vi.fn(async () => session);
  install(resolve);
  // Here the calls share a session without a surrounding request, so no end of a request closes
  // it.
  const [one] = await Promise.all([repositoryApplication('/a'), repositoryApplication('/a')]);
  await one?.close();
  expect(resolve).toHaveBeenCalledTimes(1);
  expect(session.close).not.toHaveBeenCalled();
  await closeRepositoryApplications();
  // After closeRepositoryApplications, the earlier session must not be reused, so the resolver is
  // asked a second time.
  await repositoryApplication('/a');
  expect(resolve).toHaveBeenCalledTimes(2);
});

it("unregistering a session resolver that was already replaced doesn't close the sessions of the new resolver", async () => {
  const session = sessionOf();
  const removeOld = install(async () => null);
  install(async () => session);
  // Registers the session as open by hand, so that removing the old resolver would have something
  // to close by mistake.
  openRepositoryApplications.add(session);
  removeOld();
  expect(session.close).not.toHaveBeenCalled();
  expect(await repositoryApplication('/shop')).not.toBeNull();
  await closeRepositoryApplications();
  expect(session.close).toHaveBeenCalled();
});
