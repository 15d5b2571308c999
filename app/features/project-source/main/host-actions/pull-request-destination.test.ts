/*
 * Checks, on real temporary git repositories, whether the pull requests of a checkout may be used
 * for the git host that a payload names. A table drives the first test: a row gives the remote
 * that the checkout gets, the operation, its payload, and a part of the expected error or null if
 * the call must resolve. The last test starts without a remote and lets the backup callback
 * connect it.
 */
import { expect, it, onTestFinished } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { createTemporaryFolder, makeRepository } from '../project-fixture';
import { configureManagedRemote } from '../publishing/managed-remote';
import type { HostPayload } from './host-operation';
import { verifyPullRequestDestination } from './pull-request-destination';

const remoteUrl = 'https://127.0.0.1:4711/01/proj_0123456789ab.git';
/**
 * Turns `/01/proj_0123456789ab` into `/02/proj_0223456789ab`. The host and port contain no `01`,
 * so the two URLs differ in nothing but the path.
 */
const other = remoteUrl.replaceAll('01', '02');
const DIFFERS = 'differs from the authorized source provider';

const github = { sourceStorageProvider: 'github', authorizedRepository: 'ada/shop' };
const vostrel = { sourceStorageProvider: 'vostrel', managedRemoteUrl: remoteUrl };

// The `git.status` row would be refused if it were about pull requests, because its payload and
// its checkout disagree. It passes since the operation is sorted out first.
it.each<[string, string | null, string, HostPayload, string | null]>([
  ['allows to read pull requests on Vostrel Git', 'vostrel', 'repository.pr.list', vostrel, null],
  ['allows to read pull requests on GitHub', 'github', 'repository.pr.files', github, null],
  ["ignores operations that aren't about pull requests", 'vostrel', 'git.status', github, null],
  [
    'refuses a merge on GitHub if the project is on Vostrel Git',
    'vostrel',
    'github.pr.merge',
    github,
    DIFFERS,
  ],
  [
    'refuses a merge on Vostrel Git if the project is on GitHub',
    'github',
    'github.pr.merge',
    vostrel,
    DIFFERS,
  ],
  [
    "refuses a merge in another project's repository",
    'vostrel',
    'git.action',
    { ...vostrel, managedRemoteUrl: other, operation: 'merge-pr' },
    'differs from the authorized Forge destination',
  ],
  [
    'refuses to read pull requests of a checkout without a remote',
    null,
    'repository.pr.list',
    vostrel,
    DIFFERS,
  ],
  [
    'allows the first pull request of a checkout without a remote on Vostrel Git',
    null,
    'git.action',
    { ...vostrel, operation: 'create-pr' },
    null,
  ],
  [
    'refuses a pull request on Vostrel Git if the project is on GitHub',
    'github',
    'github.pr.create',
    vostrel,
    DIFFERS,
  ],
])('verifyPullRequestDestination %s', async (_name, host, operation, payload, refusal) => {
  const root = await createTemporaryFolder(onTestFinished);
  await makeRepository(root);
  // With a null host neither branch runs, so the checkout keeps no remote.
  if (host === 'vostrel') await configureManagedRemote(root, { remoteUrl, credentialHelper: '' });
  if (host === 'github') {
    await runGit(['remote', 'add', 'origin', 'https://github.com/ada/shop.git'], root);
  }
  // Not awaited here, so that `expect` receives the promise and can examine a rejection.
  const verified = verifyPullRequestDestination(root, operation, payload);
  if (refusal) await expect(verified).rejects.toThrow(refusal);
  else await expect(verified).resolves.toBeUndefined();
});

it('verifyPullRequestDestination first reconnects a project that was restored from a backup to Vostrel Git', async () => {
  const root = await createTemporaryFolder(onTestFinished);
  await makeRepository(root);
  const backUp = async () =>
    void (await configureManagedRemote(root, { remoteUrl, credentialHelper: '' }));
  // Needs no `expect`, because a rejection fails the test. The table shows that the same call
  // without a connecting backup is refused.
  await verifyPullRequestDestination(root, 'repository.pr.list', vostrel, backUp);
});
