/*
 * Checks what the merge function adds to a host's answer: the follow-up message and the
 * `hasMoreToDo` flag. The hosts are stubs with a fixed merge result, while the folders are real
 * temporary ones.
 */
import { expect, it, onTestFinished } from 'vitest';
import { createTemporaryFolder, makeRepository } from '../project-fixture';
import type { PullRequestService } from '../workspace/observation/pull-requests';
import { createPullRequestService } from './pull-requests';

it('merging a pull request tells the user to run git pull later if GitHub delays the merge', async () => {
  const host = {
    merge: async () => ({ success: true, pr: { state: 'OPEN' }, message: 'Submitted PR #7.' }),
  } as unknown as PullRequestService;
  // The same stub serves as both hosts, so the test doesn't depend on which of them is chosen for
  // the folder.
  const { merge } = createPullRequestService({ vostrel: host, github: host });
  expect(
    await merge(await createTemporaryFolder(onTestFinished), { number: 7, method: 'squash' }),
  ).toEqual({
    success: true,
    pr: { state: 'OPEN' },
    hasMoreToDo: true,
    message: 'Submitted PR #7. Once it is merged, run git pull in your project folder.',
  });
});

it("merging a pull request tells a collaborator whether the host's project folder was updated, but gives no details", async () => {
  const pr = { state: 'MERGED', baseBranch: 'main' };
  const host = {
    merge: async () => ({ success: true, pr, message: 'Merged PR #7.' }),
  } as unknown as PullRequestService;
  const { merge } = createPullRequestService({ vostrel: host, github: host });
  const folder = await createTemporaryFolder(onTestFinished);
  await makeRepository(folder);
  const request = { number: 7, method: 'squash' as const };
  // The same merge runs twice on the same folder, first for the user of this computer and then for
  // a guest. Only the first answer has `hasMoreToDo`; the exact comparison below would fail if the
  // guest's answer had it too.
  expect(await merge(folder, request)).toMatchObject({ hasMoreToDo: true });
  expect(await merge(folder, { ...request, isForGuest: true })).toEqual({
    success: true,
    pr,
    message: 'Merged PR #7. The host’s project folder was not updated.',
  });
});
