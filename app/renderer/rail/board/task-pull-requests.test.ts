import { expect, it } from 'vitest';
import { readTask } from './read-tasks';
import { wireTask } from './task-fixture';
import { taskPullRequestReferences } from './task-pull-requests';

const of = (repository_full_name: string, number = 7, more = {}) => ({
  repository_full_name,
  number,
  ...more,
});

it.each([
  ['each once, whatever its case', [of('ann/notes'), of('Ann/Notes')], ['ann/notes#7']],
  ['each number', [of('ann/notes'), of('ann/notes', 8)], ['ann/notes#7', 'ann/notes#8']],
  ['none without a number', [of('ann/notes', 0)], []],
  ['none that the service keeps itself', [of('a1/proj', 7, { provider: 'vostrel' })], []],
])('looks at the pull requests of a task: %s', (_, implementation_refs, expected) => {
  const found = taskPullRequestReferences([readTask({ ...wireTask(1), implementation_refs })]);
  expect(found.map(({ repositoryFullName, number }) => `${repositoryFullName}#${number}`)).toEqual(
    expected,
  );
});

it('looks at one pull request for each of its tasks', () => {
  const tasks = [1, 2].map((sequence) =>
    readTask({ ...wireTask(sequence), implementation_refs: [of('ann/notes')] }),
  );
  expect(taskPullRequestReferences(tasks).map(({ taskId }) => taskId)).toEqual([
    'task-1',
    'task-2',
  ]);
});
