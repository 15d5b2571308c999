import { expect, it, onTestFinished } from 'vitest';
import { makeFolder } from '../project-fixture';
import type { PullRequests } from '../workspace/observation/pull-requests';
import { createPullRequests } from './pull-requests';

it('says how the work comes home that its host merges later', async () => {
  const host = {
    merge: async () => ({ success: true, pr: { state: 'OPEN' }, message: 'Submitted PR #7.' }),
  } as unknown as PullRequests;
  const { merge } = createPullRequests({ vostrel: host, github: host });
  expect(await merge(await makeFolder(onTestFinished), { number: 7, method: 'squash' })).toEqual({
    ...{ success: true, pr: { state: 'OPEN' }, hasMoreToDo: true },
    message: 'Submitted PR #7. Once it is merged, run git pull in your project folder.',
  });
});
