/*
 * Checks mergeTrees and squashMerge in a real temporary repository, once with the installed git
 * and once with a script that rejects `--write-tree`. All tests share this repository and its
 * checkout. Each starts an orphan branch, which has no history but keeps the files of the branch
 * before it, so the checks look only at differences or at single files. Branch names end in the
 * length of the version's name, 8 or 35, so that the two runs don't collide.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { runGit } from './run-git-fixture';
import { mergeTrees, squashMerge } from './squash-merge';

let folder: string;
let oldGit: string;
const env = {
  ...process.env,
  GIT_AUTHOR_NAME: 'Ann',
  GIT_AUTHOR_EMAIL: 'ann@example.com',
  GIT_COMMITTER_NAME: 'Ann',
  GIT_COMMITTER_EMAIL: 'ann@example.com',
};
const git = (...args: string[]) => runGit(args, folder, { env });

/**
 * Returns the new commit's ID. The text must differ from what is committed, because git fails if
 * there is nothing to commit.
 */
async function commit(file: string, text: string): Promise<string> {
  await writeFile(join(folder, file), text);
  await git('add', '--all');
  await git('commit', '--quiet', '--message', file);
  return git('rev-parse', 'HEAD');
}

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'squash-'));
  await git('init', '--quiet', '--initial-branch=main');
  // Simulates a user who has configured git to create a commit for each merge.
  await git('config', 'merge.ff', 'false');
  oldGit = join(folder, '.git', 'old-git');
  // Simulates an older git, which doesn't know the option `--write-tree`.
  const script = '#!/bin/sh\ncase "$*" in *--write-tree*) exit 129 ;; esac\nexec git "$@"\n';
  // Lies inside `.git`, so that `git add --all` never commits it.
  await writeFile(oldGit, script, { mode: 0o755 });
});
afterAll(() => rm(folder, { recursive: true, force: true }));

// The paths are functions because `oldGit` is still unset when this table is evaluated.
describe.each([
  ['this git', () => 'git'],
  ['a git that merges only in worktrees', () => oldGit],
])('a squash merge with %s', (version, gitPath) => {
  it('squashMerge creates one commit on top of the base or returns the conflicting files, and moves no branch', async () => {
    await git('checkout', '--quiet', '--orphan', `base-${version.length}`);
    await commit('shared.txt', 'first\n');
    await git('checkout', '--quiet', '-b', `work-${version.length}`);
    await commit('a.txt', 'a');
    const head = await commit('b.txt', 'b');
    const rival = await commit('shared.txt', 'rival\n');
    await git('checkout', '--quiet', `base-${version.length}`);
    const base = await commit('shared.txt', 'second\n');
    const before = await git('status', '--porcelain=v2', '--branch');
    const refs = await git('for-each-ref');

    const repository = { gitPath: gitPath(), gitFolder: join(folder, '.git'), env };
    const merged = await squashMerge(repository, { base, head, message: 'Both' });
    const { commit: made } = merged as { commit: string };
    expect(await git('log', '-1', '--format=%P %s', made)).toBe(`${base} Both`);
    // `shared.txt` is missing from this list because only the base has changed it since the
    // branches parted, so the merge keeps "second".
    expect(await git('diff', '--name-status', base, made)).toBe('A\ta.txt\nA\tb.txt');
    expect(await squashMerge(repository, { base, head: rival, message: '' })).toEqual({
      conflicts: ['shared.txt'],
    });

    expect(await git('status', '--porcelain=v2', '--branch')).toBe(before);
    expect(await git('for-each-ref')).toBe(refs);
    // The main checkout is the one line. A worktree left behind by the merge would add another.
    expect((await git('worktree', 'list')).split('\n')).toHaveLength(1);
  });

  it("squashMerge follows the merge rules in the project's .gitattributes", async () => {
    await git('checkout', '--quiet', '--orphan', `list-${version.length}`);
    await commit('.gitattributes', 'news.txt merge=union\n');
    await commit('news.txt', 'first\n');
    await git('checkout', '--quiet', '-b', `item-${version.length}`);
    const head = await commit('news.txt', 'first\nmine\n');
    await git('checkout', '--quiet', `list-${version.length}`);
    const base = await commit('news.txt', 'first\ntheirs\n');
    const repository = { gitPath: gitPath(), gitFolder: join(folder, '.git'), env };
    const { tree } = (await mergeTrees(repository, { base, head })) as { tree: string };
    // Both sides add a line after "first", which would normally conflict. The union rule keeps
    // both lines, those of the base first.
    expect(await git('show', `${tree}:news.txt`)).toBe('first\ntheirs\nmine');
  });

  it('squashMerge merges only the changes after the last squash merge', async () => {
    await git('checkout', '--quiet', '--orphan', `trunk-${version.length}`);
    await commit('known.txt', 'first\n');
    await git('checkout', '--quiet', '-b', `more-${version.length}`);
    const known = await commit('known.txt', 'second\n');
    const head = await commit('new.txt', 'new');
    await git('checkout', '--quiet', `trunk-${version.length}`);
    // Gives the next commit a different parent from `known`. With the same parent, text and
    // message, both could get the same ID within one second, and the branches would share that
    // commit. The file name differs in each run because an empty file kept from the first run
    // would leave nothing to commit.
    await commit(`trunk-${version.length}.txt`, '');
    await commit('known.txt', 'second\n');
    const base = await commit('known.txt', 'third\n');
    const repository = { gitPath: gitPath(), gitFolder: join(folder, '.git'), env };
    // The common ancestor still says "first", while the base says "third" and the head "second",
    // hence the conflict. Compared with `known`, the head hasn't changed this file, so "third"
    // stays and only `new.txt` is added.
    expect(await mergeTrees(repository, { base, head })).toEqual({ conflicts: ['known.txt'] });
    const merged = await mergeTrees(repository, { base, head, lastSquashMergedCommit: known });
    const { tree } = merged as { tree: string };
    expect(await git('diff', '--name-status', base, tree)).toBe('A\tnew.txt');

    // A merge commit with two parents makes `head` an ancestor of the trunk, and so a later
    // starting point than `known`.
    const both = await git('commit-tree', tree, '-p', base, '-p', head, '-m', 'Publish');
    await git('reset', '--quiet', '--hard', both);
    await git('rm', '--quiet', 'new.txt');
    await git('commit', '--quiet', '--message', 'Without it');
    const later = await git('rev-parse', 'HEAD');
    await git('checkout', '--quiet', `more-${version.length}`);
    const newest = await commit('newest.txt', 'newest');
    await git('checkout', '--quiet', `trunk-${version.length}`);
    // `known` is now out of date. Starting from it, `new.txt` would look like an addition and
    // return, although the trunk has deleted it. Starting from `head`, the deletion is kept and
    // only `newest.txt` is new.
    const next = await mergeTrees(repository, {
      base: later,
      head: newest,
      lastSquashMergedCommit: known,
    });
    const { tree: last } = next as { tree: string };
    expect(await git('diff', '--name-status', later, last)).toBe('A\tnewest.txt');
  });
});
