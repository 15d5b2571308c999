/*
 * Checks what happens to a sent prompt until the conversation's data contains it: restarts,
 * repeated sending, failures and unclear delivery. Each test starts with prompt `a` registered
 * after turn 7, changes it through `cache`, and mostly reads the result from `client`. Both
 * variables are shared, and the restart test replaces them, so `pending` looks up the client on
 * each call.
 */
import { type QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { cleanup, renderHook, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { createAccountQueryClient } from '../../services/cloud/account-query-client';
import { deleteUnsentTexts } from '../../services/kept-texts/kept-texts-fixture';
import { command, projection, record, stateAfter } from '../actor/actor-records-fixture';
import {
  conversationWriteToken,
  storeConversationMetadata,
} from '../records/conversation-metadata';
import { getConversationBootstrapCache } from './bootstrap-cache';
import type { ConversationBootstrapCache } from './chat-thread';
import { createConversationThread } from './conversation-thread';
import { listUnlandedPendingSubmissions, usePendingSubmissions } from './pending-submissions';

const FAILED = { error: 'Lost', failure: { retryable: true } as never };

let client: QueryClient;
let cache: ConversationBootstrapCache;
const pending = () => listUnlandedPendingSubmissions(client, 'c1');

/**
 * Publishes a state that contains the prompt's record. Prompts are matched with records by command
 * ID, so this one no longer counts as pending.
 */
function publishArrival(id: string): void {
  storeConversationMetadata(client, { id: 'c1', title: null, project_id: null, status: 'active' });
  const state = stateAfter([projection(1, [record(id)])]);
  cache.publishState(state, conversationWriteToken(client, 'c1'));
}

beforeEach(() => {
  client = createAccountQueryClient('ada');
  cache = getConversationBootstrapCache(client);
  cache.registerPending(command('a'), 7);
});
afterEach(() => {
  cleanup();
  client.clear();
  deleteUnsentTexts('ada');
});

describe('a submitted prompt', () => {
  it('can be retried by the user after a restart, unless it has arrived', () => {
    cache.registerPending(command('b'));
    cache.settlePending('c1', 'b', FAILED);
    cache.registerPending(command('c'));
    cache.settlePending('c1', 'c', { acceptance: {} as never });
    client.clear();

    // Another account that is opened in between must not see these prompts.
    client = createAccountQueryClient('bea');
    getConversationBootstrapCache(client);
    expect(pending()).toEqual([]);
    client = createAccountQueryClient('ada');
    cache = getConversationBootstrapCache(client);
    // `a` was still being sent at the restart, so its outcome is unknown and it comes back as
    // failed. `b` keeps its own error, and the accepted `c` isn't offered again.
    expect(pending()).toMatchObject([
      { command: command('a'), status: 'failed', failure: { code: 'prompt_submission_ambiguous' } },
      { command: command('b'), status: 'failed', error: 'Lost' },
    ]);
    expect(cache.claimUserRetry('c1', 'a')).toBe(true);
  });

  it('keeps its place when it is sent again, and is retried automatically only once', () => {
    expect(cache.claimReplay('c1', 'a')).toBe(true);
    expect(cache.claimReplay('c1', 'a')).toBe(false);
    cache.settlePending('c1', 'a', FAILED);
    // The existing entry wins over the new anchor, so 7 stays and 9 is ignored. The old error is
    // dropped, but `replayAttempted` is kept, which is why the last claim is refused.
    cache.registerPending(command('a'), 9);
    expect(pending()).toEqual([
      {
        command: command('a'),
        transcriptAnchorSequence: 7,
        status: 'submitting',
        replayAttempted: true,
      },
    ]);
    expect(cache.claimReplay('c1', 'a')).toBe(false);
  });

  it('can be retried by the user once after a failure, if the failure allows it', () => {
    // The prompt is still being sent, and only a failed one can be claimed.
    expect(cache.claimUserRetry('c1', 'a')).toBe(false);
    cache.settlePending('c1', 'a', { error: 'No', failure: { retryable: false } as never });
    expect(cache.claimUserRetry('c1', 'a')).toBe(false);
    cache.settlePending('c1', 'a', FAILED);
    // The first claim changes the status from failed to reconciling, so the second finds nothing
    // to retry.
    expect([cache.claimUserRetry('c1', 'a'), cache.claimUserRetry('c1', 'a')]).toEqual([
      true,
      false,
    ]);
  });

  it('shows the original sending time if the submission has failed', () => {
    cache.settlePending('c1', 'a', FAILED);
    const opened = createConversationThread('c1', null, pending(), () => {}).readState();
    expect(opened.commandsById.get('a')).toMatchObject({
      state: 'submission_failed',
      submissionFailedAt: Date.parse('2026-01-01T00:00:00.000Z'),
    });
  });

  it('blocks other prompts while it is unknown whether it has arrived', () => {
    cache.settlePending('c1', 'a', { reconciling: true });
    expect(cache.hasRecoveryPending('c1')).toBe(true);
    publishArrival('a');
    // Nothing has settled the prompt, so its arrival alone must lift the block.
    expect(cache.hasRecoveryPending('c1')).toBe(false);
    expect(pending()).toEqual([]);
  });

  it('is listed as pending until the cloud service has saved the prompt', async () => {
    const { result, rerender } = renderHook(({ id }) => usePendingSubmissions(id), {
      initialProps: { id: 'c1' as string | null },
      wrapper: ({ children }) => (
        <QueryClientProvider client={client}>{children}</QueryClientProvider>
      ),
    });
    const shownIds = () => result.current.map((held) => held.command.command_id);
    cache.registerPending(command('b'));
    await waitFor(() => expect(shownIds()).toEqual(['a', 'b']));
    // The hook returns the stored list without comparing it with the conversation, so `a` only
    // disappears if publishing the state also removes it from the stored list.
    publishArrival('a');
    await waitFor(() => expect(shownIds()).toEqual(['b']));
    rerender({ id: null });
    expect(result.current).toEqual([]);
  });
});
