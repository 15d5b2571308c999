/*
 * Checks which author the resolver picks, with a real repository in a temporary folder and faked
 * accounts. The steps build on each other: the origin added after the first expectation stays for
 * the other two.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { runGit } from '../../../base/node/git/run-git-fixture';
import {
  createTemporaryFolder,
  makeRepository,
} from '../../features/project-source/main/project-fixture';
import { createCommitIdentityResolver } from './git-identity';

it('commits in a repository on GitHub have the GitHub account as their author, others the Vostrel account', async () => {
  const checkout = await createTemporaryFolder(onTestFinished);
  await makeRepository(checkout);
  const ofGitHub = { name: 'ada', email: '7+ada@users.noreply.github.com' };
  const commandCredential = vi.fn(async () => ({ token: null, identity: ofGitHub }));
  const user = { display_name: 'Ada', primary_email: 'ada@home.example' };
  // The cast allows passing only the two members that the resolver reads.
  const resolve = createCommitIdentityResolver({
    github: { integration: { commandCredential } },
    sessionSupervisor: { getSnapshot: () => ({ user }) },
  } as never);
  const ofVostrel = { name: 'Ada', email: 'ada@home.example' };

  expect(await resolve(checkout)).toEqual(ofVostrel);
  await runGit(['remote', 'add', 'origin', 'https://github.com/ada/shop.git'], checkout);
  expect(await resolve(checkout)).toEqual(ofGitHub);
  // Rejects just the next call. A failing GitHub connection must lead to the Vostrel account, not
  // to a failed commit.
  commandCredential.mockRejectedValueOnce(new Error('Reconnect GitHub.'));
  expect(await resolve(checkout)).toEqual(ofVostrel);
});
