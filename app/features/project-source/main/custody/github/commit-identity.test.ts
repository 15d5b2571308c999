/*
 * Checks that the commit author comes from the repository session's profile, and that a failed
 * lookup ends in one coded error.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import type { RepositoryClient } from 'vostrel-sidecar-runtime/repository/repository-client';
import { setRepositoryApplicationResolver } from '../repository-application';
import { githubCommitIdentity } from './commit-identity';

it('the author of commits is the GitHub account with which the application accesses the repository', async () => {
  const profile = vi.fn(async (): Promise<unknown> => ({ login: 'ada', id: 7, name: 'Ada <x>' }));
  const session = { profile, close: async () => {} } as unknown as RepositoryClient;
  onTestFinished(setRepositoryApplicationResolver(async () => session));
  const find = () => githubCommitIdentity('/shop', { PATH: '' }, AbortSignal.timeout(60_000));
  // The full name contains "<", which FORBIDDEN rejects, so the login "ada" becomes the name.
  expect(await find()).toEqual({ name: 'ada', email: '7+ada@users.noreply.github.com' });
  // A failing session profile counts as absent, so readGithubApi is tried before the coded error
  // is thrown.
  profile.mockRejectedValueOnce(new Error('This provider has no GitHub profile.'));
  await expect(find()).rejects.toMatchObject({ code: 'GITHUB_IDENTITY_UNAVAILABLE' });
});
