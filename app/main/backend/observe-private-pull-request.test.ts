/*
 * Runs observePrivatePullRequest against a shell script that takes the place of `gh` and a mock
 * that takes the place of `fetch`. The tests cover an answer from `gh`, an answer from GitHub's
 * API after `gh` has failed, and no usable answer from either. Both replacements are global, so
 * they are undone after each test.
 */
import { chmod, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { makeFolder } from '../../features/project-source/main/project-fixture';
import { observePrivatePullRequest } from './observe-private-pull-request';

const askGithub = vi.fn<typeof fetch>();
beforeEach(() => {
  // Requests fail unless a test provides a response, so no test reaches the network by accident.
  vi.stubGlobal('fetch', askGithub.mockReset().mockRejectedValue(new Error('Offline')));
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.unstubAllGlobals();
});

const seen = {
  taskId: 'task',
  taskVersion: 1,
  repositoryFullName: 'ann/notes',
  number: 7,
  available: false,
  state: null,
  merged: false,
  mergedAt: null,
  mergeCommitSha: null,
  headSha: null,
  url: null,
  title: null,
  observedAt: '2026-01-01T10:00:00Z',
  errorCode: 'not_found',
  message: 'The pull request is private or does not exist.',
};

/** A `gh` that answers so, and only to the right question with the right token. */
async function withGh(answer: string) {
  const folder = await makeFolder(onTestFinished);
  const program = join(folder, 'gh');
  // If the token or the arguments differ, the script prints nothing and exits with status 1, just
  // like a `gh` without access.
  await writeFile(
    program,
    `#!/bin/sh\n[ "$GH_TOKEN $*" = "secret api --hostname github.com repos/ann/notes/pulls/7" ] && ${answer}\n`,
  );
  await chmod(program, 0o755);
  // The folder comes first in PATH, so the script is found before an installed `gh`.
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
  // Copies the environment only when called, so it includes the changed PATH.
  const githubCommandEnvironment = async () => ({ ...process.env, GH_TOKEN: 'secret' });
  return (record: typeof seen) => observePrivatePullRequest(record, { githubCommandEnvironment });
}

it('sees a private pull request with the account of the user', async () => {
  const merged = { number: 7, state: 'closed', merged: true, merge_commit_sha: 'abc', title: 'N' };
  const observe = await withGh(`echo '${JSON.stringify(merged)}'`);
  expect(await observe(seen)).toMatchObject({
    available: true,
    state: 'closed',
    merged: true,
    mergeCommitSha: 'abc',
    title: 'N',
    taskId: 'task',
    errorCode: null,
  });
});

it('sees it without gh, with the token of the GitHub App', async () => {
  const observe = await withGh('exit 1');
  // The response has no `merged` field, which must be read as false.
  askGithub.mockResolvedValue(Response.json({ number: 7, state: 'open' }));
  expect(await observe(seen)).toMatchObject({ available: true, state: 'open', merged: false });
  expect(askGithub).toHaveBeenCalledWith(
    'https://api.github.com/repos/ann/notes/pulls/7',
    expect.objectContaining({
      headers: expect.objectContaining({ Authorization: 'Bearer secret' }),
    }),
  );
});

// `gh` fails, prints something that isn't JSON, or prints JSON without a pull request. The request
// to the API fails as well.
it.each(['exit 1', 'echo no JSON', 'echo {}'])(
  'leaves it unavailable without access: %s',
  async (answer) => {
    const observe = await withGh(answer);
    expect(await observe(seen)).toEqual(seen);
  },
);
