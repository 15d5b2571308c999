/*
 * Checks with real git repositories how a chat's branch gets rid of a user's commit that has since
 * been replaced on main. Setup makes a project, a bare clone as its remote and a linked worktree,
 * and leaves the chat on the old commit while main has the amended one. Work is then added to the
 * chat, and its branch is rebased, mostly through a shared helper that resolves to null on success
 * and to an object with a code on conflicts. After a conflict, commits, files and stashes must be
 * exactly as before.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { runGit } from '../../../../../../base/node/git/run-git-fixture';
import {
  commitFile,
  createTemporaryFolder,
  makeRepository,
  setGitIdentity,
} from '../../project-fixture';
import { getRemoteCommitIfSafeToOverwrite } from '../../publishing/replaced-commit';
import { saveChatStartCommit } from './chat-records';
import { rebaseWithoutCommitsRemovedByUser } from './drop-removed-commits';
import { checkConsentToPushUserCommits, findUserCommitsNeedingPushConsent } from './user-consent';

let project: string;
let chat: string;
const inProject = (...args: string[]) => runGit(args, project);
const inChat = (...args: string[]) => runGit(args, chat);
const leave = () => rebaseWithoutCommitsRemovedByUser(chat, async () => null);
const write = (name: string, text: string) => writeFile(join(chat, name), text);
/**
 * `status` tells staged from unstaged changes and lists untracked files, which `diff HEAD`
 * doesn't, while the diff adds the contents. The stash list would reveal an entry that a failed
 * rebase left behind.
 */
const stateOf = () =>
  Promise.all([
    inChat('rev-parse', 'HEAD'),
    inChat('status', '--porcelain'),
    inChat('diff', 'HEAD'),
    inChat('stash', 'list'),
  ]);

/** Starts a chat with an unpushed commit of the user, who then corrects a typo by amending the commit. */
beforeEach(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const folder = await createTemporaryFolder(onTestFinished);
  project = join(folder, 'shop');
  await mkdir(project);
  await makeRepository(project);
  await setGitIdentity(project);
  // The clone is made before `mine.txt` is committed, so that commit stays unpushed.
  await runGit(['clone', '-q', '--bare', project, 'origin.git'], folder);
  await inProject('remote', 'add', 'origin', join(folder, 'origin.git'));
  await inProject('fetch', '-q');
  await commitFile(project, 'mine.txt', 'One\nTwo\nTheer\n');
  chat = join(`${project}-vostrel-worktrees`, 'chat');
  await inProject('worktree', 'add', '-q', '-b', 'vostrel/chat', chat);
  await inProject('config', 'branch.vostrel/chat.vostrelbase', 'main');
  await writeFile(join(project, 'mine.txt'), 'One\nTwo\nThree\n');
  // The worktree already exists, so this moves only main. The chat's branch keeps the version with
  // “Theer”, and both versions have the same parent.
  await inProject('commit', '-qa', '--amend', '--no-edit');
});

it('a chat’s commits and uncommitted changes are rebased onto the user’s amended commit', async () => {
  await write('work.txt', 'done');
  await inChat('add', '.');
  // `readReflogsOfChatBranches` compares authors by time and email. The fixed date keeps this
  // commit from matching the user's commit, which may be made within the same second.
  await inChat('commit', '-qm', 'Work', '--date=2026-01-02T12:00Z');
  await write('readme.md', 'half done');
  await write('new.txt', 'new');
  const settling = { isSent: async () => true };
  expect(await checkConsentToPushUserCommits(chat, settling)).toMatchObject({ code: 'TAKEN_BACK' });
  expect(await leave()).toBeNull();
  expect(await inChat('log', '--format=%s', 'main..')).toBe('Work');
  // Git prints ` M` for an unstaged change, and the blank at the start of the output is trimmed.
  // The edit therefore comes back unstaged, as it was.
  expect(await inChat('status', '--porcelain')).toBe('M readme.md\n?? new.txt');
  expect(await readFile(join(chat, 'mine.txt'), 'utf8')).toContain('Three');
  const { commits } = await findUserCommitsNeedingPushConsent(chat, async () => true);
  expect(commits.map(({ isRemoved }) => isRemoved)).toEqual([false]);

  // The user amends their commit a second time.
  await writeFile(join(project, 'mine.txt'), 'One\nTwo\nTheer\nFour\n');
  await inProject('commit', '-qa', '--amend', '--no-edit');
  // The chat now contains the first amended commit, not the one it began with, so its start alone
  // doesn't tell which commit to drop.
  expect(await checkConsentToPushUserCommits(chat, settling)).toMatchObject({ code: 'TAKEN_BACK' });
  expect(await leave()).toBeNull();
  expect(await readFile(join(chat, 'mine.txt'), 'utf8')).toContain('Four');
});

it('a rebased chat branch may replace its pushed version, unless others have added commits there', async () => {
  await write('work.txt', 'done');
  await inChat('add', '.');
  await inChat('commit', '-qm', 'Work', '--date=2026-01-02T12:00Z');
  await inChat('push', '-q', 'origin', 'vostrel/chat');
  const sent = await inChat('rev-parse', 'HEAD');
  // `HEAD^` is the user's old commit, so only “Work” is moved onto the amended one.
  await inChat('rebase', '-q', '--onto', 'main', 'HEAD^');
  expect(await getRemoteCommitIfSafeToOverwrite(chat, 'vostrel/chat', sent)).toBe(sent);
  const theirs = await inChat('commit-tree', 'HEAD^{tree}', '-p', sent, '-m', 'Theirs');
  // The reflog then says that this commit came with a pull, not that it was made in the chat.
  // Having once been on the branch must not be enough to let it be overwritten.
  await inChat('update-ref', '-m', 'pull', 'refs/heads/vostrel/chat', theirs);
  await inChat('reset', '-q', '--hard', 'main');
  expect(await getRemoteCommitIfSafeToOverwrite(chat, 'vostrel/chat', theirs)).toBeUndefined();
});

it('the rebase of a chat updates submodules, and ignores a stash that the user creates meanwhile', async () => {
  const library = join(project, '../library');
  await mkdir(library);
  await makeRepository(library);
  // By default, git refuses to clone a submodule from a local path.
  await inProject(
    '-c',
    'protocol.file.allow=always',
    'submodule',
    '--quiet',
    'add',
    library,
    'lib',
  );
  await inProject('commit', '-qm', 'Library');
  await inProject('push', '-q', 'origin', 'main');
  await commitFile(project, 'key.txt', 'Key');
  await inChat('reset', '-q', '--hard', 'main');
  await inProject('-C', 'lib', 'worktree', 'add', '-q', '--detach', join(chat, 'lib'));
  // The reset leaves the older commit as the first entry of the worktree's reflog, so the new
  // start must be recorded explicitly.
  await saveChatStartCommit(chat, await inProject('rev-parse', 'HEAD'));
  await commitFile(join(project, 'lib'), 'newer.md', 'Newer');
  await inProject('rm', '-q', 'key.txt');
  await inProject('commit', '-qa', '--amend', '-m', 'Newer library');
  await write('readme.md', 'half done');
  await writeFile(join(project, 'readme.md'), 'his');
  // Git sets variables such as `GIT_DIR` for hooks. Unless they are unset, they would override the
  // folder given with `-C`, and the stash would affect the chat.
  const hook = '#!/bin/sh\nunset $(git rev-parse --local-env-vars)\n';
  const stash = `git -C '${project}' stash push -q -- readme.md\n`;
  await mkdir(join(project, '.git/hooks'), { recursive: true });
  await writeFile(join(project, '.git/hooks/pre-rebase'), hook + stash, { mode: 0o755 });
  expect(await leave()).toBeNull();
  expect(await inChat('status', '--porcelain')).toBe('M readme.md');
  expect(await readFile(join(chat, 'lib/newer.md'), 'utf8')).toBe('Newer');
  // Worktrees share one stash list, so restoring the newest entry blindly would have applied and
  // removed the user's.
  expect(await inChat('stash', 'show', '--name-only')).toBe('readme.md');
});

it('the rebase of a chat keeps merge commits, but fails if a merge commit contains additional changes', async () => {
  await write('work.txt', 'done');
  await inChat('add', '.');
  await inChat('commit', '-qm', 'Work', '--date=2026-01-02T12:00Z');
  const theirs = await inChat(
    'commit-tree',
    'origin/main^{tree}',
    '-p',
    'origin/main',
    '-m',
    'Theirs',
  );
  await inChat('merge', '-q', '--no-commit', theirs);
  // This file is in neither parent, so merging the parents again would lose it.
  await write('only-here.txt', 'fixed');
  await inChat('add', '.');
  await inChat('commit', '-qm', 'Merge');
  const before = await stateOf();
  expect(await leave()).toMatchObject({ code: 'TAKEN_BACK_CONFLICTS' });
  expect(await stateOf()).toEqual(before);
  await inChat('rm', '-q', 'only-here.txt');
  await inChat('commit', '-q', '--amend', '--no-edit');
  // With this setting, a plain rebase would also move `tried`, which points to the rebased commit
  // “Work”.
  await inProject('config', 'rebase.updateRefs', 'true');
  await inProject('branch', 'tried', 'vostrel/chat^');
  const tried = await inProject('rev-parse', 'tried');
  expect(await leave()).toBeNull();
  expect(await inProject('rev-parse', 'tried')).toBe(tried);
  expect(await inChat('log', '--format=%s', '--first-parent', 'main..')).toBe('Merge\nWork');
  expect(await inChat('rev-parse', 'HEAD^2')).toBe(theirs);
});

it.each([true, false])(
  "rebasing a chat onto the user's amended commit changes nothing if the agent's work causes a conflict (agent's work is committed: %s)",
  async (isCommitted) => {
    // The user's amendment changes the same third line from “Theer” to “Three”, so the two edits
    // can't be combined.
    await write('mine.txt', 'One\nTwo\nFour\n');
    await write('readme.md', 'staged');
    await inChat('add', '.');
    if (isCommitted) await inChat('commit', '-qm', 'Work', '--date=2026-01-02T12:00Z');
    await write('readme.md', 'half done');
    const before = await stateOf();
    expect(await leave()).toMatchObject({
      code: 'TAKEN_BACK_CONFLICTS',
      error: expect.stringMatching(
        /from main: “mine.txt”.* run git rebase --onto main \w{10} --auto/,
      ),
    });
    expect(await stateOf()).toEqual(before);
  },
);
