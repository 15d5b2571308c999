/*
 * Checks how the parsers treat answers of the Tasks service: the faults tried in optional fields
 * give way to defaults, while those in required ones throw. The second test runs one table through
 * four parsers and compares messages, which tells apart the check that failed.
 */
import { expect, it } from 'vitest';
import {
  parseArchivedTask,
  parseTask,
  parseTaskList,
  parseTaskUpdatesFromPullRequests,
} from './parse-tasks';
import { createServiceTask } from './task-fixture';

it('a task from the cloud service is read even if optional fields are invalid', () => {
  const wire = {
    ...createServiceTask(1),
    description: '  ',
    acceptance_criteria: ['Works', 3],
    implementation_refs: [{ repository_full_name: 'ann/notes', number: 7, merged: 'yes' }],
  };
  // The blank description becomes null, the number 3 is dropped from the criteria, and “yes”
  // doesn't count as merged. The reference names no provider or URL, so `github` and null are
  // filled in.
  expect(parseTask(wire)).toMatchObject({
    displayId: 'T-1',
    description: null,
    acceptanceCriteria: ['Works'],
    implementationRefs: [{ provider: 'github', number: 7, url: null, merged: false }],
  });
});

const INVALID = 'The Tasks service returned an invalid';
// A row holds the text for the test's name, the parser, the answer and the expected message. One
// unknown status rejects the whole list although its other task is valid, and the version '1'
// isn't converted to a number.
it.each([
  ['an array instead of a task list', parseTaskList, [], `${INVALID} Task list.`],
  ['a task list without tasks', parseTaskList, { tasks: null }, `${INVALID} Task list.`],
  [
    'a task list in which one status is unknown',
    parseTaskList,
    { tasks: [createServiceTask(1), { ...createServiceTask(2), status: 'blocked' }] },
    'The Tasks service returned an unknown Task status.',
  ],
  ['null instead of a task', parseTask, null, `${INVALID} Task.`],
  [
    'a task with a blank ID',
    parseTask,
    { ...createServiceTask(1), id: ' ' },
    `${INVALID} Task id.`,
  ],
  [
    'a task whose version is a string',
    parseTask,
    { ...createServiceTask(1), version: '1' },
    `${INVALID} Task version.`,
  ],
  [
    'a pull request without a number',
    parseTask,
    { ...createServiceTask(1), implementation_refs: [{ repository_full_name: 'a/b' }] },
    `${INVALID} pull request number.`,
  ],
  ['an array instead of an archived task', parseArchivedTask, [], `${INVALID} response.`],
  [
    'an array instead of a reconciliation',
    parseTaskUpdatesFromPullRequests,
    [],
    `${INVALID} reconciliation response.`,
  ],
  [
    'a reconciliation without results',
    parseTaskUpdatesFromPullRequests,
    {},
    'The Tasks service returned invalid reconciliation results.',
  ],
  [
    'a reconciliation result with an unknown target status',
    parseTaskUpdatesFromPullRequests,
    { results: [{ task_id: 'a', outcome: 'moved', to_status: 'gone' }] },
    'The Tasks service returned an unknown target Task status.',
  ],
])('throws an error if the service returns %s', (_, read, answer, message) => {
  // `toThrow` looks for the message as a substring, so the full stop at its end matters: without
  // it, “invalid Task” would also match “invalid Task id.”
  expect(() => read(answer)).toThrow(message);
});
