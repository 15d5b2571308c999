/*
 * Runs the real setup against temporary git repositories, with a bare repository on disk standing
 * in for the host. A test prepares the project folder, calls `backUp` one or more times, and then
 * compares the commits, files and settings on both sides. `backUp` takes a checkpoint, connects
 * the checkout under the project's lock, and pushes after the lock is released. Repeated calls in
 * one test share a checkpoint repository, so later calls act as retries or as routine backups.
 * Tests cause failures by renaming the host's folder, or by pointing `host` at a folder that
 * doesn't exist yet.
 */
import { mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { withProjectGitLock } from '../../../../../base/node/git';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import {
  commitFile,
  createTemporaryFolder,
  makeRepository,
  setGitIdentity,
} from '../project-fixture';
import { ensureStarterBaseline, prepareStarterBaseline } from '../starters/starter-baseline';
import { ensureCheckpointRepository } from '../workspace/checkpoints/checkpoint-repository';
import { createCheckpoint } from '../workspace/checkpoints/create-checkpoint';
import { createOrRepairWorktree } from '../workspace/worktrees/create-worktree';
import { makeFirstCommit } from '../workspace/worktrees/first-commit';
import { initializeManagedCheckout } from './initialize-managed-checkout';

let folder: string;
let project: string;
let host: string;
const git = (...args: string[]) => runGit(args, project);
/**
 * Reads `host` at the time of the call, so a test that assigns another path to it also redirects
 * these checks and the next `backUp`.
 */
const onHost = (...args: string[]) => runGit(['--git-dir', host, ...args], folder);
const write = (name: string, text = name) => writeFile(join(project, name), text);
const log = async () => (await git('log', '--format=%s')).split('\n');
const read = (name: string) => readFile(join(project, name), 'utf8');

// The project folder starts without a repository. Tests that need one call `makeProject`,
// `makeRepository` or `git init` themselves.
beforeEach(async () => {
  folder = await createTemporaryFolder(onTestFinished);
  project = join(folder, 'shop');
  host = join(folder, 'host.git');
  await mkdir(project);
  await runGit(['init', '-q', '--bare', '-b', 'main', host], folder);
});

/** Creates a checkpoint, then initializes the checkout, like a real backup. Calls `meanwhile` between the two steps. */
async function backUp(meanwhile = async () => {}): Promise<string | null> {
  const repositoryPath = join(folder, 'checkpoints/p.git');
  await ensureCheckpointRepository(repositoryPath);
  const identity = { name: 'V', email: 'v@x' };
  const { commit } = await createCheckpoint({ projectPath: project, repositoryPath, identity });
  await meanwhile();
  const initialized = await withProjectGitLock(project, () =>
    initializeManagedCheckout({
      root: project,
      projectId: 'proj_0123456789ab',
      checkpointRepository: repositoryPath,
      checkpointSha: commit,
      connection: { remoteUrl: `file://${host}`, credentialHelper: '' },
    }),
  );
  // Runs outside the lock above, because the push takes the same lock itself when it writes the
  // upstream and the setup flags.
  await initialized.sendMain();
  return initialized.commit;
}

/** Creates a project whose first commit was made by Vostrel. */
async function makeProject(): Promise<void> {
  await prepareStarterBaseline(project);
  await ensureStarterBaseline(project);
  await setGitIdentity(project);
}

describe('backing up a new project', () => {
  it('commits its files to a main branch, and pushes that to the host', async () => {
    await makeProject();
    await write('a.txt');
    await write('.env', 'PASSWORD');
    const main = await backUp();
    expect(await git('rev-parse', 'HEAD')).toBe(main);
    expect(await onHost('rev-parse', 'main')).toBe(main);
    expect(await git('status', '--porcelain')).toBe('?? .env');
    expect(await git('ls-tree', '--name-only', 'HEAD')).toBe('a.txt');
    expect(await git('rev-parse', '--symbolic-full-name', '@{upstream}')).toBe(
      'refs/remotes/origin/main',
    );

    // After the first push, `vostrel.initialized` is set, so a later backup only updates the
    // connection. It returns the unchanged HEAD and leaves the edit uncommitted.
    await write('a.txt', 'changed');
    expect(await backUp()).toBe(main);
    expect(await git('status', '--porcelain')).toContain('M a.txt');
  });

  it('adds no commit if a first commit already contains all files', async () => {
    // No files are written, so the checkpoint has the same tree as the starter commit, and
    // `joinCheckpoint` keeps that commit instead of adding one.
    await makeProject();
    await backUp();
    expect(await log()).toEqual(['Initialize project starter']);
    expect(await onHost('log', '--format=%s', 'main')).toBe('Initialize project starter');
  });

  it('makes the first commit in a folder without a repository', async () => {
    // Without a HEAD, the checkpoint itself becomes the main branch. The empty status at the end
    // shows that the index matches it too.
    await write('a.txt');
    const main = await backUp();
    expect(await log()).toEqual(["Save the project's files"]);
    expect(await onHost('show', `${main}:a.txt`)).toBe('a.txt');
    expect(await git('status', '--porcelain')).toBe('');
  });

  it.each([false, true])(
    "doesn't commit files that the user's global settings ignore (project has a commit: %s)",
    async (isBegun) => {
      // The ignore file lies beside the project, not in it, so that it doesn't become one of the
      // project's files.
      await write('../ignore', 'notes.md\n');
      await git('init', '-q');
      await git('config', 'core.excludesFile', join(folder, 'ignore'));
      for (const name of ['a.txt', 'notes.md']) await write(name);
      if (isBegun) await makeFirstCommit(project);
      await backUp();
      // One `a.txt` means that one commit lists it. If the project has a commit, the checkpoint
      // differs from it by `notes.md`. Once that file is filtered out, both trees are equal, and
      // the existing commit stays the newest.
      expect(await git('log', '--format=', '--name-only')).toBe('a.txt');
      expect(await onHost('ls-tree', '--name-only', 'main')).toBe('a.txt');
      expect(await read('notes.md')).toBe('notes.md');
      expect(await git('status', '--porcelain')).toBe('');
    },
  );

  it("doesn't store a second copy of files that a chat has already committed", async () => {
    await git('init', '-q');
    for (const name of ['1.jpg', '2.jpg']) await write(name);
    // The checkpoint is taken before the first commit exists, so the two commits have equal files
    // but no common history. This is the case in which `copyCheckpointCommit` writes the commit
    // object directly.
    await backUp(() => makeFirstCommit(project));
    // The fetch runs with `fetch.unpackLimit=1`, which keeps received objects in a pack. A count
    // of 0 therefore proves that the fetch brought no objects.
    expect(await git('count-objects', '-v')).toContain('in-pack: 0\n');
    expect(await git('fsck', '--strict')).toBe('');
    expect(await git('ls-tree', '--name-only', 'HEAD')).toBe('1.jpg\n2.jpg');
    expect(await git('status', '--porcelain')).toBe('');
  });

  it('continues after the host was unavailable, and keeps commits that the user has made since', async () => {
    await makeProject();
    await write('a.txt');
    // The main branch is created locally before the host is first contacted, so the failure leaves
    // a finished local commit and an incomplete setup.
    await rename(host, `${host}.away`);
    await expect(backUp()).rejects.toThrow('does not appear to be a git repository');
    const first = await git('rev-parse', 'HEAD');
    await expect(backUp()).rejects.toThrow();
    expect(await log()).toEqual(["Save the project's files", 'Initialize project starter']);

    await commitFile(project, 'b.txt', 'mine');
    const own = await git('rev-parse', 'HEAD');
    // The repeated `two` covers a retry in which no file has changed since the previous attempt.
    for (const text of ['one', 'two', 'two']) {
      await write('a.txt', text);
      await expect(backUp()).rejects.toThrow();
    }
    await rename(`${host}.away`, host);
    const main = await backUp();
    expect(main).not.toBe(first);
    // Serves as an assertion: git exits with an error if the user's commit isn't an ancestor, and
    // the call then rejects.
    await git('merge-base', '--is-ancestor', own, String(main));
    expect(await onHost('show', 'main:a.txt')).toBe('two');
    expect(await git('status', '--porcelain')).toBe('');
  });

  it('restores a git remote that was removed from the project', async () => {
    await makeProject();
    await write('a.txt');
    await backUp();
    const part = join(project, 'part');
    await mkdir(part);
    await makeRepository(part);
    await runGit(['clone', '-q', '--bare', part, `${folder}/part.git`], folder);
    await runGit(['remote', 'add', 'origin', `${folder}/part.git`], part);
    // This commit is made after the clone, so the submodule's own remote lacks it. With
    // `submodule.recurse` on, a push that followed the user's settings would also involve that
    // remote.
    await commitFile(part, 'b.txt', 'unfinished');
    await git('submodule', 'add', '-q', `${folder}/part.git`, 'part');
    await git('commit', '-qm', 'part');
    await git('config', 'submodule.recurse', 'true');
    // Removing the remote also removes the upstream of `main`, which is how the next backup
    // notices that the branch is cut off.
    await git('remote', 'remove', 'origin');
    await rename(host, `${host}.former`);
    // While the host is missing, `pushMainAgain` logs a warning instead of throwing, so this
    // backup succeeds. Only one warning is silenced.
    vi.spyOn(console, 'warn').mockImplementationOnce(() => {});
    await backUp();
    await runGit(['init', '-q', '--bare', '-b', 'main', host], folder);
    await backUp();
    // A pull without arguments works only if the upstream has been restored.
    await git('pull', '-q');
    expect(await onHost('ls-tree', '--name-only', 'main', 'part')).toBe('part');
  });

  it("replaces a git remote that still refers to the project's previous backup repository", async () => {
    await makeProject();
    await write('a.txt');
    await backUp();
    host = join(folder, 'next.git');
    vi.spyOn(console, 'warn').mockImplementationOnce(() => {});
    await backUp();
    await runGit(['init', '-q', '--bare', '-b', 'main', host], folder);
    // The repeated push reads `refs/heads/main` rather than HEAD, so it must also work while
    // another branch is checked out.
    await git('switch', '-qc', 'other');
    await backUp();
    await git('switch', '-q', 'main');
    await git('pull', '-q');
    expect(await onHost('show', 'main:a.txt')).toBe('a.txt');
  });

  it('sets no upstream if the user has added another remote as the origin', async () => {
    await makeProject();
    await write('a.txt');
    await backUp();
    await git('remote', 'remove', 'origin');
    await git('remote', 'add', 'origin', 'https://github.com/me/shop.git');
    const settings = await read('.git/config');
    for (const _ of ['first', 'and once more']) {
      // Restores the settings from before the backup, so both rounds have the same cache key. If
      // the first result had been cached although the backup changed the settings, the second
      // round would return it and not add the `vostrel` remote again.
      await write('.git/config', settings);
      await backUp();
      expect(await git('remote')).toBe('origin\nvostrel');
    }
    await expect(git('rev-parse', '@{upstream}')).rejects.toThrow('no upstream');
  });

  it('merges commits that another computer has pushed, unless this would overwrite a file', async () => {
    await makeProject();
    const other = join(folder, 'other');
    await mkdir(other);
    await makeRepository(other);
    await commitFile(other, 'own.txt', 'theirs');
    await runGit(['push', '-q', host, 'main'], other);
    await write('a.txt');
    // As an ignored file, `own.txt` is left out of the main branch and exists only on disk, where
    // a merge of the other computer's version would replace it.
    await writeFile(join(folder, 'ignored'), 'own.txt');
    await git('config', 'core.excludesFile', join(folder, 'ignored'));
    await write('own.txt', 'mine');
    await expect(backUp()).rejects.toThrow('own.txt would be lost.');
    expect(await read('own.txt')).toBe('mine');
    await rm(join(project, 'own.txt'));
    const main = await backUp();
    expect(await read('readme.md')).toBe('A project');
    expect(await onHost('rev-parse', 'main')).toBe(main);
  });

  it('delays a new chat until the main branch exists', async () => {
    await makeProject();
    await write('a.txt');
    const services = { isProjectRootRegistered: () => true, registerProjectRoot: async () => {} };
    const backup = backUp();
    // The host's address is written to the settings before the main branch is set up, so the chat
    // starts in the middle of the setup. If the backup fails earlier, this loop runs until the
    // test times out.
    while (!(await read('.git/config')).includes(host)) await setTimeout(1);
    const chat = await createOrRepairWorktree(
      { originalProjectPath: project, carryFrom: project, createBranch: true },
      services,
    );
    const main = await backup;
    if (!chat.success) throw new Error(chat.error);
    const worktree = chat.context.resolvedProjectPath;
    expect(await runGit(['rev-parse', 'HEAD'], worktree)).toBe(main);
    expect(await runGit(['status', '--porcelain'], worktree)).toBe('');
    expect((await readdir(worktree)).sort()).toEqual(['.git', 'a.txt']);
  });
});

describe("a project with the user's own commits", () => {
  it('is not connected to Vostrel Git by a backup, and keeps its git settings', async () => {
    await makeRepository(project);
    const before = await read('.git/config');
    // The project has a commit that isn't the starter commit, and `vostrel.managed` isn't set, so
    // the setup stops before it writes the connection.
    await expect(backUp()).rejects.toThrow('user-owned Git history');
    expect(await read('.git/config')).toBe(before);
  });

  it.each([
    ['on another branch', ['switch', '-qc', 'feature']],
    ['on none', ['switch', '-q', '--detach']],
  ])(
    'is not pushed unless the main branch is checked out (the user works %s)',
    async (_name, change) => {
      await makeProject();
      await git(...change);
      await commitFile(project, 'feature.txt', 'mine');
      // Gets past the check for the user's own commits, so that the test reaches `switchToMain`.
      // That returns false on `feature`, because `main` points to another commit, and also on a
      // detached HEAD.
      await git('config', 'vostrel.managed', 'true');
      const [head, main] = [await git('rev-parse', 'HEAD'), await git('rev-parse', 'main')];
      expect(await backUp()).toBe(head);
      expect(await git('rev-parse', 'main')).toBe(main);
      expect(await onHost('for-each-ref')).toBe('');
    },
  );

  it('is not pushed if a commit contains secrets', async () => {
    await makeProject();
    await git('config', 'vostrel.managed', 'true');
    await commitFile(project, '.env', 'PASSWORD');
    const own = await git('rev-parse', 'HEAD');
    // With secrets in the history, the setup ends before the push and before `vostrel.initialized`
    // is set. The second backup therefore goes through the first-time setup again and must keep
    // the user's commit.
    for (const text of ['one', 'two']) {
      await write('a.txt', text);
      await backUp();
    }
    await git('merge-base', '--is-ancestor', own, 'main');
    expect(await onHost('for-each-ref')).toBe('');
  });
});
