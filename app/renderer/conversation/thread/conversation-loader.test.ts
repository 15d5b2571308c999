/*
 * Runs a real `ConversationLoader`, with a real thread and bootstrap cache, against a stubbed
 * cloud service under fake timers. A test assigns a function to `answer`, opens the loader, moves
 * the clock with `settle`, and then checks what the thread holds. The stub stores the query of
 * each projection request in `sent`, while the loader's callbacks fill `seen` and `status`.
 * `beforeEach` replaces this shared state, so a test starts without requests or turns. The cases
 * follow a conversation from its first load through signals, frames, conflicts and reloads to
 * older pages.
 */
import type { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createAccountQueryClient } from '../../services/cloud/account-query-client';
import { createServiceResponse, stubCloudService } from '../../services/cloud/service-fixture';
import { offlineReadCache } from '../../services/session/offline-read-store';
import { command, frame, projection, record, snapshot } from '../actor/actor-records-fixture';
import { getConversationBootstrapCache } from './bootstrap-cache';
import { ConversationLoader, type LoaderStatus } from './conversation-loader';
import { type ConversationThread, createConversationThread } from './conversation-thread';

const RECORD = { id: 'c1', title: null, project_id: null, status: 'active' };
/**
 * Both sequences get the same number, so a turn has one clear position. `facts` is spread last and
 * can therefore replace a default, as the conflict tests do with `command`.
 */
const turn = (id: string, sequence: number, facts = {}) =>
  record(id, { actor_sequence: sequence, execution_sequence: sequence, ...facts });

let client: QueryClient;
let thread: ConversationThread;
let loader: ConversationLoader;
let status: Partial<LoaderStatus>;
let seen: [revision: number, source: string][];
/**
 * The stub calls whichever function is held here when a projection request reaches it. Assigning a
 * new function between two requests changes the service's next response.
 */
let answer: (query: URLSearchParams) => unknown;
let sent: URLSearchParams[];

function open(): void {
  loader = new ConversationLoader({
    conversationId: 'c1',
    thread,
    cache: getConversationBootstrapCache(client),
    onProjection: ({ control }, source) => seen.push([control.revision, source]),
    // Changes are partial and are merged, so `status` holds the last reported value of each field.
    // A field that a change leaves out keeps its earlier value.
    onStatus: (change) => Object.assign(status, change),
  });
}

const heldIds = () => [...thread.readState().commandsById.keys()];
const heldRevision = () => thread.readState().control?.revision;
/**
 * With 0 ms, the clock stands still, but timers that are already due and pending promise callbacks
 * get to run.
 */
const settle = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

/** Opens the conversation at revision 1, and clears the list of requests. */
async function openAt1(): Promise<void> {
  answer = () => projection(1, [turn('a', 1)]);
  open();
  await settle();
  sent.length = 0;
  seen.length = 0;
}

beforeEach(() => {
  // Names that aren't on this list, such as `performance` and `queueMicrotask`, keep their real
  // behavior.
  vi.useFakeTimers({
    toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'],
  });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(console, 'info').mockImplementation(() => {});
  client = createAccountQueryClient('ada');
  thread = createConversationThread('c1', null, [], () => {});
  status = {};
  seen = [];
  sent = [];
  stubCloudService(({ path }) => {
    // This check comes first, so a path ending in `/revision` gets this answer even if it also
    // contains `/projection`, and isn't counted in `sent`. Revision 2 is one ahead of the revision
    // 1 that most tests open with.
    if (path.endsWith('/revision')) return { revision: 2 };
    if (!path.includes('/projection')) return RECORD;
    const query = new URLSearchParams(path.split('?')[1]);
    sent.push(query);
    return answer(query);
  });
});
afterEach(() => {
  // Closes the loader while the fake timers and the stub are still in place, so that its requests
  // end before the real ones return.
  loader.close();
  client.clear();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

describe('opening a conversation', () => {
  it('reads it from the service once, and opens it from the cache later', async () => {
    answer = () => projection(1, [turn('a', 1)]);
    open();
    expect(status).toMatchObject({ isLoading: true, error: null });
    await settle();
    expect([heldIds(), status.isLoading, seen]).toEqual([['a'], false, [[1, 'history']]]);

    loader.close();
    // Empties the thread, so the turn that the second `open()` shows must come from the cache.
    thread.reset('c2');
    open();
    // There is no `settle` before this check, because the constructor applies cached history
    // synchronously.
    expect([heldIds(), status.isLoading]).toEqual([['a'], false]);
    expect(sent).toHaveLength(1);
  });

  it('immediately shows turns that were loaded in advance', async () => {
    answer = () => projection(1, [turn('a', 1)]);
    await getConversationBootstrapCache(client).preload('c1');
    open();
    expect([heldIds(), status.isLoading]).toEqual([['a'], false]);
  });

  it('loads changes that are announced while the first request is running', async () => {
    answer = () => projection(1, [turn('a', 1)]);
    open();
    // The history isn't loaded yet, so the loader just remembers this signal. After the load it
    // asks for the current revision, gets 2 from the stub, and requests a sync up to that
    // revision.
    loader.receiveSignal({ conversationId: 'c1', reason: 'subscription_started' });
    answer = () => projection(2, [turn('a', 1), turn('b', 2)]);
    expect(heldIds()).toEqual([]);
    await settle(10);
    expect(heldIds()).toEqual(['a', 'b']);
  });

  it('is retried until it succeeds', async () => {
    answer = () => createServiceResponse({ detail: 'Out of order' }, 500);
    open();
    await settle();
    expect(status).toMatchObject({ isLoading: false, error: 'Out of order' });
    answer = () => projection(1, [turn('a', 1)]);
    await settle(5000);
    expect([heldIds(), status.error]).toEqual([['a'], null]);
    // Leaves room for further retries. The count stays at 2, one failed and one successful
    // request, so a success ends the retrying.
    await settle(20_000);
    expect(sent).toHaveLength(2);
  });

  it('uses the offline copy of this device as soon as it can be read', async () => {
    const copy = vi.spyOn(offlineReadCache, 'read').mockResolvedValue(undefined);
    answer = () => createServiceResponse({ detail: 'Out of order' }, 500);
    open();
    await settle();
    expect(status.error).toBe('Out of order');
    // The service still fails at this point, so turn `a` can only come from the offline copy. This
    // works because the retry repeats the first load instead of refreshing.
    copy.mockImplementation(async (key) =>
      key.includes('/projection') ? JSON.stringify(projection(1, [turn('a', 1)])) : undefined,
    );
    await settle(5000);
    expect([heldIds(), status.error]).toEqual([['a'], null]);
  });

  it('ignores the response after another conversation was opened', async () => {
    answer = () => projection(1, [turn('a', 1)]);
    open();
    // The request is already running when the loader closes. Its late result must reach neither
    // the thread, which now belongs to `c2`, nor `onProjection`.
    loader.close();
    thread.reset('c2');
    await settle();
    expect([thread.readState().conversationId, heldIds(), seen]).toEqual(['c2', [], []]);
  });
});

describe('receiving realtime updates of a conversation', () => {
  it.each([300, 100])('combines all signals within %i ms into one request', async (pause) => {
    await openAt1();
    answer = () => projection(9, [turn('b', 2)]);
    const began = Date.now();
    let revision = 1;
    // Keeps sending signals until a request goes out, so it also shows that a steady stream of
    // signals can't postpone the request forever.
    while (sent.length === 0) {
      revision += 1;
      loader.receiveSignal({ conversationId: 'c1', reason: 'revision_observed', revision });
      await settle(pause);
    }
    expect(Date.now() - began).toBeGreaterThanOrEqual(1500);
    // The clock moves in steps of `pause`, so the request is noticed with some delay. For a pause
    // of 300 ms the accepted range is 1500 to just under 2100 ms, for 100 ms it is 1500 to just
    // under 1700 ms.
    expect(Date.now() - began).toBeLessThan(1500 + 2 * pause);
  });

  it('loads the newest prompts if the requested revision is outdated', async () => {
    await openAt1();
    // `prevRevision` equals the revision that the thread holds, so the loader can ask for command
    // `b` alone. The 409 response then makes it fall back to the newest turns.
    const change = { revision: 2, prevRevision: 1, commandIds: ['b'] };
    answer = () => createServiceResponse({ detail: 'Moved on' }, 409);
    loader.receiveSignal({ conversationId: 'c1', reason: 'publication_too_large', ...change });
    await settle();
    expect(String(sent[0])).toBe('command_ids=b&expected_revision=2');
    answer = () => projection(3, [turn('a', 1), turn('b', 2)]);
    await settle(400);
    expect(String(sent[1])).toBe('limit=5');
    expect([heldIds(), heldRevision()]).toEqual([['a', 'b'], 3]);
  });

  it('tries again if missed changes could not be read', async () => {
    await openAt1();
    answer = () => createServiceResponse({ detail: 'Out of order' }, 500);
    // The thread holds revision 1, so a frame with revision 3 leaves a gap. The frame isn't
    // applied, and the failed sync stays invisible to the user because the thread isn't in
    // conflict.
    loader.receiveProjection(frame(3, [turn('b', 2)]));
    await settle();
    expect([heldRevision(), status.error]).toEqual([1, null]);
    answer = () => projection(3, [turn('a', 1), turn('b', 2)]);
    await settle(5000);
    expect(heldRevision()).toBe(3);
  });

  it('waits between requests as long as the cloud service returns an older revision than it has announced', async () => {
    await openAt1();
    // `answer` still returns revision 1 although 3 was announced, so each response leaves the
    // thread behind. Without waits, the loader would repeat the request far more than 7 times in 2
    // seconds.
    loader.receiveProjection(frame(3, [turn('b', 2)]));
    await settle(2000);
    expect(sent.length).toBeLessThan(8);
    answer = () => projection(3, [turn('a', 1), turn('b', 2)]);
    await settle(400);
    expect(heldRevision()).toBe(3);
  });

  it("treats updates as new activity only after the conversation's history was loaded", async () => {
    answer = () => projection(1, []);
    open();
    // Arrives before the history, so it is reported as `history` although it is a frame. The
    // second entry in `seen` comes from the load itself, and the frame after it is the first one
    // reported as `live`.
    loader.receiveProjection(frame(1, []));
    await settle();
    loader.receiveProjection(frame(2, []));
    expect(seen).toEqual([
      [1, 'history'],
      [1, 'history'],
      [2, 'live'],
    ]);
  });
});

describe("a conflict between the window's copy of a chat and the service", () => {
  // Has the same ID and sequence as the loaded turn `a`, but a different text, so the two can't be
  // merged.
  const other = () => [turn('a', 1, { command: { content: 'Another text' } })];

  it('is resolved by loading the chat again', async () => {
    await openAt1();
    answer = () => projection(2, other());
    loader.receiveProjection(frame(2, other()));
    // The conflict is visible as soon as the frame is applied. The loader's own subscription to
    // the thread then requests the refresh that clears it.
    expect(thread.readState().degraded).not.toBeNull();
    await settle();
    expect(thread.readState()).toMatchObject({ degraded: null, control: { revision: 2 } });
    expect(sent).toHaveLength(1);
  });

  it('is reported to the user until the chat can be loaded again', async () => {
    await openAt1();
    answer = () => createServiceResponse({}, 500);
    loader.receiveProjection(frame(2, other()));
    await settle();
    expect(status.error).toMatch(/^Conversation state became inconsistent/);
    answer = () => projection(2, other());
    await settle(5000);
    expect(status.error).toBeNull();
  });
});

it('combines all reloads that are requested during a running one into a single request', async () => {
  await openAt1();
  const waiting: ((value: unknown) => void)[] = [];
  answer = () => new Promise((resolve) => waiting.push(resolve));
  // The first call starts a request, and the other two arrive while it is running. They share the
  // second request, so three calls lead to two responses in `waiting`.
  const [first, second, third] = [loader.reload(), loader.reload(), loader.reload()];
  await settle();
  expect(waiting).toHaveLength(1);
  waiting[0]?.(projection(2, [turn('b', 2)]));
  await first;
  await settle();
  expect(waiting).toHaveLength(2);
  waiting[1]?.(projection(3, [turn('c', 3)]));
  await Promise.all([second, third]);
  expect([heldRevision(), waiting.length]).toEqual([3, 2]);
});

it('loading older turns requests only the turns before the oldest loaded turn, and requests them only once', async () => {
  const waiting = command('waiting');
  answer = () => projection(5, [turn('d', 4), turn('c', 3)], { has_more: true });
  open();
  await settle();
  // This prompt isn't among the turns that the service returned. The expected query still starts
  // at sequence 3, the oldest loaded turn, so the pending prompt doesn't affect the position.
  thread.restorePendingCommand(waiting);
  answer = () => projection(5, [turn('b', 2, { snapshot: snapshot('b', 1) })], { has_more: false });
  await Promise.all([loader.loadOlder(), loader.loadOlder()]);
  expect(sent.slice(1).map(String)).toEqual([
    'before_transcript_sequence=3&before_actor_sequence=3&limit=10',
  ]);
  expect([heldIds().includes('b'), thread.readState().hasMore]).toEqual([true, false]);
  // The last page reported `has_more: false`, so this call returns without a request. The 2
  // requests are the opening and the one older page.
  await loader.loadOlder();
  expect(sent).toHaveLength(2);
});
