import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { runGit } from '../../../base/node/git/run-git-fixture';
import { removeFolderWithRetries } from '../../../base/node/remove-folder-fixture';
import { STEP_TIMEOUT_MS } from '../../../tests/step-timeout';
import { ChangedFiles, createDiff } from './changed-files';

const flushed = vi.hoisted(() => new Set<string>());
vi.mock('../../../base/node/atomic-file', async (original) => {
  const real = await original<typeof import('../../../base/node/atomic-file')>();
  const flushFolder = async (path: string) => {
    await real.flushFolder(path);
    flushed.add(path);
  };
  return { ...real, flushFolder };
});

const lines = (count: number, word: string) =>
  Array.from({ length: count }, (_, n) => `${word} ${n}\n`).join('');

it('the diff of a file contains a patch and the number of changed lines', () => {
  expect(createDiff('a.txt', 'one\ntwo\n', 'one\n2\nthree\n')).toMatchObject({
    path: 'a.txt',
    additions: 2,
    deletions: 1,
    patch: expect.stringContaining('@@ -1,2 +1,3 @@\n one\n-two\n+2\n+three\n'),
  });
});

it('the diff of a file contains only the number of changed lines if the change is too large', () => {
  const diff = createDiff('a.txt', lines(20_000, 'old'), lines(10_000, 'new'));
  expect(diff).toEqual({
    path: 'a.txt',
    additions: 10_000,
    deletions: 20_000,
    patch_omitted: true,
  });
});

/**
 * Creates a repository in a folder with this name. The name decides whether the folder counts as a chat's worktree or
 * as a project folder.
 */
async function makeCheckout(name: string) {
  const base = await mkdtemp(join(tmpdir(), 'changed-files-'));
  onTestFinished(() => removeFolderWithRetries(base));
  const folder = join(base, name);
  await mkdir(folder, { recursive: true });
  const git = (...args: string[]) => runGit(args, folder);
  const write = (path: string, text: string) => writeFile(join(folder, path), text);
  await git('init', '-q');
  for (const path of ['kept.txt', 'gone.txt', 'moved.txt', 'tool.txt']) await write(path, 'one\n');
  const commit = async () => {
    await git('add', '-A');
    await git('-c', 'user.name=A', '-c', 'user.email=a@b', 'commit', '-qm', 'Any');
  };
  await commit();
  return { folder, write, commit };
}

it('the summary of a turn lists everything that its commands have changed, committed or not', async () => {
  const { folder, write, commit } = await makeCheckout('shop-vostrel-worktrees/a');
  await write('open.txt', 'before\n');
  await write('own.txt', 'before\n');
  const changes = new ChangedFiles(STEP_TIMEOUT_MS);
  await changes.recordStateBeforeFirstCommand(folder);
  await rm(join(folder, 'gone.txt'));
  await write('moved.txt', 'two\n');
  await commit();
  await changes.recordStateBeforeFirstCommand(folder);
  await write('open.txt', 'before\nafter\n');
  await write('.env', 'KEY=1\n');
  changes.recordPreviousContent('tool.txt', Buffer.from('one\n'), true);
  await write('tool.txt', 'two\n');
  changes.recordPreviousContent('.envrc', null, true);
  await write('.envrc', 'KEY=1\n');
  const { file_diffs = [] } = (await changes.summary(folder)) ?? {};
  const told = file_diffs.map(
    ({ path, additions, deletions }) => `${path} +${additions} -${deletions}`,
  );
  expect(told.sort()).toEqual([
    '.env +1 -0',
    '.envrc +1 -0',
    'gone.txt +0 -1',
    'moved.txt +1 -1',
    'open.txt +1 -0',
    'tool.txt +1 -1',
  ]);
  expect(JSON.stringify(file_diffs)).not.toContain('KEY=1');
  // All changed files must have been flushed to the disk. Otherwise, they could be empty after a power failure.
  expect([...flushed]).toEqual(
    expect.arrayContaining(['.env', 'moved.txt', 'open.txt'].map((path) => join(folder, path))),
  );
  expect(file_diffs.find(({ path }) => path === 'moved.txt')?.patch).toContain('-one\n+two');
});

it('a turn’s summary of changed files omits changes in the project folder, because the user may have made these changes', async () => {
  const { folder, write } = await makeCheckout('shop');
  const changes = new ChangedFiles(STEP_TIMEOUT_MS);
  await changes.recordStateBeforeFirstCommand(folder);
  await write('kept.txt', 'two\n');
  expect(await changes.summary(folder)).toBeNull();
});
