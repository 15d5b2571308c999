/*
 * Checks what getTurnStatus derives from short transcripts. Each case lists the rows, the changes
 * to the default facts, and the expected state and activity; the shared body works out the
 * expected failure and answer from the state.
 */
import { expect, it } from 'vitest';
import type { TranscriptRow } from '../../conversation/rows/transcript-row';
import { getTurnStatus } from './turn-status';

/**
 * The line break and extra spaces check that a prompt is reduced to a single line, 'Check the
 * types'.
 */
const prompt = { type: 'user', content: 'Check\n  the types' } as TranscriptRow;
const answer = (facts: object) =>
  ({ type: 'ai', content: '', startedAt: 1000, completedAt: null, ...facts }) as TranscriptRow;
const old = answer({ content: 'An old answer', completedAt: 3000 });
const checking = {
  block_id: 'b',
  kind: 'assistant_trace',
  order: 0,
  status: 'running',
  groups: [{ narration: 'Checking types', tool_calls: [] }],
};
const failed = { assistantError: { code: 'x', message: ' No credit. ' }, completedAt: 4000 };
const pendingTurn = { goal: 'Next', startedAt: 9000 };

it.each([
  [
    'is running',
    [old, prompt, answer({ timelineBlocks: [checking] })],
    {},
    'running',
    'Checking types',
  ],
  ['has no answer yet', [old, prompt], {}, 'running', 'Check the types'],
  ['is being prepared', [prompt, old], { pendingTurn }, 'running', 'Next'],
  ['is being stopped', [prompt, answer({})], { isStopping: true }, 'running', 'Stopping…'],
  ['has failed', [prompt, answer(failed)], { isRunning: false }, 'failed', 'Check the types'],
  [
    'was canceled',
    [prompt, answer({ status: 'canceled' })],
    { isRunning: false },
    'canceled',
    'Check the types',
  ],
  ['has ended', [prompt, old], { isRunning: false }, 'completed', 'Check the types'],
])('describes a turn that %s', (_case, rows, changes, state, activity) => {
  const facts = { rows, isRunning: true, isStopping: false, pendingTurn: null, ...changes };
  const status = getTurnStatus(facts);
  expect(status).toMatchObject({ state, activity });
  expect(status.failure).toBe(state === 'failed' ? 'No credit.' : '');
  // In the case that is being prepared, the old answer is also the last row, but the pending turn
  // makes getTurnStatus ignore it, so an empty answer is expected there too.
  expect(status.answer).toBe(state === 'completed' ? 'An old answer' : '');
});
