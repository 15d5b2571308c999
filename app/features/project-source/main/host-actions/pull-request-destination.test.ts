import { expect, it, onTestFinished } from 'vitest';
import { runGit } from '../../../../../base/node/git/patient-git-fixture';
import { makeFolder, makeRepository } from '../project-fixture';
import { configureManagedRemote } from '../publishing/managed-remote';
import type { HostPayload } from './host-operation';
import { verifyPullRequestDestination } from './pull-request-destination';

const remoteUrl = 'https://127.0.0.1:4711/01/proj_0123456789ab.git';
const other = remoteUrl.replaceAll('01', '02');
const DIFFERS = 'differs from the authorized source provider';

const github = { sourceStorageProvider: 'github', authorizedRepository: 'ada/shop' };
const vostrel = { sourceStorageProvider: 'vostrel', managedRemoteUrl: remoteUrl };

it.each<[string, string | null, string, HostPayload, string | null]>([
  ['reads at the right host', 'vostrel', 'repository.pr.list', vostrel, null],
  ['reads on GitHub', 'github', 'repository.pr.files', github, null],
  ['says nothing of other work', 'vostrel', 'git.status', github, null],
  ['merges nowhere else', 'vostrel', 'github.pr.merge', github, DIFFERS],
  ['takes GitHub for nothing else', 'github', 'github.pr.merge', vostrel, DIFFERS],
  [
    'merges in no other project',
    'vostrel',
    'git.action',
    { ...vostrel, managedRemoteUrl: other, operation: 'merge-pr' },
    'differs from the authorized Forge destination',
  ],
  ['reads nothing where nothing is', null, 'repository.pr.list', vostrel, DIFFERS],
  ['creates the first one', null, 'git.action', { ...vostrel, operation: 'create-pr' }, null],
  ['creates none for GitHub', 'github', 'github.pr.create', vostrel, DIFFERS],
])('checks the host of a pull request: %s', async (_name, host, operation, payload, refusal) => {
  const root = await makeFolder(onTestFinished);
  await makeRepository(root);
  if (host === 'vostrel') await configureManagedRemote(root, { remoteUrl, credentialHelper: '' });
  if (host === 'github') {
    await runGit(['remote', 'add', 'origin', 'https://github.com/ada/shop.git'], root);
  }
  const verified = verifyPullRequestDestination(root, operation, payload);
  if (refusal) await expect(verified).rejects.toThrow(refusal);
  else await expect(verified).resolves.toBeUndefined();
});

it('finds the host of a project that was just restored from a backup', async () => {
  const root = await makeFolder(onTestFinished);
  await makeRepository(root);
  const backUp = async () =>
    void (await configureManagedRemote(root, { remoteUrl, credentialHelper: '' }));
  await verifyPullRequestDestination(root, 'repository.pr.list', vostrel, backUp);
});
