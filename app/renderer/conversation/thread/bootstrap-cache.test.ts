/*
 * Tests the bootstrap cache against a stubbed cloud service: how preloading merges responses, when
 * published states are accepted, which conversations are evicted, and when offline copies are
 * written. Each test gets a new query client and cache. Most tests build states from projections
 * whose first number is the revision, and then check which command IDs the cache holds for
 * conversation "c1".
 */
import type { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createAccountQueryClient } from '../../services/cloud/account-query-client';
import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import { createServiceResponse, stubCloudService } from '../../services/cloud/service-fixture';
import { offlineReadCache } from '../../services/session/offline-read-store';
import {
  pauseRequestsWhilePageRenders,
  waitUntilPageRendered,
} from '../../services/session/page-rendering';
import {
  command,
  control,
  frame,
  projection,
  record,
  snapshot,
  stateAfter,
} from '../actor/actor-records-fixture';
import {
  conversationWriteToken,
  removeConversationFromCache,
  storeConversationMetadata,
} from '../records/conversation-metadata';
import { getConversationBootstrapCache } from './bootstrap-cache';
import type { ConversationBootstrapCache } from './chat-thread';

let client: QueryClient;
let cache: ConversationBootstrapCache;

const conversation = (id = 'c1') =>
  ({ id, title: 'Chat', project_id: null, status: 'active' }) as const;
/**
 * Uses one number for both sequences, so a turn counts as acknowledged and has a place in the
 * execution order.
 */
const turn = (id: string, sequence: number, facts = {}) =>
  record(id, { actor_sequence: sequence, execution_sequence: sequence, ...facts });
const heldIds = () => cache.get('c1')?.projection.commands.map((held) => held.command.command_id);

/** Holds back each response to a request for the conversation's state until the test releases it. */
function delayProjections(metadata: () => unknown = () => conversation()) {
  // Holds the resolvers of unanswered requests in the order of their arrival; each call of the
  // returned function answers the oldest.
  const waiting: ((answer: ActorProjection | Response) => void)[] = [];
  stubCloudService(({ path }) =>
    path.includes('/projection') ? new Promise((answer) => waiting.push(answer)) : metadata(),
  );
  return async (answer: ActorProjection | Response) => {
    // The request may not have been sent yet when the test wants to answer it, so this waits for
    // it.
    await vi.waitFor(() => expect(waiting).not.toHaveLength(0));
    waiting.shift()?.(answer);
  };
}

/**
 * Builds a new state from the given events alone, so nothing carries over from an earlier call.
 * The write token is taken at the moment of publishing.
 */
const publish = (...events: Parameters<typeof stateAfter>[0]) =>
  cache.publishState(stateAfter(events), conversationWriteToken(client, 'c1'));

beforeEach(() => {
  client = createAccountQueryClient('ada');
  cache = getConversationBootstrapCache(client);
});
afterEach(() => {
  // Empties the client while the stubs and any fake timers are still in place.
  client.clear();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

it('preloads a conversation without waiting until the page has been rendered', async () => {
  const answer = delayProjections();
  const end = pauseRequestsWhilePageRenders();
  let isDrawn = false;
  // Records whether the rendering pause ended. If this flag is still false after the preload, the
  // preload can't have waited for the page.
  void waitUntilPageRendered().then(() => {
    isDrawn = true;
  });
  const loaded = cache.preload('c1');
  await answer(projection(1, [turn('a', 1)]));
  await loaded;
  expect(isDrawn).toBe(false);
  // Ends the pause, so that it doesn't hold back the tests that follow.
  end();
});

describe('preloading a conversation', () => {
  it('merges the response with updates that arrived during the request', async () => {
    const answer = delayProjections();
    storeConversationMetadata(client, conversation());
    const loaded = cache.preload('c1');
    // Published while the request is still pending. The response with revision 5 contains only
    // "b", so "a" can only survive through a merge.
    publish(projection(4, [turn('a', 1)], { has_more: true }));
    await answer(projection(5, [turn('b', 2)], { has_more: true }));
    await loaded;
    expect(heldIds()).toEqual(['a', 'b']);
  });

  it('keeps the cached state if the response is older or conflicts with it', async () => {
    const answer = delayProjections();
    storeConversationMetadata(client, conversation());
    publish(projection(4, [turn('a', 1)]));
    const held = cache.get('c1');
    // The cache holds revision 4. Revision 3 is older; revision 5 is newer, but gives command "a"
    // another text. Neither may change the cached projection.
    for (const late of [
      projection(3, [turn('old', 1)]),
      projection(5, [turn('a', 1, { command: { content: 'Another text' } })]),
    ]) {
      const loaded = cache.preload('c1', { revalidate: true });
      await answer(late);
      expect((await loaded).projection).toEqual(held?.projection);
    }
  });

  it('keeps no turns if the metadata of the conversation cannot be read', async () => {
    const answer = delayProjections(() => createServiceResponse({ detail: 'No access' }, 403));
    const loaded = cache.preload('c1');
    // The expectation is attached before the answer is released, so that the rejection already has
    // a handler when it occurs.
    const failed = expect(loaded).rejects.toThrow('No access');
    await answer(projection(1, [turn('a', 1)]));
    await failed;
    // The projection request itself succeeds here, so its turns could have reached the cache.
    // Polls because the entry may disappear only after the rejection.
    await vi.waitFor(() => expect(cache.get('c1')).toBeNull());
  });

  it('fails if the cloud service returns only an incremental update', async () => {
    const answer = delayProjections();
    const loaded = cache.preload('c1');
    const failed = expect(loaded).rejects.toThrow('Conversation bootstrap must be a durable');
    await answer(frame(1, []));
    await failed;
    expect(client.getQueryCache().findAll({ queryKey: ['conversation-bootstrap'] })).toEqual([]);
  });

  it('removes the least recently changed conversation from a full cache', async () => {
    stubCloudService(({ path }) => {
      // Takes the third path segment as the conversation ID: a path like "/x/y/chat7/projection"
      // splits into an empty string, "x", "y" and "chat7".
      const id = path.split(/[/?]/)[3] ?? '';
      return path.includes('/projection')
        ? {
            ...projection(1, []),
            conversation_id: id,
            control: { ...control(1), conversation_id: id },
          }
        : conversation(id);
    });
    // Loads 52 conversations into a cache that keeps 50, so two must go. "chat0" is the oldest but
    // protected, so "chat1" and "chat2" are removed and "chat3" stays.
    for (let index = 0; index < 52; index++) {
      // Gives each conversation a distinct time, because eviction sorts by the time of the last
      // update and real loads could fall within the same millisecond.
      vi.spyOn(Date, 'now').mockReturnValue(1_000_000 + index);
      await cache.preload(`chat${index}`, { getProtectedConversationId: () => 'chat0' });
    }
    expect(['chat0', 'chat1', 'chat2', 'chat3'].map((id) => cache.get(id) !== null)).toEqual([
      true,
      false,
      false,
      true,
    ]);
  });
});

describe('caching the state of an open chat', () => {
  it('leaves out commands that the service has not confirmed', () => {
    storeConversationMetadata(client, conversation());
    const unsent = { type: 'local_submitted', command: command('mine') } as const;
    // An unconfirmed prompt alone gives nothing to cache. Together with a projection, the state is
    // stored without the prompt.
    expect(publish(unsent)).toBe(false);
    expect(publish(projection(2, [turn('a', 1)]), unsent)).toBe(true);
    expect(heldIds()).toEqual(['a']);
  });

  it('does not restore a conversation that was removed from the cache', () => {
    storeConversationMetadata(client, conversation());
    const token = conversationWriteToken(client, 'c1');
    const state = stateAfter([projection(2, [])]);
    removeConversationFromCache(client, 'c1');
    expect(cache.publishState(state, token)).toBe(false);
    // Storing the metadata again doesn't make the old token valid: a write that began before the
    // removal stays rejected.
    storeConversationMetadata(client, conversation());
    expect(cache.publishState(state, token)).toBe(false);
    expect(cache.get('c1')).toBeNull();
  });

  it("doesn't replace a newer state with an older one, unless the older state comes directly from the cloud service", () => {
    storeConversationMetadata(client, conversation());
    const token = conversationWriteToken(client, 'c1');
    publish(projection(7, [turn('a', 1)]));
    const restored = stateAfter([projection(3, [turn('b', 1)])]);
    expect(cache.publishState(restored, token)).toBe(false);
    expect(heldIds()).toEqual(['a']);
    // The same state and token are now accepted, so the revision was the only reason for the
    // refusal. The older state replaces the newer one instead of being merged with it.
    expect(cache.publishState(restored, token, { authoritative: true })).toBe(true);
    expect(heldIds()).toEqual(['b']);
  });

  it('writes the offline copy once a second, at the end of a turn, and when the window closes', async () => {
    vi.useFakeTimers();
    stubCloudService(() => ({}));
    storeConversationMetadata(client, conversation());
    const write = vi.spyOn(offlineReadCache, 'writeList').mockResolvedValue();
    const running = { phase: 'running', active_command_id: 'a' } as const;
    const answerOf = (revision: number) =>
      turn('a', 1, { state: 'processing', snapshot: snapshot('a', revision) });
    // Publishes 500 revisions at intervals of 5 ms, 2.5 seconds in all. One write per second makes
    // two writes, and the changes after the second are still waiting.
    for (let revision = 1; revision <= 500; revision++) {
      publish(projection(revision, [answerOf(revision)], { control: running }));
      await vi.advanceTimersByTimeAsync(5);
    }
    expect(write).toHaveBeenCalledTimes(2);
    // The turn ends here, so the copy is written at once, without waiting for the rest of the
    // second.
    publish(projection(501, [turn('a', 1, { state: 'processed' })]));
    expect(write).toHaveBeenCalledTimes(3);
    // The second argument is a list of text pieces. `join()` puts commas between them, which gives
    // the JSON of the whole projection.
    const written = JSON.parse((write.mock.lastCall?.[1] ?? []).join());
    expect(written).toEqual(cache.get('c1')?.projection);
    // The immediate write also covered the waiting changes, so no further write follows.
    await vi.advanceTimersByTimeAsync(5000);
    expect(write).toHaveBeenCalledTimes(3);
    // The turn had already ended, so this change waits for its second until `pagehide` forces the
    // write.
    publish(projection(502, [turn('a', 1, { state: 'processed' })]));
    window.dispatchEvent(new Event('pagehide'));
    await vi.advanceTimersByTimeAsync(0);
    expect(write).toHaveBeenCalledTimes(4);
  });

  it('writes no offline copy of a conversation that was deleted in the meantime', async () => {
    vi.useFakeTimers();
    stubCloudService(() => ({}));
    storeConversationMetadata(client, conversation());
    const write = vi.spyOn(offlineReadCache, 'writeList').mockResolvedValue();
    publish(projection(1, []));
    removeConversationFromCache(client, 'c1');
    // Waits well beyond the one-second delay, so a write still scheduled after the removal would
    // show up.
    await vi.advanceTimersByTimeAsync(5000);
    expect(write).not.toHaveBeenCalled();
  });
});
