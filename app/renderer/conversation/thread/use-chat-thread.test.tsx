/*
 * Runs the chat thread hook against a stubbed cloud service, through loading, live updates and
 * changes of conversation. The stub answers projection requests from `recorded`, so a test sets
 * that variable before the render that loads the chat. Live frames bypass the service and go
 * straight to the hook. The tests then read the hook's result, the thread store or the bootstrap
 * cache, all of which start afresh for each test.
 */
import { type QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, renderHook, waitFor } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { authChannels } from '../../../shared/channels/auth';
import { createAccountQueryClient } from '../../services/cloud/account-query-client';
import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import { stubCloudService } from '../../services/cloud/service-fixture';
import { getSearchTarget, setSearchTarget } from '../../services/navigation/search-target';
import { AuthProvider } from '../../services/session/auth-provider';
import { createSessionSnapshot } from '../../services/session/session-fixture';
import { command, frame, projection, record, snapshot, text } from '../actor/actor-records-fixture';
import { getConversationBootstrapCache } from './bootstrap-cache';
import { useChatThread } from './use-chat-thread';

const VIEWER = { id: 'ada', displayName: 'Ada', email: null };
const RUNNING = { phase: 'running', active_command_id: 'a' } as const;
/**
 * The command and its execution sequence stay the same, so a higher revision is a newer state of
 * one answer. An empty `answer` gives a snapshot without units: the turn runs but has no text yet.
 */
const answering = (revision: number, answer: string) =>
  record('a', {
    execution_sequence: 1,
    state: 'processing',
    snapshot: snapshot('a', revision, { units: answer ? [text(answer)] : [] }),
  });

let client: QueryClient;
let recorded: ActorProjection;
/**
 * The hook receives this same object on each render, so a test can announce a newly created
 * conversation by setting `current`.
 */
const made: { current: string | null } = { current: null };

const renderThread = (conversationId: string | null) =>
  renderHook(
    ({ id }) =>
      useChatThread({
        conversationId: id,
        chatSessionKey: 'page',
        locallyCreatedConversationIdRef: made,
        viewer: VIEWER,
      }),
    {
      initialProps: { id: conversationId },
      wrapper: ({ children }: { children: ReactNode }) => (
        <AuthProvider>
          <QueryClientProvider client={client}>{children}</QueryClientProvider>
        </AuthProvider>
      ),
    },
  );

beforeEach(() => {
  client = createAccountQueryClient('ada');
  recorded = projection(0, []);
  made.current = null;
  // `recorded` is read at each request, not when the stub is made, so a test can still change the
  // service's state after this setup.
  const { bridge } = stubCloudService(({ path }) =>
    path.includes('/projection')
      ? recorded
      : path.endsWith('/participants')
        ? []
        : { id: 'c1', title: null, project_id: null, status: 'active' },
  );
  bridge.answer(authChannels.bootstrapSession, () => createSessionSnapshot());
});
afterEach(() => {
  // Unmounting comes first, so that no mounted hook reacts while the cache is cleared.
  cleanup();
  client.clear();
  vi.unstubAllGlobals();
});

it('still shows a failed prompt when the user returns to the chat', async () => {
  const cache = getConversationBootstrapCache(client);
  // The failed prompt exists only in the local cache, because the service's projection is empty.
  // It must be there while the chat loads and must also survive the arrival of that projection.
  cache.registerPending(command('lost'));
  cache.settlePending('c1', 'lost', { error: 'Not sent' });
  const { result } = renderThread('c1');
  expect(result.current.isLoading).toBe(true);
  // A function, because the store's state has to be read again after loading.
  const entry = () => result.current.threadStore.state.commandsById.get('lost');
  expect(entry()).toMatchObject({ state: 'submission_failed', submissionError: 'Not sent' });
  await waitFor(() => expect(result.current.isLoading).toBe(false));
  expect(entry()).toMatchObject({ state: 'submission_failed' });
  expect(result.current.messages).toHaveLength(2);

  // The chat is already open here, so this checks that a prompt registered in the cache reaches
  // the mounted thread.
  cache.registerPending(command('sent'));
  await waitFor(() => expect(result.current.stoppableCommandId).toBe('sent'));
});

it('keeps the first prompt of a new chat when its conversation gets an ID', async () => {
  const { result, rerender } = renderThread(null);
  // Sets a target only so that the test can see the submission clear it.
  setSearchTarget('c1', 'm1');
  // The hook still has a null conversation ID at this point, so `c1` can reach
  // `previewConversationId` only through this ref or the submitted command.
  made.current = 'c1';
  act(() => result.current.threadStore.localCommandSubmitted(command('first')));
  expect(getSearchTarget()).toBeNull();
  expect(result.current).toMatchObject({ previewConversationId: 'c1', isActorActive: true });
  // The service knows only `a`. If `first` is still there after the load, it was carried over from
  // the thread that had no ID.
  recorded = projection(1, [answering(1, '')], { control: RUNNING });
  rerender({ id: 'c1' });
  expect(result.current.messages).toContainEqual(expect.objectContaining({ turnId: 'first' }));
  // Waiting for `a` proves that the service's state has been applied, so the next check isn't
  // passed merely because loading is unfinished.
  await waitFor(() => expect(result.current.stoppableCommandId).toBe('a'));
  expect(result.current.threadStore.state.commandsById.has('first')).toBe(true);
  rerender({ id: null });
  expect(result.current.messages).toEqual([]);
});

it("shows streamed answer text until the chat's state from the service contains it", async () => {
  recorded = projection(1, [answering(1, '')], { control: RUNNING });
  const { result } = renderThread('c1');
  await waitFor(() => expect(result.current.activeAssistantMessageId).toBe('a-answer'));
  const words = { conversationId: 'c1', messageId: 'a-answer', content: 'Good day' };
  act(() => result.current.onAnswerReplace(words));
  expect(result.current.answerPreview).toEqual(words);
  // A reset for another chat must leave this chat's preview alone.
  act(() => result.current.onAnswerReset('c2'));
  expect(result.current.answerPreview).toEqual(words);
  // The new state holds `Good day!`, which includes the previewed `Good day`, so the preview is
  // dropped and the text isn't shown twice.
  act(() =>
    result.current.receiveLiveProjection(
      frame(2, [answering(2, 'Good day!')], { control: RUNNING }),
    ),
  );
  expect(result.current.answerPreview).toBeNull();
});

it('stores new text of a running answer without rendering the page', async () => {
  recorded = projection(1, [answering(1, 'Good')], { control: RUNNING });
  const { result, unmount } = renderThread('c1');
  await waitFor(() => expect(result.current.isActorBusy).toBe(true));
  // Waits until the loaded chat is in the cache, so that the last check is about the text from the
  // frame.
  await waitFor(() => expect(getConversationBootstrapCache(client).get('c1')).not.toBeNull());
  const { messages, threadStore } = result.current;
  act(() =>
    result.current.receiveLiveProjection(
      frame(2, [answering(2, 'Good day')], { control: RUNNING }),
    ),
  );
  // `toBe` compares identity: the hook still returns the same array, although the store has
  // already moved on to revision 2.
  expect(result.current.messages).toBe(messages);
  expect(threadStore.readState().control?.revision).toBe(2);
  // The cache is read after unmounting, to show that the streamed text is kept when the user
  // leaves the chat.
  unmount();
  const kept = getConversationBootstrapCache(client).get('c1')?.projection.commands;
  expect(kept?.[0]?.snapshot?.units).toEqual([text('Good day')]);
});

it('a plan that arrives while the chat is open is marked as new', async () => {
  // The block ID stays the same and only the revision changes, which is enough for a new revision
  // key. The single empty item matters, because a plan without items isn't shown.
  const planOf = (revision: number) => ({
    type: 'timeline_block',
    data: { block_id: 'plan', kind: 'todo_list', order: 1, revision, data: { items: [{}] } },
  });
  const working = (revision: number) =>
    record('a', {
      execution_sequence: 1,
      state: 'processing',
      snapshot: snapshot('a', revision, { units: [planOf(revision)] }),
    });
  recorded = projection(1, [working(1)], { control: RUNNING });
  const { result } = renderThread('c1');
  await waitFor(() => expect(result.current.plan).not.toBeNull());
  act(() => result.current.receiveLiveProjection(frame(2, [working(2)], { control: RUNNING })));
  // The map keeps both revisions in order of arrival: the first came with the loaded state, the
  // second with the frame. The plan on display must be the live one.
  expect([...result.current.planProvenance.values()]).toEqual(['history', 'live']);
  expect(result.current.planProvenance.get(result.current.plan?.revisionKey ?? '')).toBe('live');
});
