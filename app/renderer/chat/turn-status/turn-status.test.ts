import { expect, it } from 'vitest';
import type { TranscriptRow } from '../../conversation/rows/transcript-row';
import { turnStatusOf } from './turn-status';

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
  ['works', [old, prompt, answer({ timelineBlocks: [checking] })], {}, 'running', 'Checking types'],
  ['has not begun to answer', [old, prompt], {}, 'running', 'Check the types'],
  ['is prepared', [prompt, old], { pendingTurn }, 'running', 'Next'],
  ['is being stopped', [prompt, answer({})], { isStopping: true }, 'running', 'Stopping…'],
  ['failed', [prompt, answer(failed)], { isRunning: false }, 'failed', 'Check the types'],
  [
    'was stopped',
    [prompt, answer({ status: 'canceled' })],
    { isRunning: false },
    'canceled',
    'Check the types',
  ],
  ['is over', [prompt, old], { isRunning: false }, 'completed', 'Check the types'],
])('says of a turn that %s what it is about', (_case, rows, changes, state, activity) => {
  const facts = { rows, isRunning: true, isStopping: false, pendingTurn: null, ...changes };
  const status = turnStatusOf(facts);
  expect(status).toMatchObject({ state, activity });
  expect(status.failure).toBe(state === 'failed' ? 'No credit.' : '');
  expect(status.answer).toBe(state === 'completed' ? 'An old answer' : '');
});
