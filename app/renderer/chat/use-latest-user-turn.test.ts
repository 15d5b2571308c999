/*
 * Sends one prompt and then walks its command through the states, checking after each render
 * whether the turn is still pending.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, it } from 'vitest';
import type { ActorCommandState } from '../conversation/actor/actor-state';
import { createSnapshotStore } from '../services/snapshot-store';
import type { LatestUserTurn } from './chat-page-props';
import { useLatestUserTurn } from './use-latest-user-turn';

it('treats a prompt as pending until the chat reports that an agent is working on it', () => {
  // A null state gives an empty map, which stands for a prompt whose command isn't known yet.
  const inputs = (state: ActorCommandState | null, isActorBusy: boolean) => ({
    channel: createSnapshotStore<LatestUserTurn | null>(null),
    chat: { conversationId: 'c', chatSessionKey: 'c', projectId: null },
    rows: [],
    commandsById: new Map(state && [['p', { state }]]) as never,
    isActorBusy,
  });
  const { result, rerender } = renderHook(useLatestUserTurn, { initialProps: inputs(null, false) });
  act(() => void result.current.onTurnPreparing({ commandId: 'p', goal: 'Hello', startedAt: 1 }));
  // Each step has the command's state, whether an agent is busy, and whether the turn should be
  // pending. `pending` occurs twice because only the busy agent ends the waiting there, while
  // `processed` ends it even without one.
  const steps = [
    [null, false, true],
    ['submitting', false, true],
    ['pending', false, true],
    ['pending', true, false],
    ['processing', true, false],
    ['processed', false, false],
  ] as const;
  for (const [state, isActorBusy, isPending] of steps) {
    rerender(inputs(state, isActorBusy));
    expect(result.current.pendingTurn !== null, `${state} ${isActorBusy}`).toBe(isPending);
  }
});
