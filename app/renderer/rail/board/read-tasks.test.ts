/*
 * Checks how strictly the answers of the cloud service are read: invalid optional fields are
 * replaced or dropped, while an invalid required field throws an error with an exact description.
 * Both tests start from a valid fixture and override single fields, so that each case has one
 * cause.
 */
import { expect, it } from 'vitest';
import { readArchivedTask, readReconciliation, readTask, readTaskList } from './read-tasks';
import { wireTask } from './task-fixture';

it('a task from the cloud service is read even if optional fields are invalid', () => {
  const wire = {
    ...wireTask(1),
    description: '  ',
    acceptance_criteria: ['Works', 3],
    implementation_refs: [{ repository_full_name: 'ann/notes', number: 7, merged: 'yes' }],
  };
  // Properties that aren't listed here are ignored, but arrays must have the same length, so this
  // also proves that the criterion 3 was dropped.
  expect(readTask(wire)).toMatchObject({
    displayId: 'T-1',
    description: null,
    acceptanceCriteria: ['Works'],
    implementationRefs: [{ provider: 'github', number: 7, url: null, merged: false }],
  });
});

/**
 * The messages add the rest, including the final period. As toThrow looks for a substring, the
 * period keeps “an invalid Task.” from matching “an invalid Task id.”
 */
const INVALID = 'The Tasks service returned an invalid';
// Each row contains the end of the test's name, the reader, the answer and the expected message.
it.each([
  ['an array instead of a task list', readTaskList, [], `${INVALID} Task list.`],
  ['a task list without tasks', readTaskList, { tasks: null }, `${INVALID} Task list.`],
  [
    'a task list in which one status is unknown',
    readTaskList,
    { tasks: [wireTask(1), { ...wireTask(2), status: 'blocked' }] },
    'The Tasks service returned an unknown Task status.',
  ],
  ['null instead of a task', readTask, null, `${INVALID} Task.`],
  ['a task with a blank ID', readTask, { ...wireTask(1), id: ' ' }, `${INVALID} Task id.`],
  [
    'a task whose version is a string',
    readTask,
    { ...wireTask(1), version: '1' },
    `${INVALID} Task version.`,
  ],
  [
    'a pull request without a number',
    readTask,
    { ...wireTask(1), implementation_refs: [{ repository_full_name: 'a/b' }] },
    `${INVALID} pull request number.`,
  ],
  ['an array instead of an archived task', readArchivedTask, [], `${INVALID} response.`],
  [
    'an array instead of a reconciliation',
    readReconciliation,
    [],
    `${INVALID} reconciliation response.`,
  ],
  [
    'a reconciliation without results',
    readReconciliation,
    {},
    'The Tasks service returned invalid reconciliation results.',
  ],
  [
    'a reconciliation result with an unknown target status',
    readReconciliation,
    { results: [{ task_id: 'a', outcome: 'moved', to_status: 'gone' }] },
    'The Tasks service returned an unknown target Task status.',
  ],
])('throws an error if the service returns %s', (_, read, answer, message) => {
  expect(() => read(answer)).toThrow(message);
});
