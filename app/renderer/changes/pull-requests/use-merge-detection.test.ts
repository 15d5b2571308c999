/*
 * Feeds tool calls into the pooled connection of a chat and counts how often `onMerge` runs. It
 * covers calls that must be ignored, a repeated call ID, a connection replaced by `pool.reset`,
 * and the removal of the listener on unmount.
 */
import { renderHook } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { conversationTransportPool as pool } from '../../services/realtime/conversation-transport-pool';
import { usePullRequestMergeDetection } from './use-merge-detection';

it('reports each merge by an agent only once, even if the connection is replaced', () => {
  const onMerge = vi.fn();
  const { unmount } = renderHook(() => usePullRequestMergeDetection('chat', true, onMerge));
  // Looks up the connection anew on each call, so events after the reset go to the replacement.
  // `facts` comes last and can override any default field.
  const call = (id: string, argv: unknown, facts: object = {}) =>
    pool.get('chat').emit('timelineBlock', {
      toolCall: {
        tool_name: 'repository',
        status: 'completed',
        tool_call_id: id,
        raw_arguments_text: JSON.stringify({ provider: 'managed', argv }),
        ...facts,
      },
    } as never);
  const merge = ['pr', 'merge', '7'];
  call('other', ['pr', 'view', '7']);
  call('running', merge, { status: 'running' });
  call('garbled', merge, { raw_arguments_text: '{' });
  expect(onMerge).not.toHaveBeenCalled();
  call('first', merge);
  call('first', merge);
  expect(onMerge).toHaveBeenCalledTimes(1);
  pool.reset();
  call('second', merge);
  expect(onMerge).toHaveBeenCalledTimes(2);
  unmount();
  // `emit` returns false when no listener is left, which proves that unmounting detached the hook.
  expect(call('third', merge)).toBe(false);
});
