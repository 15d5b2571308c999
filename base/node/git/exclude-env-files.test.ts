/*
 * Checks in temporary repositories which environment files are kept out of commits. The first test
 * stages a new `.env` during an unfinished merge, cherry-pick or revert that brings
 * `.env.production`, and expects only the latter to stay staged. The second passes a command's
 * text and checks the ignore rules and the message that result.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import {
  describeFilesNewlyExcludedFromCommits,
  excludeNewEnvFilesFromCommit,
  makeGitIgnoreEnvFiles,
} from './exclude-env-files';
import { runGit } from './run-git-fixture';

it.each([
  ['a merge', ['merge', '--no-commit', '--no-ff', 'main']],
  ['a cherry-picked commit', ['cherry-pick', 'main']],
  ['a reverted commit', ['revert', '--no-commit', 'removal~1']],
])(
  'excludeNewEnvFilesFromCommit keeps an .env file in the commit if the file comes from %s',
  async (_name, bring) => {
    const folder = await mkdtemp(join(tmpdir(), 'secrets-'));
    onTestFinished(() => rm(folder, { recursive: true, force: true }));
    const git = (...args: string[]) =>
      runGit(['-c', 'user.name=A', '-c', 'user.email=a@b', ...args], folder);
    const commit = async (text: string) => {
      await writeFile(join(folder, 'a.txt'), text);
      await git('add', '-A');
      await git('commit', '-qm', text);
    };
    await git('init', '-qb', 'main');
    await commit('start');
    await git('branch', 'idea');
    await writeFile(join(folder, '.env.production'), 'PUBLIC=1\n');
    await commit('with settings');
    await git('checkout', '-qb', 'removal');
    await git('rm', '-q', '.env.production');
    await git('commit', '-qm', 'without settings');
    // The revert stays on `removal`, where `removal~1` is the commit that deleted the file. Its
    // parent still has the file, which is where `REVERT_HEAD^` finds it.
    if (!bring.includes('removal~1')) await git('checkout', '-q', 'idea');
    await commit('mine');
    // Both sides have changed `a.txt` since `start`, so the merge and the cherry-pick stop with a
    // conflict and git exits with an error. That leaves `MERGE_HEAD` or `CHERRY_PICK_HEAD` in
    // place.
    await git(...bring).catch(() => {});
    await writeFile(join(folder, '.env'), 'KEY=secret\n');
    await git('add', '--all');
    await excludeNewEnvFilesFromCommit(folder);
    const staged = await git('diff', '--cached', '--name-only', '--diff-filter=A');
    expect(staged).toBe('.env.production');
  },
);

it('makeGitIgnoreEnvFiles makes git ignore the new environment files that a command mentions', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'secrets-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  await runGit(['init', '-q'], folder);
  await writeFile(join(folder, '.env'), 'PUBLIC=1\n');
  await runGit(['add', '.env'], folder);
  // `.env.local` and `.env` are picked up, but not `process.env.PORT`, as a letter precedes its
  // dot. Since `.env` is already in the index, the message names only `.env.local`.
  const command = `cp a/.env.local "$HOME"; git add .env; git commit -m 'Read process.env.PORT'`;
  await makeGitIgnoreEnvFiles(folder, command);
  expect(describeFilesNewlyExcludedFromCommits(folder, '')).toMatch(/^“\.env\.local” was left out/);
  expect(await readFile(join(folder, '.git/info/exclude'), 'utf8')).not.toContain('PORT');
});
