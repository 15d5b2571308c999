/*
 * Checks which pull requests are collected from parsed tasks. The references go through
 * `parseTask` first, so the cases start from the service's own format.
 */
import { expect, it } from 'vitest';
import { parseTask } from './parse-tasks';
import { createServiceTask } from './task-fixture';
import { taskPullRequestReferences } from './task-pull-requests';

/**
 * No provider is given unless `more` contains one, so the expected GitHub results also rely on
 * `parseTask` filling it in.
 */
const of = (repository_full_name: string, number = 7, more = {}) => ({
  repository_full_name,
  number,
  ...more,
});

it.each([
  [
    'a pull request once if only the case of its repository differs',
    [of('ann/notes'), of('Ann/Notes')],
    ['ann/notes#7'],
  ],
  [
    'each pull request of a repository',
    [of('ann/notes'), of('ann/notes', 8)],
    ['ann/notes#7', 'ann/notes#8'],
  ],
  ['no pull request without a number', [of('ann/notes', 0)], []],
  ['no pull request on Vostrel Git', [of('a1/proj', 7, { provider: 'vostrel' })], []],
])('collects from the references of a task %s', (_, implementation_refs, expected) => {
  const found = taskPullRequestReferences([
    parseTask({ ...createServiceTask(1), implementation_refs }),
  ]);
  expect(found.map(({ repositoryFullName, number }) => `${repositoryFullName}#${number}`)).toEqual(
    expected,
  );
});

// The key starts with the task's ID: `task-1:ann/notes:7` and `task-2:ann/notes:7` are different,
// so neither entry replaces the other.
it('if two tasks refer to the same pull request, it is checked for both', () => {
  const tasks = [1, 2].map((sequence) =>
    parseTask({ ...createServiceTask(sequence), implementation_refs: [of('ann/notes')] }),
  );
  expect(taskPullRequestReferences(tasks).map(({ taskId }) => taskId)).toEqual([
    'task-1',
    'task-2',
  ]);
});
