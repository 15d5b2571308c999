/*
 * Runs the lock removal against real repositories, each test in a new temporary folder that is
 * deleted afterwards. Every removal test puts a lock in place, through a commit held open or a
 * file written by hand, and then checks which lock files still exist. The first two tests mainly
 * prove that a running commit keeps its lock, the next two that leftovers go while unrelated files
 * stay. The last one needs no process, as it parses recorded `ps` output.
 */
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdtemp, rm, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { parseGitProcesses } from './git-processes';
import { runGit } from './run-git-fixture';
import { removeStaleGitLocks } from './stale-locks';
import { startCommitThatKeepsIndexLocked } from './unfinished-commit-fixture';

let folder: string;

const git = (...args: string[]) =>
  runGit(['-c', 'user.name=A', '-c', 'user.email=a@b', ...args], folder);

/**
 * Calls `removeStaleGitLocks` until the lock is gone, because any running `git clone` on this computer can delay the
 * removal.
 */
const expectLockRemoved = () =>
  vi.waitFor(async () => {
    await removeStaleGitLocks(folder);
    expect(existsSync(join(folder, '.git/index.lock'))).toBe(false);
  });

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'locks-'));
  await git('init', '-q', '-b', 'main');
  await writeFile(join(folder, 'a.txt'), 'a');
});

afterEach(() => rm(folder, { recursive: true, force: true }));

it('removeStaleGitLocks deletes the index lock of a killed git process, but not the lock of a running one', async () => {
  // The commits held open in these two repositories must not count as holders of the lock in
  // `folder`. Otherwise the lock would stay after `kill()`, and `expectLockRemoved` would time
  // out.
  const others = ['other', 'named'].map((name) => join(folder, name));
  const [other = '', named = ''] = others;
  for (const each of others) await runGit(['init', '-q', each], folder);
  await startCommitThatKeepsIndexLocked(other);
  await startCommitThatKeepsIndexLocked(named, `--git-dir=${named}/.git`);
  await git('add', 'a.txt');
  const kill = await startCommitThatKeepsIndexLocked(folder);
  const lock = join(folder, '.git/index.lock');
  await removeStaleGitLocks(folder);
  expect(existsSync(lock)).toBe(true);
  // An hour ahead, the lock's age is far above the grace period of 1000 ms, so only the running
  // commit that is found can still protect it.
  const now = Date.now();
  const clock = vi.spyOn(Date, 'now').mockReturnValue(now + 3_600_000);
  await removeStaleGitLocks(folder).finally(() => clock.mockRestore());
  expect(existsSync(lock), 'after the clock has jumped forward').toBe(true);
  await expect(git('add', '.')).rejects.toThrow(/^“git .*commit -a.*” \(process \d+\) is changing/);

  await kill();
  // The killed commit leaves its lock behind, so the next commit has to fail until the lock is
  // removed.
  await expect(git('commit', '-qm', 'a')).rejects.toThrow(/index\.lock|changing this repository/);
  await expectLockRemoved();
  await git('commit', '-qm', 'a');
});

it.each(['option', 'environment'])(
  'removeStaleGitLocks keeps the index lock of a running commit even if the commit uses another work tree (set by: %s)',
  async (way) => {
    const other = join(folder, 'other');
    await runGit(['init', '-q', other], folder);
    if (way === 'environment') vi.stubEnv('GIT_WORK_TREE', other);
    await startCommitThatKeepsIndexLocked(
      folder,
      ...(way === 'option' ? [`--work-tree=${other}`] : []),
    );
    // The variable is set only while the commit starts, so the removal has to work without seeing
    // it in its own environment.
    vi.unstubAllEnvs();
    await removeStaleGitLocks(folder);
    expect(existsSync(join(folder, '.git/index.lock'))).toBe(true);
  },
);

it('removeStaleGitLocks deletes a leftover index lock even if `git log` is still open in a terminal', async () => {
  await git('add', '.');
  await git('commit', '-qm', 'a');
  const isOpen = join(folder, 'is-open');
  // Takes one byte, signals that `git log` has started writing, then keeps the pipe open without
  // reading on.
  const pager = `(head -c 1; touch '${isOpen}'; exec sleep 600) > /dev/null`;
  // The format yields over 100,000 characters for a single commit, more than a pipe usually
  // buffers, so git stays blocked in its write.
  const script = `git log --format=%h${'x'.repeat(100_000)} | ${pager}`;
  const terminal = spawn('sh', ['-c', script], { cwd: folder, detached: true, stdio: 'ignore' });
  // The negative id kills the whole process group, which `detached` created, and thus git and the
  // sleeping pager too.
  onTestFinished(() => void process.kill(-(terminal.pid as number), 'SIGKILL'));
  await vi.waitUntil(() => existsSync(isOpen));
  await writeFile(join(folder, '.git/index.lock'), '');
  await expectLockRemoved();
  await git('add', '.');
});

it("removeStaleGitLocks deletes git's leftover locks of a worktree and of branches, but not the locks of other programs", async () => {
  await git('add', '.');
  await git('commit', '-qm', 'a');
  const worktree = join(folder, 'worktree');
  await git('worktree', 'add', '-q', '-b', 'a/b', worktree);
  const left = ['worktrees/worktree/index', 'packed-refs', 'refs/heads/a/b'];
  const others = ['vostrel-handoff', 'yarn'];
  for (const name of [...left, ...others]) {
    await writeFile(join(folder, '.git', `${name}.lock`), '');
    // `utimes` takes seconds, so 1e9 dates the locks to 2001, and none of them counts as recent.
    await utimes(join(folder, '.git', `${name}.lock`), 1e9, 1e9);
  }
  // The worktree's real index lock is in `.git/worktrees/worktree`, so a file of this name among
  // the checked-out files isn't git's.
  await writeFile(join(worktree, 'index.lock'), 'a file of the project');
  await removeStaleGitLocks(worktree);
  const isLocked = (name: string) => existsSync(join(folder, '.git', `${name}.lock`));
  // `filter` keeps the order, so this requires that all three of git's locks are gone and both
  // others remain.
  expect([...left, ...others].filter(isLocked)).toEqual(others);
  expect(existsSync(join(worktree, 'index.lock'))).toBe(true);
});

it('parseGitProcesses finds the running git processes in the output of `ps` on macOS', () => {
  // Only 812 and 815 may be found: 813 is a zombie, 814 is another program, and 816 has git only
  // in its arguments.
  const recorded = [
    '  812 S+   Thu Dec 24 17:01:44 2026     git              git commit -a',
    '  813 Z    Thu Dec 24 17:01:45 2026     git              (git)',
    '  814 S    Thu Dec 24 17:01:46 2026     gitk             gitk --all',
    '  815 Ss   Thu Dec 24 17:01:47 2026     git-remote-https /usr/libexec/git-remote-https origin',
    '  816 S    Thu Dec 24 17:01:48 2026     vim              vim git notes',
  ].join('\n');
  expect(parseGitProcesses(recorded).map(({ pid, command }) => [pid, command])).toEqual([
    [812, 'git commit -a'],
    [815, '/usr/libexec/git-remote-https origin'],
  ]);
});
