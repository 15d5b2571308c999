/*
 * Runs `removeDeadLocks` on real repositories and `parseGitList` on recorded text. A new
 * repository with an untracked `a.txt` is made before each test, and `git` reads the shared
 * `folder` at each call. The first test follows one lock from a running commit to a killed one,
 * and the second puts old lock files in place by hand.
 */
import { existsSync } from 'node:fs';
import { mkdtemp, rm, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { removeDeadLocks } from './dead-locks';
import { beginCommit } from './open-commit-fixture';
import { runGit } from './patient-git-fixture';
import { parseGitList } from './running-git';

let folder: string;

const git = (...args: string[]) =>
  runGit(['-c', 'user.name=A', '-c', 'user.email=a@b', ...args], folder);

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'locks-'));
  await git('init', '-q', '-b', 'main');
  await writeFile(join(folder, 'a.txt'), 'a');
});

afterEach(() => rm(folder, { recursive: true, force: true }));

it('lets go on after a git that was killed, and never takes the lock of one that runs', async () => {
  await git('add', '.');
  const kill = await beginCommit(folder);
  const lock = join(folder, '.git/index.lock');
  await removeDeadLocks(folder);
  expect(existsSync(lock)).toBe(true);
  // One hour ahead, `isFresh` is false at once, so only the running commit can still protect the
  // lock. The mocked clock stands still, hence `finally` restores it even if the call fails.
  const now = Date.now();
  const clock = vi.spyOn(Date, 'now').mockReturnValue(now + 3_600_000);
  await removeDeadLocks(folder).finally(() => clock.mockRestore());
  expect(existsSync(lock), 'after the clock has jumped forward').toBe(true);
  await expect(git('add', '.')).rejects.toThrow(/^“git .*commit -a.*” \(process \d+\) is changing/);

  await kill();
  // Killing the commit leaves its `index.lock` behind, so the next commit fails until the lock is
  // removed.
  await expect(git('commit', '-qm', 'a')).rejects.toThrow(/index\.lock|changing this repository/);
  // Gits that others run on this computer may have begun before, so it may not be the first time.
  await vi.waitFor(async () => {
    await removeDeadLocks(folder);
    expect(existsSync(lock)).toBe(false);
  }, 20_000);
  await git('commit', '-qm', 'a');
});

it("frees a worktree's files and the branches, and leaves what other programs lock", async () => {
  await git('add', '.');
  await git('commit', '-qm', 'a');
  const worktree = join(folder, 'worktree');
  await git('worktree', 'add', '-q', '-b', 'a/b', worktree);
  // These lie in three places: the worktree's own git folder, the common folder, and a subfolder
  // of `refs` that only a recursive listing reaches.
  const left = ['worktrees/worktree/index', 'packed-refs', 'refs/heads/a/b'];
  const others = ['vostrel-handoff', 'yarn'];
  for (const name of [...left, ...others]) {
    await writeFile(join(folder, '.git', `${name}.lock`), '');
    // `utimes` takes seconds, so 1e9 is in 2001. Such locks aren't fresh, which spares the wait of
    // up to a second for each.
    await utimes(join(folder, '.git', `${name}.lock`), 1e9, 1e9);
  }
  // In a worktree, `.git` is a file that points elsewhere, so an `index.lock` beside it belongs to
  // the project.
  await writeFile(join(worktree, 'index.lock'), 'a file of the project');
  await removeDeadLocks(worktree);
  const isLocked = (name: string) => existsSync(join(folder, '.git', `${name}.lock`));
  expect([...left, ...others].filter(isLocked)).toEqual(others);
  expect(existsSync(join(worktree, 'index.lock'))).toBe(true);
});

it('finds the gits in the list of macOS', () => {
  const recorded = [
    '  812 S+   Thu Dec 24 17:01:44 2026     git              git commit -a',
    '  813 Z    Thu Dec 24 17:01:45 2026     git              (git)',
    '  814 S    Thu Dec 24 17:01:46 2026     gitk             gitk --all',
    '  815 Ss   Thu Dec 24 17:01:47 2026     git-remote-https /usr/libexec/git-remote-https origin',
    '  816 S    Thu Dec 24 17:01:48 2026     vim              vim git notes',
  ].join('\n');
  // Left out are 813, a zombie, 814, another program whose name begins with git, and 816, which
  // has git only in its arguments.
  expect(parseGitList(recorded).map(({ pid, command }) => [pid, command])).toEqual([
    [812, 'git commit -a'],
    [815, '/usr/libexec/git-remote-https origin'],
  ]);
});
