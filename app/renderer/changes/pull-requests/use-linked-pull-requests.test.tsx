/*
 * Renders `useLinkedPullRequests` with a real query client and a spied host call, and checks the
 * loading flags, warnings and titles that the hook derives. Each test links pull request 7 through
 * the chat's metadata, installs its spy before it opens the chat, and then settles the read with a
 * held promise or a fixed reply. Mocks and stubbed globals are undone after each test, so that no
 * reply carries over into the next one.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, renderHook } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { READY_BACKEND } from '../../../bridge/fake-bridge';
import { backendChannels } from '../../../shared/channels/backend';
import { hostPullRequests } from '../../pull-requests/host-pull-requests';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { stubMainProcessBridge } from '../../services/session/session-fixture';
import { createLinkedPullRequest, type LinkedPullRequest } from './linked-pull-requests';
import { useLinkedPullRequests } from './use-linked-pull-requests';

/**
 * The fixed part of a successful reply. Tests spread it and add `pullRequests`; the failing reply
 * also overrides `success` and `error`.
 */
const DONE = { success: true, error: undefined, failedNumbers: [], truncated: false };
const urlOf = (number: number) => `https://git.example/01/proj_0123456789ab/pulls/${number}`;
const summaryOf = (number: number) => ({
  number,
  url: urlOf(number),
  title: 'Mine',
  state: 'open',
  updatedAt: '',
  author: null,
  authorEmail: null,
  avatarUrl: null,
  urlAliases: [],
});

/**
 * Each call gets its own client, so no cached reply is shared between tests. Retries are off
 * because a rejected read would otherwise reach the hook's `error` only after the library's retry
 * delays. The argument of a later `rerender` takes the place of `named`.
 */
function openChat(conversation: Conversation) {
  const client = new QueryClient({ defaultOptions: { queries: { retry: false } } });
  const wrapper = ({ children }: { children: ReactNode }) => (
    <QueryClientProvider client={client}>{children}</QueryClientProvider>
  );
  return renderHook(
    (named: LinkedPullRequest | null) => useLinkedPullRequests(conversation, named, true),
    { wrapper, initialProps: null as LinkedPullRequest | null },
  );
}

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

it('returns the state “loading” while the details of a newly created pull request are requested', async () => {
  // Does nothing until the first request has been made; each request then replaces it with its own
  // resolver.
  let answer = () => {};
  vi.spyOn(hostPullRequests, 'listRepositoryPullRequests').mockImplementation((_chat, numbers) => {
    const pullRequests = numbers.map(summaryOf);
    // Leaves the request open until `answer` is called, so that the loading state can be observed
    // in between.
    return new Promise((resolve) => {
      answer = () => resolve({ ...DONE, pullRequests });
    });
  });
  const conversation = {
    id: 'chat',
    metadata: { pull_request: { number: 7, url: urlOf(7), state: 'MERGED' } },
  } as unknown as Conversation;
  const { result, rerender } = openChat(conversation);
  // `waitFor` repeats its callback until nothing throws. Answering inside it therefore also works
  // if the request starts after the first attempt, and resolving a promise twice has no effect.
  const isLoaded = () =>
    vi.waitFor(() => {
      answer();
      expect(result.current.isLoading).toBe(false);
      expect(result.current.entries.every(({ isConfirmed }) => isConfirmed)).toBe(true);
    });
  await isLoaded();
  // The numbers in the query key change from [7] to [7, 8], which starts a second request while
  // the reply for 7 stays in place as placeholder data.
  rerender(createLinkedPullRequest(urlOf(8)));
  expect(result.current.isLoading).toBe(true);
  // The unstored pull request is appended, so 7 comes first with its loaded title and 8 is the one
  // still waiting.
  expect(result.current.entries.map((entry) => entry.isTitleAwaited)).toEqual([false, true]);
  await isLoaded();
  expect(result.current.entries).toHaveLength(2);
});

it('reloads the pull requests as soon as this computer can receive host actions', async () => {
  const bridge = stubMainProcessBridge();
  const read = vi
    .spyOn(hostPullRequests, 'listRepositoryPullRequests')
    .mockResolvedValue({ ...DONE, success: false, error: 'Away', pullRequests: [] } as never);
  const conversation = {
    id: 'chat',
    metadata: { pull_request: { number: 7, url: urlOf(7), state: 'OPEN' } },
  } as unknown as Conversation;
  const { result } = openChat(conversation);
  await vi.waitFor(() => expect(result.current.warning).toBe('Away'));
  // Changes only what the next read returns. The warning stays until something triggers that read.
  read.mockResolvedValue({ ...DONE, pullRequests: [summaryOf(7)] });
  const report = (hostActionsAvailable: boolean) =>
    act(async () =>
      bridge.emit(backendChannels.onRuntimeAvailability, {
        ...READY_BACKEND,
        hostActionsAvailable,
      }),
    );
  // Losing availability must not cause a read, so the count stays at 1.
  await report(false);
  expect(read).toHaveBeenCalledTimes(1);
  await report(true);
  // Repeating `true` is not a new reconnect: both reports together raise the count from 1 to 2,
  // not to 3.
  await report(true);
  expect(read).toHaveBeenCalledTimes(2);
  await vi.waitFor(() => expect(result.current.warning).toBeNull());
});

it("uses the chat's title as the title of a pull request only if the real title can't be loaded", async () => {
  // Rejects the request that is currently open, so the test decides when loading fails.
  let fail = () => {};
  vi.spyOn(hostPullRequests, 'listRepositoryPullRequests').mockImplementation(
    () => new Promise((_, reject) => (fail = () => reject(new Error('Away')))),
  );
  const conversation = {
    id: 'chat',
    title: 'Totals',
    metadata: { pull_request: { number: 7, url: urlOf(7), state: 'OPEN' } },
  } as unknown as Conversation;
  const { result } = openChat(conversation);
  // Gives null while the title is awaited, which keeps the fallback title apart from a title that
  // is ready to be shown.
  const title = () => {
    const [entry] = result.current.entries;
    return entry?.isTitleAwaited ? null : entry?.title;
  };
  expect(title()).toBeNull();
  await vi.waitFor(() => {
    fail();
    expect(title()).toBe('Totals');
  });
  result.current.refresh();
  await vi.waitFor(() => expect(hostPullRequests.listRepositoryPullRequests).toBeCalledTimes(2));
  // The second request is still open here. The fallback stays because a query that has failed once
  // already counts as fetched, so its title is no longer awaited.
  expect(title()).toBe('Totals');
});
