/*
 * Checks how the cached conversation behaves when renames, responses, removals and writes from
 * elsewhere overlap. A new title appears in the cache at once, while the requests to save it are
 * sent one after the other. Timestamps decide between competing versions, and write tokens keep
 * out updates that began before a removal. The tests control the order of events by holding back
 * responses of a stubbed service. The last group checks what `useConversationMetadata` makes of
 * this for a page.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, renderHook, waitFor } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import {
  createServiceResponse,
  type SentRequest,
  stubCloudService,
} from '../../services/cloud/service-fixture';
import {
  applyExternalTitleChange,
  conversationWriteToken,
  ensureConversationCached,
  fetchConversationMetadataQuery,
  readCachedConversation,
  removeConversationFromCache,
  renameConversation,
  storeConversationMetadata,
  updateCachedConversation,
} from './conversation-metadata';
import { useConversationMetadata } from './use-conversation-metadata';

/**
 * The default time is older than those the tests pass, so a test sets `updated_at` where the order
 * of versions matters.
 */
const record = (facts: Partial<Conversation> = {}): Conversation => ({
  id: 'c1',
  title: 'Old',
  project_id: 'proj_1',
  status: 'active',
  updated_at: '2026-01-01T00:00:00Z',
  ...facts,
});

let client: QueryClient;
const titleOf = (id = 'c1') => readCachedConversation(client, id)?.title;

beforeEach(() => {
  // Without retries, a failed request reaches the test at once instead of after several attempts.
  client = new QueryClient({ defaultOptions: { queries: { retry: false } } });
});
afterEach(() => {
  cleanup();
  client.clear();
  vi.unstubAllGlobals();
});

/** Stubs a service that holds back the response to each rename until the test provides it. */
function delayRenames() {
  // Holds the renames in the order in which they were sent. Its length shows how many have reached
  // the service, and `answer` completes one of them.
  const waiting: { title: string; answer: (response: Response) => void }[] = [];
  stubCloudService(({ method, body }: SentRequest) =>
    method === 'PATCH'
      ? new Promise((answer) => waiting.push({ title: (body as { title: string }).title, answer }))
      : record(),
  );
  return waiting;
}

describe('renaming a conversation', () => {
  it('saves one title after the other, and restores the last confirmed title after a failure', async () => {
    const sent = delayRenames();
    const first = renameConversation(client, record(), 'First');
    // The handler is attached immediately, so the later rejection becomes a plain value and is
    // never unhandled. The spaces around the title check that it is trimmed.
    const second = renameConversation(client, record(), ' Second ').catch((error) => error.message);
    expect(titleOf()).toBe('Second');
    // Both titles have been requested, but the second must wait until the first is answered.
    await waitFor(() => expect(sent).toHaveLength(1));
    sent[0]?.answer(
      createServiceResponse(record({ title: 'First', updated_at: '2026-01-02T00:00:00Z' })),
    );
    await first;
    // The response to the first rename must not replace the title that is still waiting to be
    // saved.
    expect(titleOf()).toBe('Second');

    await waitFor(() => expect(sent).toHaveLength(2));
    sent[1]?.answer(createServiceResponse({ detail: 'Title refused' }, 400));
    expect(await second).toBe('Title refused');
    // The title falls back to "First", which the service has confirmed, and not to "Old" from
    // before both renames.
    expect(titleOf()).toBe('First');
  });

  it('shows a title that another person has set later', async () => {
    stubCloudService(() => record({ title: 'Mine', updated_at: '2026-01-02T00:00:00Z' }));
    await renameConversation(client, record(), 'Mine');
    applyExternalTitleChange(client, 'c1', 'Theirs');
    expect(titleOf()).toBe('Theirs');
  });

  it('keeps the new title when an outdated response arrives', async () => {
    const sent = delayRenames();
    const renamed = renameConversation(client, record(), 'New');
    // This response carries a later time than the cached record, yet the pending rename takes
    // precedence over its old title.
    storeConversationMetadata(client, record({ updated_at: '2026-01-03T00:00:00Z' }));
    expect(titleOf()).toBe('New');
    await waitFor(() => expect(sent).toHaveLength(1));
    sent[0]?.answer(
      createServiceResponse(record({ title: 'New', updated_at: '2026-01-04T00:00:00Z' })),
    );
    await renamed;
    // An equal time isn't enough to replace the saved title. Only the record of January 5, which
    // is later, does so below.
    storeConversationMetadata(client, record({ updated_at: '2026-01-04T00:00:00Z' }));
    expect(titleOf()).toBe('New');
    storeConversationMetadata(
      client,
      record({ title: 'Newer', updated_at: '2026-01-05T00:00:00Z' }),
    );
    expect(titleOf()).toBe('Newer');
  });

  it('saves nothing for a conversation that was removed in the meantime', async () => {
    const sent = delayRenames();
    const first = renameConversation(client, record(), 'First');
    const second = renameConversation(client, record(), 'Second');
    await waitFor(() => expect(sent).toHaveLength(1));
    // Removed while the first request is under way and the second is still waiting. Both promises
    // must resolve, the second without a request, and the late response must not put the
    // conversation back into the cache.
    removeConversationFromCache(client, 'c1');
    sent[0]?.answer(createServiceResponse(record({ title: 'First' })));
    await Promise.all([first, second]);
    expect(sent).toHaveLength(1);
    expect(titleOf()).toBeUndefined();
  });
});

describe('the cached conversation', () => {
  it('ignores delayed updates that began before the conversation was removed from the cache', () => {
    ensureConversationCached(client, record());
    // Taken before the removal, so it belongs to the earlier entry. Caching the same id again must
    // not make it valid for the new entry.
    const token = conversationWriteToken(client, 'c1');
    removeConversationFromCache(client, 'c1');
    ensureConversationCached(client, record({ title: 'Again' }));
    storeConversationMetadata(client, record({ title: 'Late' }), token);
    updateCachedConversation(client, 'c1', null, token);
    // Has no token, but the record's id differs from that of the entry, so it is ignored as well.
    updateCachedConversation(client, 'c1', record({ id: 'other' }));
    expect(titleOf()).toBe('Again');
  });

  it('keeps changes that were made while it was being requested', async () => {
    let answer: ((response: Response) => void) | undefined;
    stubCloudService(
      () =>
        new Promise<Response>((resolve) => {
          answer = resolve;
        }),
    );
    const fetched = fetchConversationMetadataQuery(client, 'c1');
    // Waits until the request has started. A write before that wouldn't overlap with it.
    await vi.waitFor(() => expect(answer).toBeDefined());
    storeConversationMetadata(client, record({ title: 'Written' }));
    answer?.(createServiceResponse(record()));
    await fetched;
    expect(titleOf()).toBe('Written');
  });

  it('is requested again if its title was changed during the first request', async () => {
    ensureConversationCached(client, record());
    let reads = 0;
    stubCloudService(() => {
      reads++;
      // Changes the title in the middle of the first request, so its response may be outdated. The
      // second response provides the metadata, and `reads` proves that there is exactly one
      // repetition.
      if (reads === 1) updateCachedConversation(client, 'c1', record({ title: 'New' }));
      return record({ title: 'New', metadata: { git: { worktree_path: '/own' } } });
    });
    const fetched = await fetchConversationMetadataQuery(client, 'c1', { revalidate: true });
    expect(fetched.metadata).toEqual({ git: { worktree_path: '/own' } });
    expect(reads).toBe(2);
  });
});

describe('useConversationMetadata', () => {
  const wrapper = ({ children }: { children: ReactNode }) => (
    <QueryClientProvider client={client}>{children}</QueryClientProvider>
  );

  it('returns the conversation that the page has just created, even if the address does not contain its ID yet', async () => {
    // Answers with the id at the end of the requested path, so each conversation can be told
    // apart.
    stubCloudService(({ path }) => record({ id: path.split('/').at(-1) }));
    const { result, rerender } = renderHook(({ id }) => useConversationMetadata(id), {
      wrapper,
      initialProps: { id: null as string | null },
    });
    expect(result.current).toMatchObject({ conversation: null, isLoading: false });
    // The address has no id yet, so the hook shows the record that the page hands over.
    act(() => result.current.setConversation(record({ id: 'made' })));
    expect(result.current.conversation?.id).toBe('made');
    rerender({ id: 'c2' });
    expect(result.current.conversation).toBeNull();
    await waitFor(() => expect(result.current.conversation?.id).toBe('c2'));
    // The address now names "c2", so a record with another id must not take its place.
    act(() => result.current.setConversation(record({ id: 'made' })));
    expect(result.current.conversation?.id).toBe('c2');
    // Without an id in the address, the conversation created earlier must not reappear.
    rerender({ id: null });
    expect(result.current.conversation).toBeNull();
  });

  // The statuses 403 and 404 count as lost access. A 500 is reported as an error too, but says
  // nothing about access.
  it.each([
    [403, true],
    [404, true],
    [500, false],
  ])(
    'determines whether the user has lost access when the service responds with the status %i',
    async (status, accessLost) => {
      stubCloudService(() => createServiceResponse({ detail: 'No' }, status));
      const { result } = renderHook(() => useConversationMetadata('c1'), { wrapper });
      await waitFor(() => expect(result.current.error).toBe('No'));
      expect(result.current).toMatchObject({ accessLost, conversation: null, isLoading: false });
    },
  );
});
