/*
 * Tests the two steps that give a new project its first commit: `prepareStarterBaseline` captures
 * the files as they are, and `ensureStarterBaseline` later commits what was captured. Between the
 * steps, the tests edit files, recreate half-finished states or commit as the user would. They use
 * the names of the marker and index files in `.git` directly, so renaming those requires a change
 * here too.
 */
import { mkdir, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { createTemporaryFolder } from '../project-fixture';
import { ensureStarterBaseline, prepareStarterBaseline } from './starter-baseline';

let parent: string;
let project: string;
const git = (...args: string[]) => runGit(args, project);
const write = (name: string, text = name) => writeFile(join(project, name), text);

beforeEach(async () => {
  parent = await createTemporaryFolder(onTestFinished);
  // A subfolder, so that a link to the project can be placed beside it.
  project = join(parent, 'project');
  await mkdir(project);
});

it("the first commit of a project created from a starter template contains the template's original files", async () => {
  vi.stubEnv('GIT_AUTHOR_NAME', 'Ada');
  onTestFinished(() => void vi.unstubAllEnvs());
  await write('a.txt', 'first');
  await prepareStarterBaseline(project);
  // Edited after the capture: the commit must still contain `first`, while `second` shows up as an
  // uncommitted change.
  await write('a.txt', 'second');
  await symlink(project, join(parent, 'link'));
  // Calling `ensureStarterBaseline` through two paths to the same folder must create only one first commit.
  const [baseline, same] = await Promise.all(
    [project, join(parent, 'link')].map((path) => ensureStarterBaseline(path)),
  );
  expect(baseline).toBe(await git('rev-parse', 'HEAD'));
  expect(same).toBe(baseline);
  expect(await git('log', '--format=%an %ae %s')).toBe(
    'Ada projects@vostrel.invalid Initialize project starter',
  );
  expect(await git('show', 'HEAD:a.txt')).toBe('first');
  expect(await git('diff', '--name-only')).toBe('a.txt');
  expect(await git('config', 'vostrel.starterBaseline')).toBe(baseline);
  // Once the commit exists, a further call returns null, and preparing again is an error.
  expect(await ensureStarterBaseline(project)).toBeNull();
  await expect(prepareStarterBaseline(project)).rejects.toThrow('requires a new repository');
});

it('prepareStarterBaseline creates a complete repository in an empty folder', async () => {
  await prepareStarterBaseline(project);
  await ensureStarterBaseline(project);
  // `git fsck` reports objects that are referred to but missing, so empty output shows a complete
  // repository even without any project files.
  expect(await git('fsck', '--full')).toBe('');
});

/** The states in which a killed process can leave the repository. */
const INTERRUPTIONS: [string, () => Promise<unknown>][] = [
  [
    'before the repository was made',
    async () => {
      // With only the marker in it, `.git` isn't a repository yet, so `ensureStarterBaseline` has
      // to create one.
      await mkdir(join(project, '.git'));
      await write('.git/vostrel-starter-pending', '');
    },
  ],
  [
    'before the files were noted',
    async () => {
      await prepareStarterBaseline(project);
      await write('.git/vostrel-starter-pending', '');
      // Without this file the earlier capture is lost, yet `a.txt` must still end up in the
      // commit.
      await rm(join(project, '.git/vostrel-starter-index'));
    },
  ],
  [
    'before the commit was noted',
    async () => {
      await prepareStarterBaseline(project);
      // Needs no `git add`, since preparing has already staged the files. The marker is still
      // there, so this commit must be taken over, not followed by a second one.
      await git('-c', 'user.name=A', '-c', 'user.email=a@b', 'commit', '-qm', 'Made');
    },
  ],
];

it.each(INTERRUPTIONS)(
  'a new project gets its first commit even if the process was killed %s',
  async (_point, interrupt) => {
    await write('a.txt');
    await interrupt();
    const baseline = await ensureStarterBaseline(project);
    // `rev-list --all` prints a line for each commit, so being equal to one ID proves that there
    // is exactly one.
    expect(await git('rev-list', '--all')).toBe(baseline);
    expect(await git('ls-tree', '--name-only', 'HEAD')).toBe('a.txt');
    expect(await git('status', '--porcelain')).toBe('');
    await expect(stat(join(project, '.git/vostrel-starter-pending'))).rejects.toThrow('ENOENT');
  },
);

it('a new project gets no first commit from Vostrel if the user has already made one', async () => {
  await write('a.txt');
  await prepareStarterBaseline(project);
  // The user's commits must also be noticed on a branch with another name.
  await git('branch', '-m', 'other');
  // Two commits, unlike the interrupted case above, where a single one is accepted as the
  // baseline.
  for (const message of ['one', 'two']) {
    const by = ['-c', 'user.name=A', '-c', 'user.email=a@b'];
    await git(...by, 'commit', '-q', '--allow-empty', '-m', message);
  }
  const head = await git('rev-parse', 'HEAD');
  expect(await ensureStarterBaseline(project)).toBeNull();
  expect(await git('rev-parse', 'HEAD')).toBe(head);
  await git('commit', '-q', '--allow-empty', '-m', 'three');
  expect(await ensureStarterBaseline(project)).toBeNull();
});
