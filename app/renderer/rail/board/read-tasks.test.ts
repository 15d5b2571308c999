import { expect, it } from 'vitest';
import { readArchivedTask, readReconciliation, readTask, readTaskList } from './read-tasks';
import { wireTask } from './task-fixture';

it('reads a task as the service sends it', () => {
  const wire = {
    ...wireTask(1),
    description: '  ',
    acceptance_criteria: ['Works', 3],
    implementation_refs: [{ repository_full_name: 'ann/notes', number: 7, merged: 'yes' }],
  };
  expect(readTask(wire)).toMatchObject({
    displayId: 'T-1',
    description: null,
    acceptanceCriteria: ['Works'],
    implementationRefs: [{ provider: 'github', number: 7, url: null, merged: false }],
  });
});

const INVALID = 'The Tasks service returned an invalid';
it.each([
  ['a list', readTaskList, [], `${INVALID} Task list.`],
  ['a list without tasks', readTaskList, { tasks: null }, `${INVALID} Task list.`],
  [
    'a list with one bad task',
    readTaskList,
    { tasks: [wireTask(1), { ...wireTask(2), status: 'blocked' }] },
    'The Tasks service returned an unknown Task status.',
  ],
  ['no task', readTask, null, `${INVALID} Task.`],
  ['a blank id', readTask, { ...wireTask(1), id: ' ' }, `${INVALID} Task id.`],
  ['a version in words', readTask, { ...wireTask(1), version: '1' }, `${INVALID} Task version.`],
  [
    'a reference without a number',
    readTask,
    { ...wireTask(1), implementation_refs: [{ repository_full_name: 'a/b' }] },
    `${INVALID} pull request number.`,
  ],
  ['no archived task', readArchivedTask, [], `${INVALID} response.`],
  ['no reconciliation', readReconciliation, [], `${INVALID} reconciliation response.`],
  [
    'a result without a list',
    readReconciliation,
    {},
    'The Tasks service returned invalid reconciliation results.',
  ],
  [
    'an unknown target',
    readReconciliation,
    { results: [{ task_id: 'a', outcome: 'moved', to_status: 'gone' }] },
    'The Tasks service returned an unknown target Task status.',
  ],
])('refuses %s', (_, read, answer, message) => {
  expect(() => read(answer)).toThrow(message);
});
