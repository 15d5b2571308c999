/*
 * Runs the pull request lookup against a shell script named `gh` and a stubbed `fetch`, so the
 * tests need neither GitHub nor the real program. Each test first installs the script, which also
 * builds the environment that the lookup receives, and then passes in `seen`, the record of a
 * failed anonymous request. Because `fetch` rejects by default, a successful result must come from
 * the script unless the test sets another answer.
 */
import { chmod, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { createTemporaryFolder } from '../../features/project-source/main/project-fixture';
import { retryFailedPullRequestLookup } from './find-private-pull-request';

const askGithub = vi.fn<typeof fetch>();
beforeEach(() => {
  // The reset drops the calls and answers of the previous test, so an answer set there can't leak
  // into the next one.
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

/** Installs a fake `gh` that runs the shell command `answer`, but only if the arguments and the token are correct. */
async function installFakeGh(answer: string) {
  const folder = await createTemporaryFolder(onTestFinished);
  const program = join(folder, 'gh');
  // With a wrong token or argument the bracket test fails, `&&` skips `answer`, and the script
  // exits with status 1, just like a failing `gh`.
  await writeFile(
    program,
    `#!/bin/sh\n[ "$GH_TOKEN $*" = "secret api --hostname github.com repos/ann/notes/pulls/7" ] && ${answer}\n`,
  );
  // `writeFile` creates the file without execute permission, and the system would refuse to start
  // it.
  await chmod(program, 0o755);
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
  // Copies `process.env` only when called, so the copy contains the changed `PATH`.
  const githubCommandEnvironment = async () => ({ ...process.env, GH_TOKEN: 'secret' });
  return (record: typeof seen) =>
    retryFailedPullRequestLookup(record, { githubCommandEnvironment });
}

it("a private pull request is read with the user's GitHub account", async () => {
  const merged = { number: 7, state: 'closed', merged: true, merge_commit_sha: 'abc', title: 'N' };
  const observe = await installFakeGh(`echo '${JSON.stringify(merged)}'`);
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

it("reads a private pull request with the GitHub App's token if gh fails", async () => {
  const observe = await installFakeGh('exit 1');
  askGithub.mockResolvedValue(Response.json({ number: 7, state: 'open' }));
  expect(await observe(seen)).toMatchObject({ available: true, state: 'open', merged: false });
  expect(askGithub).toHaveBeenCalledWith(
    'https://api.github.com/repos/ann/notes/pulls/7',
    expect.objectContaining({
      headers: expect.objectContaining({ Authorization: 'Bearer secret' }),
    }),
  );
});

// The cases are a failing command, output that isn't JSON, and valid JSON whose `number` is
// undefined instead of 7.
it.each(['exit 1', 'echo no JSON', 'echo {}'])(
  'a private pull request stays unavailable if the GitHub CLI returns no usable data: %s',
  async (answer) => {
    const observe = await installFakeGh(answer);
    expect(await observe(seen)).toEqual(seen);
  },
);
