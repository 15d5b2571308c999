/*
 * Tests the reducer of the background tasks without a bridge or timers: each test applies a
 * sequence of actions to an empty map and checks the resulting logs, statuses and order.
 */
import { expect, it } from 'vitest';
import { createTaskSummary } from './background-task-fixture';
import {
  type BackgroundTaskAction,
  type BackgroundTasks,
  getTaskLog,
  MAX_LOG_LENGTH,
  reduceBackgroundTasks,
  sortByStartTime,
} from './background-tasks';

/**
 * A task must be added by `told` or `listed` first, because `printed` and `marked` ignore unknown
 * IDs.
 */
const after = (...actions: BackgroundTaskAction[]): BackgroundTasks =>
  actions.reduce(reduceBackgroundTasks, new Map());

const server = createTaskSummary('server', { output: 'ready\n', observedOutputSize: 6 });
const printed = (text: string, observedOutputSize: number): BackgroundTaskAction => ({
  type: 'printed',
  taskId: 'server',
  chunks: [{ fromStderr: false, text, observedOutputSize }],
});
const logAfter = (...actions: BackgroundTaskAction[]) => {
  const entry = after({ type: 'told', task: server }, ...actions).get('server');
  return entry && getTaskLog(entry);
};

it('a background task’s output is shown only once, even if the agent runtime sends a part of it twice', () => {
  const later = { ...server, output: 'ready\nGET /\n', observedOutputSize: 12 };
  expect(logAfter(printed('GET /\n', 12))).toBe('ready\nGET /\n');
  // The summary already covers 6 bytes, and a chunk counts as new only if its total is greater, so
  // this one is dropped.
  expect(logAfter(printed('ready\n', 6))).toBe('ready\n');
  expect(logAfter(printed('GET /\n', 12), { type: 'told', task: later })).toBe('ready\nGET /\n');
  const lines = [printed('GET /\n', 12), printed('GET /a\n', 19)];
  // The summary loaded later covers 12 bytes. The chunk that ends at 12 is therefore dropped,
  // while the one that ends at 19 stays behind it.
  expect(logAfter(...lines, { type: 'caught-up', task: later })).toBe('ready\nGET /\nGET /a\n');
  const ended = { ...later, status: 'failed', output: 'crashed\n' };
  // A task that has ended ignores `caught-up`, so a late answer can't bring back its running
  // state.
  expect(logAfter({ type: 'told', task: ended }, { type: 'caught-up', task: later })).toBe(
    'crashed\n',
  );
});

it('only the end of a background task’s very long output is kept', () => {
  const many = Array.from({ length: 300 }, (_, n) => printed(`${n}\n`, 10 + n));
  expect(after({ type: 'told', task: server }, ...many).get('server')?.logChunks).toHaveLength(256);
  // Each chunk has 65,536 characters, so the last four, 5 to 8, fill the limit of 262,144 exactly,
  // and the summary's own output is cut off.
  const large = Array.from({ length: 9 }, (_, n) => printed(`${n}`.repeat(64 * 1024), 10 + n));
  const log = logAfter(...large);
  expect(log).toHaveLength(MAX_LOG_LENGTH);
  expect(log?.at(-1)).toBe('8');
});

it('after a restart of the agent runtime, background tasks that the runtime no longer lists are shown as stopped', () => {
  const build = createTaskSummary('build', { startedAt: '2026-01-01T09:00:00Z' });
  const done = createTaskSummary('done', { status: 'completed' });
  const both: BackgroundTaskAction = { type: 'listed', tasks: [server, build, done] };
  const statusesAfter = (...actions: BackgroundTaskAction[]) =>
    sortByStartTime(after(both, ...actions)).map(({ summary }) => [summary.taskId, summary.status]);
  expect(statusesAfter({ type: 'finished-cleared' })).toEqual([
    ['build', 'running'],
    ['server', 'running'],
  ]);
  const anew = { type: 'listed-anew', ranBefore: ['server', 'build'], now: '' } as const;
  const stop = { type: 'marked', taskId: 'server', mark: { stopping: true } } as const;
  // `old` isn't added, because only running tasks are taken from the new list. `done` stays, as it
  // isn't in `ranBefore`. It starts at the same time as `server`, and the stable sort keeps their
  // order.
  expect(statusesAfter(stop, { ...anew, tasks: [build, { ...done, taskId: 'old' }] })).toEqual([
    ['build', 'running'],
    ['server', 'killed'],
    ['done', 'completed'],
  ]);
  // This task started while the list was being loaded, so the list doesn't contain it.
  const begun = createTaskSummary('begun');
  expect(
    after(both, { type: 'told', task: begun }, { ...anew, tasks: [] }).get('begun')?.summary.status,
  ).toBe('running');
});
