/*
 * Builds timeline blocks in different states and checks that `markRunningStepsAsEnded` changes
 * only the running ones, and that `isWaitingForPermission` then no longer finds an open request.
 */
import { expect, it } from 'vitest';
import { markRunningStepsAsEnded } from './end-running-units';
import { isWaitingForPermission } from './permission-requests';

it('if the agent runtime disconnects during a turn, the unfinished steps of the turn are marked as failed', () => {
  const done = { tool_call_id: '1', status: 'completed' };
  const running = { tool_call_id: '2', status: 'running', status_text: 'Waiting for permission' };
  const block = (status: string, content: Record<string, unknown>) => ({
    type: 'timeline_block',
    data: { status, revision: 1, completed_at: null, ...content },
  });
  const finished = block('completed', { data: { content: 'a' } });
  const answer = { type: 'text', data: { text: 'half' } };
  const trace = block('running', { groups: [{ group_id: 'g', tool_calls: [done, running] }] });
  // A running block without `groups` must be accepted by both functions, since missing groups
  // count as an empty list.
  const half = block('running', {});
  expect(isWaitingForPermission([finished, answer, half, trace])).toBe(true);
  // The ended block is skipped by its status before its tool calls are read. That the call also
  // loses its `status_text` is shown by the full comparison below.
  expect(isWaitingForPermission(markRunningStepsAsEnded([half, trace], 'failed', 'now'))).toBe(
    false,
  );
  expect(markRunningStepsAsEnded([finished, answer, trace], 'failed', 'now')).toEqual([
    finished,
    answer,
    {
      type: 'timeline_block',
      data: {
        status: 'failed',
        revision: 2,
        completed_at: 'now',
        groups: [{ group_id: 'g', tool_calls: [done, { tool_call_id: '2', status: 'failed' }] }],
      },
    },
  ]);
});
