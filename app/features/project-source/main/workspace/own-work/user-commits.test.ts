/*
 * Checks, with real git repositories, which commits and files in a chat's worktree count as the
 * user's own and need consent before a push. Before each test, the project has two unpushed
 * commits, and the chat's branch adds one commit by the agent. A colleague's clone shares the same
 * host. The tests then run git commands in these folders as user, agent or colleague, and compare
 * the subjects or file names that are found. The newest commit usually comes first, so the initial
 * state reads “lines”, “mine.txt”.
 */
import { execFile } from 'node:child_process';
import { appendFile, mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { runGit } from '../../../../../../base/node/git/run-git-fixture';
import {
  commitFile as commitNow,
  createTemporaryFolder,
  makeRepository,
  setGitIdentity,
} from '../../project-fixture';
import { storeBranchBase } from '../branch-base';
import { recordCopiedUserChanges } from './carried-files';
import { saveChatStartCommit } from './chat-records';
import { findUnpushedUserCommits } from './user-commits';
import {
  checkConsentToPushUserCommits,
  createFailureIfUserRemovedCommits,
  findUserCommitsNeedingPushConsent,
} from './user-consent';
import { findFilesWithUserChanges } from './user-files';

/**
 * The last three lines, 9 to 11, are the context that git shows for a line appended at the end.
 * One test depends on that.
 */
const LINES = Array.from({ length: 12 }, (_, place) => `Line ${place}\n`);

/** Each commit needs its own time, because commits are identified by author and time. */
let seconds = 0;
/**
 * Commits one file with an author date that no other call uses: the first call gets 1750000001,
 * the second 1750000002. The counter isn't reset between tests. The file's name becomes the
 * commit's subject, which is why the expectations list names such as “mine.txt”.
 */
async function commitFile(folder: string, name: string, text: string): Promise<void> {
  seconds += 1;
  vi.stubEnv('GIT_AUTHOR_DATE', `${1_750_000_000 + seconds} +0000`);
  await commitNow(folder, name, text);
  // Commits that tests make with git directly must not inherit this date, or they would share
  // author and time with the last one made here.
  vi.unstubAllEnvs();
}

let project: string;
let colleague: string;
let chat: string;
const inProject = (...args: string[]) => runGit(args, project);
const inChat = (...args: string[]) => runGit(args, chat);
/** Lists the subjects of the user's commits, and marks removed ones with a trailing “ x”. */
const find = async () => {
  const { commits } = await findUnpushedUserCommits(chat);
  return commits.map(({ subject, isRemoved }) => `${subject}${isRemoved ? ' x' : ''}`);
};

/** Lists committed files that need the user's consent to be pushed, because they contain the user's own changes. */
async function listFilesNeedingPushConsent(): Promise<string[]> {
  const { commits } = await findUserCommitsNeedingPushConsent(chat, async () => true);
  // Commits that are the user's as a whole have no list of files and add nothing here. Only
  // commits that the chat created with the user's changes in them are counted.
  return commits.flatMap(({ files = [] }) => files.map(({ name }) => name)).sort();
}
/** Runs a shell script in the worktree, as an agent does. */
const inShell = (script: string) => promisify(execFile)('sh', ['-ec', script], { cwd: chat });

/** Creates a chat that starts from two unpushed commits by the user. The chat's branch has one further commit. */
beforeEach(async () => {
  const folder = await createTemporaryFolder(onTestFinished);
  [project, colleague] = [join(folder, 'shop'), join(folder, 'colleague')];
  await mkdir(project);
  await makeRepository(project);
  await setGitIdentity(project);
  await commitFile(project, 'lines.txt', LINES.join(''));
  // The host is cloned before the two commits below are made, which is what makes them unpushed.
  await runGit(['clone', '-q', '--bare', project, 'origin.git'], folder);
  await inProject('remote', 'add', 'origin', join(folder, 'origin.git'));
  await inProject('fetch', '-q');
  await runGit(['clone', '-q', join(folder, 'origin.git'), colleague], folder);
  await commitFile(project, 'mine.txt', 'mine');
  await appendFile(join(project, 'lines.txt'), 'Mine\n');
  // This commit bypasses the helper above, so it sets a date of its own.
  await inProject('commit', '-qam', 'lines', '--date=2026-01-02T12:00Z');
  chat = join(`${project}-vostrel-worktrees`, 'chat');
  // The branch starts at the project's current commit, so the chat's history contains both
  // unpushed commits.
  await inProject('worktree', 'add', '-q', '-b', 'vostrel/chat', chat);
  await storeBranchBase(project, 'vostrel/chat', 'main');
  await commitFile(chat, 'work.txt', 'done');
});

it("pushing a chat requires consent for the user's unpushed commits if the user has rebased those commits", async () => {
  expect(await find()).toEqual(['lines', 'mine.txt']);
  // Editing a line next to the user's change gives their commit a different patch ID after the rebase.
  const changed = LINES.map((line) => line.replace('Line 9', 'Line nine'));
  await commitFile(colleague, 'lines.txt', changed.join(''));
  await runGit(['push', '-q'], colleague);
  await inProject('pull', '-q', '--rebase', 'origin', 'main');
  // The chat still has the commits from before the rebase. They must be matched with their
  // rewritten versions on main, or they would appear as removed by the user.
  expect(await find()).toEqual(['lines', 'mine.txt']);
  await inProject('push', '-q', 'origin', 'main');
  expect(await find()).toEqual([]);
});

it('the user isn’t asked again about their commits after these were pushed with the chat’s branch', async () => {
  await inChat('push', '-q', 'origin', 'vostrel/chat');
  await commitFile(chat, 'more.txt', 'more');
  expect(await find()).toEqual([]);
  await commitFile(project, 'later.txt', 'later');
  // The new commit is only on the user's branch, so pushing the chat wouldn't send it. The merge
  // below changes that.
  expect(await find()).toEqual([]);
  await inChat('merge', '-q', '--no-edit', 'main');
  expect(await find()).toEqual(['later.txt']);
});

it('the user is asked about their commits on another branch that the agent has merged or cherry-picked', async () => {
  await inProject('push', '-q', 'origin', 'main');
  // The agent's helper branch has no recorded base and no chat prefix. Its commits still have to
  // count as the agent's.
  await inChat('switch', '-qc', 'helper');
  await commitFile(chat, 'help.txt', 'help');
  await inChat('switch', '-q', 'vostrel/chat');
  await inChat('merge', '-q', 'helper');
  expect(await find()).toEqual([]);
  await inProject('switch', '-qc', 'idea');
  for (const name of ['one', 'two']) {
    await writeFile(join(project, name), name);
    await inProject('add', name);
    // Both names have three letters, so both commits get the date 2026-01-03 and can't be told
    // apart by author and time. After the cherry-pick, only “two” may be found, although “one”
    // matches it in both.
    await inProject('commit', '-qm', name, `--date=2026-01-0${name.length}T12:00Z`);
  }
  await inProject('switch', '-q', 'main');
  await inChat('cherry-pick', 'idea');
  expect(await find()).toEqual(['two']);
  await inChat('reset', '-q', '--hard', 'helper');
  await inChat('merge', '-q', '--no-edit', 'idea');
  // Sorted because commits with the same author date have no order worth relying on.
  expect((await find()).sort()).toEqual(['one', 'two']);
  expect(await checkConsentToPushUserCommits(chat, { isSent: async () => true })).toMatchObject({
    error: expect.stringContaining("branch has 2 commits that you haven't pushed to origin yet"),
  });
});

it('the user isn’t asked about the agent’s commits that copy files or patches from another branch', async () => {
  await inProject('push', '-q', 'origin', 'main');
  await inProject('switch', '-qc', 'idea');
  await commitFile(project, 'notes.txt', 'Margin: 14\n');
  await inProject('switch', '-q', 'main');
  await inChat('tag', 'before');
  // Four ways to copy content without taking over the commit. The last one even keeps the author
  // and date of the user's commit, and still counts as the agent's work.
  const scripts = [
    'git checkout -q idea -- notes.txt; git commit -qm x',
    'git merge -q --squash idea; git commit -qm x',
    'git diff main idea | git apply; git add .; git commit -qm x',
    'git format-patch -q --stdout main..idea | git am -q',
  ];
  for (const script of scripts) {
    await inShell(`git reset -q --hard before; ${script}`);
    // The script is part of both sides so that a failed comparison shows which one caused it.
    expect([script, await find()]).toEqual([script, []]);
    // Proves that the script has really brought in the file. Without this check, a script that did
    // nothing would also pass.
    expect(await inChat('diff', '--name-only', 'before')).toBe('notes.txt');
  }
});

it("pushing a chat requires consent for the user's unpushed commits, even if the main branch has 5,000 newer commits", async () => {
  // Builds the input for “git fast-import”, which is much quicker than 5,001 separate commits.
  // Their times start at 4,000,000,000 seconds, so they are newer than the user's commits, and a
  // search by date meets them first. “data 0” stands for an empty message.
  const commits = Array.from({ length: 5001 }, (_, place) =>
    ['commit refs/heads/main', `committer Ada <ada@x> ${4e9 + place} +0000`, 'data 0'].join('\n'),
  );
  // Only the first commit has to name its parent, which is the current tip of main. The others
  // continue the branch within the same input.
  const from = 'from refs/heads/main^0';
  await runGit(['fast-import', '--quiet'], project, {
    input: [commits[0], from, ...commits.slice(1), ''].join('\n'),
  });
  expect(await find()).toEqual(['lines', 'mine.txt']);
});

it('the user’s commits are marked as removed after the user has undone or amended them', async () => {
  // Drops “lines”, after which the amended commit replaces “mine.txt” with other content. Neither
  // commit is on main any more in the form that the chat has.
  await inProject('reset', '-q', '--hard', 'HEAD^');
  await writeFile(join(project, 'mine.txt'), 'mine, without the key');
  await inProject('commit', '-qa', '--amend', '--no-edit');
  expect(await find()).toEqual(['lines x', 'mine.txt x']);
  await inChat('branch', 'before');
  await inChat('reset', '-q', '--hard', 'HEAD^');
  // Amending keeps the author and the date, so the commit is still recognized as the user's and as
  // removed, even under its new subject.
  await inChat('commit', '-q', '--amend', '--allow-empty', '-m', 'lines, mended');
  expect(await find()).toEqual(['lines, mended x', 'mine.txt x']);
  await inChat('reset', '-q', '--hard', 'before');
  // No base is recorded for this new branch, yet the result has to stay the same.
  await inChat('switch', '-qc', 'feature');
  expect(await find()).toEqual(['lines x', 'mine.txt x']);
  await inProject('reset', '-q', '--hard', 'origin/main');
  await commitFile(project, 'other.txt', 'other');
  await inChat('rebase', '-q', 'main');
  // The rebase has put the chat's copies of the removed commits on top of the user's new commit.
  // They stay marked, while the new one is an ordinary unpushed commit.
  expect((await find()).sort()).toEqual(['lines x', 'mine.txt x', 'other.txt']);
  const last = await inChat('rev-parse', 'HEAD^');
  // HEAD^ was the copy of “lines”, so only the agent's commit after it is moved onto main. This
  // takes the removed commits out of the chat.
  await inChat('rebase', '-q', '--onto', 'main', last);
  expect(await find()).toEqual(['other.txt']);
});

it('commits that the user has undone are marked as removed, even if a backup branch on the host has them', async () => {
  await inProject('push', '-q', 'origin', 'main:backup');
  expect(await find()).toEqual([]);
  await inProject('reset', '-q', '--hard', 'HEAD^');
  // The backup branch on the host still has “lines”, but that doesn't outweigh that the user has
  // undone it. “mine.txt” is still on main and on the host, so it isn't listed.
  expect(await find()).toEqual(['lines x']);
  // Only the message of the other commit changes, so the user hasn't undone that one.
  await inProject('commit', '-q', '--amend', '-m', 'Renamed');
  expect(await find()).toEqual(['lines x']);
  await inChat('push', '-q', 'origin', 'vostrel/chat');
  // Once the chat's own branch is on the host, another push would send none of these commits for
  // the first time.
  expect(await find()).toEqual([]);
});

it("if a chat is based on another chat's branch, pushing it doesn't require consent for the other chat's commits", async () => {
  const next = join(chat, '../next');
  await inChat('worktree', 'add', '-q', '-b', 'vostrel/next', next);
  await storeBranchBase(project, 'vostrel/next', 'vostrel/chat');
  await commitFile(next, 'next.txt', 'done');
  // The first chat's branch no longer has the commit that the second chat was started from. The
  // second chat must still not present that commit as the user's.
  await inChat('commit', '-q', '--amend', '-m', 'Work');
  const { branch, commits } = await findUnpushedUserCommits(next);
  // The recorded base is another chat's branch, so the expected branch is the base of that one,
  // main.
  expect([branch, commits.map(({ subject }) => subject)]).toEqual(['main', ['lines', 'mine.txt']]);
  await inProject('push', '-q', 'origin', 'main');
  await inProject('merge', '-q', '--squash', 'vostrel/next');
  await inProject('commit', '-qm', 'Squashed', '--date=2026-02-02T12:00Z');
  await runGit(['merge', '-q', '--no-edit', 'main'], next);
  // The user's squash commit contains nothing but work from the two chats. Merging it back
  // therefore brings no changes of the user.
  expect((await findUnpushedUserCommits(next)).commits).toEqual([]);
});

it("the user's commits aren't marked as removed while another branch or a detached HEAD still contains them", async () => {
  await inProject('switch', '-q', '-c', 'feature');
  // Moves main back to the host's state, so that the two commits are left on the user's current
  // branch only.
  await inProject('branch', '-q', '-f', 'main', 'origin/main');
  expect(await findUnpushedUserCommits(chat)).toMatchObject({ branch: 'feature' });
  expect(await find()).toEqual(['lines', 'mine.txt']);
  await inProject('switch', '-q', '--detach');
  expect(await find()).toEqual(['lines', 'mine.txt']);
  await inProject('reset', '-q', '--hard', 'HEAD^');
  // The detached HEAD has moved back by one commit. “lines” is marked from then on, although the
  // branch “feature” still contains it.
  expect(await find()).toEqual(['lines x', 'mine.txt']);
  await inProject('branch', '-qD', 'main');
  // With main deleted, the same position of the project no longer leads to a mark.
  expect(await find()).toEqual(['lines', 'mine.txt']);
});

it("pushing a chat requires no consent for a user's commit if the agent has committed the same change", async () => {
  await inProject('push', '-q', 'origin', 'main');
  // The user and the agent each delete the file in a commit of their own. The chat contains only
  // the agent's commit, which must not be taken for the user's because of the same change and
  // message.
  for (const folder of [project, chat]) {
    await runGit(['rm', '-q', 'lines.txt'], folder);
    await runGit(['commit', '-qm', 'Clean up'], folder);
  }
  expect(await find()).toEqual([]);
});

it("after the user has pushed a squash commit, pushing a chat requires consent only for changes that the squash commit doesn't contain", async () => {
  // The first version has a line that the second one replaces, so the line exists only in the
  // history and not in the final file.
  await commitFile(project, 'key.sql', '-- secret\n');
  await commitFile(project, 'key.sql', 'select 1;\n');
  await inChat('rebase', '-q', 'main');
  await inProject('reset', '-q', '--soft', 'origin/main');
  await inProject('commit', '-qm', 'All in one');
  expect(await find()).toEqual(['key.sql', 'key.sql', 'lines', 'mine.txt']);
  await inProject('push', '-q', 'origin', 'main');
  // The pushed squash has just the final text “select 1;”. The line “-- secret” never reached the
  // host, so one of the two commits for this file still needs consent.
  expect(await find()).toEqual(['key.sql']);
});

it('the user of a fork isn’t asked about commits of the original repository on the same host', async () => {
  await commitFile(colleague, 'new.txt', 'new');
  await inProject('remote', 'add', 'upstream', colleague);
  await inProject('pull', '-q', '--rebase', 'upstream', 'main');
  await inChat('rebase', '-q', '--onto', 'main', 'HEAD^');
  // The upstream repository is a local folder here and not known to be on the host of origin, so
  // even the colleague's commit is listed.
  expect(await find()).toEqual(['lines', 'mine.txt', 'new.txt']);
  // Upstream is now on GitHub, but origin is still a local path. The hosts differ, so nothing
  // changes.
  await inProject('remote', 'set-url', 'upstream', 'https://github.com/team/shop.git');
  expect(await find()).toEqual(['lines', 'mine.txt', 'new.txt']);
  // Both remotes are now on the same host, although one address has the short SSH form and the
  // other uses HTTPS. The colleague's commit is no longer listed.
  await inProject('remote', 'set-url', 'origin', 'git@github.com:ada/shop.git');
  expect(await find()).toEqual(['lines', 'mine.txt']);
  await inProject('remote', 'set-url', 'origin', 'ssh://git@git.example:2222/ada/shop.git');
  expect(await find()).toEqual(['lines', 'mine.txt', 'new.txt']);
  // The hosts match again, even though the other address contains a user name and a port. Only the
  // host name may count in this comparison.
  await inProject('remote', 'set-url', 'upstream', 'https://git.example/team/shop.git');
  expect(await find()).toEqual(['lines', 'mine.txt']);
});

it("pushing a chat requires no consent for the agent's own commits if the git reflogs have expired", async () => {
  // The chat's start has to be recorded before the reflogs go, as it then is what still separates
  // the agent's commits from the earlier ones.
  await saveChatStartCommit(chat, await inProject('rev-parse', 'main'));
  await inChat('reflog', 'expire', '--expire=now', '--all');
  expect(await find()).toEqual(['lines', 'mine.txt']);
  // This commit gets a new reflog entry, while “work.txt” has none any more. Neither may be
  // listed.
  await commitFile(chat, 'more.txt', 'more');
  expect(await find()).toEqual(['lines', 'mine.txt']);
});

it('the user isn’t asked about their commits after pushing a squash of them to any branch', async () => {
  await inProject('switch', '-q', '-c', 'next', 'origin/main');
  await inProject('merge', '-q', '--squash', 'main');
  await inProject('commit', '-qm', 'All in one');
  // A squash on a local branch isn't enough, because the host doesn't have the changes yet.
  expect(await find()).toEqual(['lines', 'mine.txt']);
  await inProject('push', '-q', 'origin', 'next');
  expect(await find()).toEqual([]);
});

it('before a push, the user is asked about the commits that the remote of the branch lacks', async () => {
  // The second argument asks for the remote that a plain git push would use, whereas “find”
  // compares with the default one.
  const push = async () =>
    (await findUnpushedUserCommits(chat, true)).commits.map(({ subject }) => subject);
  const other = join(project, '../other.git');
  await inProject('clone', '-q', '--bare', join(project, '../origin.git'), other);
  await inProject('remote', 'rename', 'origin', 'company');
  // No remote is called origin at this point, so the remote has to be found under its other name.
  expect(await push()).toEqual(['lines', 'mine.txt']);
  await inProject('remote', 'rename', 'company', 'origin');
  await inProject('remote', 'add', 'other', other);
  await inProject('push', '-q', 'origin', 'main');
  expect(await find()).toEqual([]);
  await inProject('fetch', '-q', 'other');
  await inChat('branch', '-q', '-u', 'other/main');
  // The chat's branch now follows the second remote, which lacks the two commits, while origin has
  // them. The two results must differ for this reason.
  expect([await push(), await find()]).toEqual([['lines', 'mine.txt'], []]);
  const settling = { isSent: async () => true, isPush: true };
  expect((await checkConsentToPushUserCommits(chat, settling))?.error).toContain(
    "2 commits that you haven't pushed to other yet",
  );
  await inProject('push', '-q', 'other', 'main');
  // Takes the two commits off origin's main branch by moving it back to main~2. The situation is
  // now the reverse of the one above, and so are the expected results.
  await inProject('push', '-qf', 'origin', 'main~2:main');
  expect([await push(), await find()]).toEqual([[], ['lines', 'mine.txt']]);
});

it("pushing a chat doesn't require consent for the chat's own commits after the user has merged them into the main branch", async () => {
  await inProject('push', '-q', 'origin', 'main');
  await inProject('merge', '-q', 'vostrel/chat');
  expect(await find()).toEqual([]);
  await inProject('reset', '-q', '--hard', 'HEAD^');
  // The user has merged the agent's commit and undone the merge. It was never the user's own, so
  // it isn't marked as removed either.
  expect(await find()).toEqual([]);
  await inProject('merge', '-q', '--squash', 'vostrel/chat');
  const later = 'GIT_COMMITTER_DATE=2098-01-01T12:00Z';
  // The date applies to the first git command only, which commits the squash in the project
  // folder. That commit is then newer than those that follow it in the test. The rebase in the
  // chat finds the agent's change already present on main.
  await inShell(`${later} git -C ../../shop commit -qm Taken; git rebase -q main`);
  expect(await find()).toEqual([]);
  await inProject('reset', '-q', '--hard', 'HEAD^');
  expect(await find()).toEqual([]);
  await commitFile(project, 'key.txt', 'secret');
  await inChat('merge', '-q', '--no-edit', 'main');
  await inProject('reset', '-q', '--hard', 'HEAD^');
  // In contrast to the agent's commit above, this one is the user's own, so it stays listed after
  // the user has undone it.
  expect(await find()).toEqual(['key.txt']);
});

it("pushing a chat requires consent if the user has only changed a file's mode in a copy of the agent's commit", async () => {
  // Another branch on the host has changed the same file in another way.
  await commitFile(colleague, 'lines.txt', 'new');
  await runGit(['push', '-q', 'origin', 'main:feature'], colleague);
  await inProject('fetch', '-q');
  await inProject('cherry-pick', 'vostrel/chat');
  // A change of mode adds and removes no lines, so a comparison of changed lines alone would miss
  // it.
  await inProject('update-index', '--chmod=+x', 'lines.txt');
  await inProject('commit', '-q', '--amend', '--no-edit');
  await inChat('merge', '-q', '--no-edit', 'main');
  expect(await find()).toEqual(['work.txt', 'lines', 'mine.txt']);
});

it("pushing a chat requires consent for changes that the user has added to a copy of the agent's commit", async () => {
  // The copy keeps the author and date of the agent's commit. After the amendment, it looks like
  // that commit but also contains the user's file.
  await inProject('cherry-pick', 'vostrel/chat');
  await writeFile(join(project, 'key.txt'), 'secret');
  await inProject('add', 'key.txt');
  await inProject('commit', '-q', '--amend', '--no-edit');
  await inProject('branch', '-q', 'amended');
  // Main goes back and gets another commit first, so that the copy has a new parent when it is
  // picked again and can't simply be fast-forwarded.
  await inProject('reset', '-q', '--hard', 'HEAD^');
  await commitFile(project, 'new.txt', 'new');
  await inProject('push', '-q', 'origin', 'main');
  // Git records this copy like a rebased commit, not like an amended one.
  await inProject('cherry-pick', 'amended');
  // Each script brings the user's changed copy into the chat with other commands and so leaves
  // other traces in git, but the result must be the same. At this point main is the copy, main~1
  // is “new.txt” and main~2 is “lines”. The script with “--onto main~2 main~1” thus puts the copy
  // directly on “lines”.
  const continueFromMain = [
    'git merge -q --no-edit main',
    'git rebase -q main',
    'git reset -q --hard main',
    'git reset -q --hard origin/main; git cherry-pick main',
    'git reset -q --hard main; git rebase -q --onto main~2 main~1',
    'git reset -q --hard main; echo 2 >> work.txt; git commit -qa --amend --no-edit',
    'git reset -q --hard main; git commit -q --amend -m Renamed; git reset -q --hard main',
    `git reset -q --hard main; echo 2 >> work.txt; git commit -qa --fixup=HEAD
     git -c sequence.editor=true rebase -q -i --autosquash main~2`,
    // The first command stops like a conflict, so that git records a commit instead of a cherry-pick.
    'git reset -q --hard origin/main; git -c core.editor=false cherry-pick -e main || git commit -q --no-edit',
  ];
  await inChat('tag', 'before');
  for (const script of continueFromMain) {
    await inShell(`git reset -q --hard before; ${script}`);
    expect([script, await find()]).toEqual([script, ['work.txt']]);
  }
});

it("pushing a chat requires consent for a copy of the agent's commit that the user has changed in another worktree", async () => {
  await inProject('push', '-q', 'origin', 'main');
  const review = join(project, '../review');
  await inProject('worktree', 'add', '-q', '-b', 'review', review);
  await runGit(['cherry-pick', 'vostrel/chat'], review);
  await writeFile(join(review, 'key.txt'), 'secret');
  await runGit(['add', 'key.txt'], review);
  await runGit(['commit', '-q', '--amend', '--no-edit'], review);
  await inChat('reset', '-q', '--hard', 'main');
  await inChat('cherry-pick', 'review');
  expect(await find()).toEqual(['work.txt']);
  await inProject('worktree', 'remove', review);
  // Removing the worktree and its branch also deletes their reflogs. The copy in the chat must
  // still be recognized without them.
  await inProject('branch', '-q', '-D', 'review');
  expect(await find()).toEqual(['work.txt']);
  await inShell('git reset -q --soft main; git commit -qm Squashed');
  // After the squash, there is no longer a commit by the user, so the files are named instead.
  // “work.txt” is among them because the user's copy contained it too.
  expect(await listFilesNeedingPushConsent()).toEqual(['key.txt', 'work.txt']);
});

it("pushing a chat doesn't require consent for the agent's amended commit after the user has copied it to the main branch", async () => {
  await commitFile(project, 'new.txt', 'new');
  await inProject('push', '-q', 'origin', 'main');
  const amend = 'git add .; git commit -q --amend --no-edit';
  // The agent amends its own commit before the user copies it, so the copy has two files by the
  // agent and none by the user.
  await inShell(`echo 2 > more.txt; ${amend}; git tag before`);
  await inProject('cherry-pick', 'vostrel/chat');
  // In each script, the agent goes on after the user has made the copy, partly by changing the
  // copy itself. Unlike in the tests above, the user has added nothing, so no commit may be
  // listed.
  const scripts = [
    `git rebase -q origin/main; echo 3 > more.txt; ${amend}`,
    'git merge -q --no-edit main',
    `git reset -q --hard main; echo 3 > more.txt; ${amend}`,
    'git rebase -q main; echo 3 > more.txt; git commit -qam More',
  ];
  for (const script of scripts) {
    await inShell(`git reset -q --hard before; ${script}`);
    expect([script, await find()]).toEqual([script, []]);
  }
});

it("pushing a chat requires consent for a commit that the user has created on another chat's branch", async () => {
  await inProject('push', '-q', 'origin', 'main');
  // Git doesn't allow one branch in two worktrees, so the chat's worktree has to go before the
  // user can switch to its branch.
  await inProject('worktree', 'remove', chat);
  await inProject('switch', '-q', 'vostrel/chat');
  await commitFile(project, 'key.txt', 'secret');
  await inProject('worktree', 'add', '-q', '-b', 'vostrel/next', chat);
  // The commit lies on a branch with a chat's prefix, but it was made in the project folder. The
  // name of the branch must not make it the agent's.
  expect(await find()).toEqual(['key.txt']);
});

it('the user is asked about a merge commit only if they have added changes of their own to it', async () => {
  await inProject('mv', 'mine.txt', 'renamed.txt');
  await inProject('commit', '-qm', 'Rename');
  await inProject('push', '-q', 'origin', 'main');
  // The agent edits the file under its old name while the user has renamed it, so the merge has to
  // carry the edit over to the new name. Git does that by itself, and it must not look like a
  // change by the user.
  await appendFile(join(chat, 'mine.txt'), ', edited by the agent');
  await appendFile(join(chat, 'lines.txt'), 'By the agent\n');
  await inChat('commit', '-qam', 'Edit');
  // The user's line goes to the top, and the agent's is at the end, so git can merge the file
  // without help.
  await commitFile(project, 'lines.txt', `By the user\n${LINES.join('')}Mine\n`);
  await inProject('push', '-q', 'origin', 'main');
  await inProject('merge', '-q', '--no-ff', '--no-edit', 'vostrel/chat');
  await inChat('merge', '-q', 'main');
  expect(await find()).toEqual([]);
  await writeFile(join(project, 'key.txt'), 'secret');
  await inProject('add', 'key.txt');
  // Amending the merge adds a file that neither parent has. This is what turns it into a commit
  // with changes of the user's own.
  await inProject('commit', '-q', '--amend', '-m', 'Merge');
  await inChat('reset', '-q', '--hard', 'main');
  expect(await find()).toEqual(['Merge']);
  const { commits } = await findUnpushedUserCommits(project);
  // Asked for the project folder itself, the result also includes the agent's commits that the
  // user has merged.
  expect(commits.map(({ subject }) => subject)).toEqual(['Merge', 'Edit', 'work.txt']);
  // The merge becomes the recorded start of the chat, so that it lies before everything the agent
  // does. It must be listed all the same.
  await saveChatStartCommit(chat, await inProject('rev-parse', 'main'));
  expect(await find()).toEqual(['Merge']);
  await inProject('reset', '-q', '--hard', 'origin/main');
  expect(await find()).toEqual(['Merge x']);
  await inShell(
    'git reset -q --soft origin/main; git commit -qm Squashed --date=2026-02-02T12:00Z',
  );
  // Only this file matters here, so the check allows others in the squash to be listed as well.
  expect(await listFilesNeedingPushConsent()).toContain('key.txt');
});

it('the user is asked about their commits if the branch that the chat began from was deleted or renamed', async () => {
  await inProject('switch', '-q', '-c', 'fix/a');
  await storeBranchBase(project, 'vostrel/chat', 'fix/a');
  await inProject('switch', '-q', '--detach', 'origin/main');
  await inProject('branch', '-q', '-m', 'fix/a', 'fix/b');
  // After this, the renamed branch is the user's only branch with the two commits, and the name
  // recorded as the chat's base no longer exists.
  await inProject('branch', '-q', '-f', 'main', 'origin/main');
  expect(await find()).toEqual(['lines', 'mine.txt']);
  await inProject('branch', '-q', '-D', 'fix/b');
  // Now only the chat's branch contains the commits. Since the base can't be found, they are
  // listed without being marked as removed.
  expect(await find()).toEqual(['lines', 'mine.txt']);
  // The agent may have renamed the chat's branch, too.
  await inChat('branch', '-m', 'feat/chat');
  expect(await find()).toEqual(['lines', 'mine.txt']);
});

it('the user is asked about commits that the host no longer has, because a branch was deleted or replaced there', async () => {
  const listAsked = async () => {
    const { commits } = await findUserCommitsNeedingPushConsent(chat, async () => true);
    return commits.map(({ subject }) => subject);
  };
  await inProject('push', '-q', 'origin', 'main:fix/a', 'main:fix/b');
  expect(await listAsked()).toEqual([]);
  await runGit(['push', '-q', 'origin', ':fix/a'], colleague);
  // The deleted branch is gone from the host, but “fix/b” still has the commits there.
  expect(await listAsked()).toEqual([]);
  // Replaces the last branch with the colleague's main, which never had the commits. The project's
  // remote-tracking branches still show the former state, so they alone would give the wrong
  // answer.
  await runGit(['push', '-q', 'origin', '+main:fix/b'], colleague);
  expect(await listAsked()).toEqual(['lines', 'mine.txt']);
  // The user's own remote-tracking branch is kept.
  expect(await inProject('branch', '-r', '--list', 'origin/fix/a')).not.toBe('');
  // The last known state counts if the host can't be reached.
  await inProject('remote', 'set-url', 'origin', join(project, '../gone.git'));
  expect(await listAsked()).toEqual(['lines', 'mine.txt']);
  await inProject('reset', '-q', '--hard', 'HEAD~2');
  expect(await find()).toEqual(['lines x', 'mine.txt x']);
});

it('the user is still asked about their commits after the agent has amended one and rebased the branch', async () => {
  await commitFile(colleague, 'new.txt', 'new');
  await runGit(['push', '-q'], colleague);
  await inChat('fetch', '-q');
  // Adds a file to the latest commit, whoever made it, and keeps its author, date and message.
  const amend = async (name: string) => {
    await writeFile(join(chat, name), 'by the agent');
    await inChat('add', '.');
    await inChat('commit', '-q', '--amend', '--no-edit');
  };
  await inChat('rebase', '-q', 'origin/main');
  await amend('more.txt');
  expect(await find()).toEqual(['lines', 'mine.txt']);

  // The latest commit is now “lines”, so the agent's next amendment changes a commit of the user,
  // not its own as before.
  await inChat('reset', '-q', '--hard', 'main');
  await amend('added.txt');
  await inChat('rebase', '-q', 'origin/main');
  const amended = await inChat('rev-parse', 'HEAD');
  expect(await find()).toEqual(['lines', 'mine.txt']);

  await inChat('reset', '-q', '--hard', 'main');
  await writeFile(join(chat, 'fixed.txt'), 'by the agent');
  await inChat('add', '.');
  await inChat('commit', '-q', '--fixup=HEAD');
  // The setting makes git accept the prepared list of steps unchanged. The agent's fixup is
  // thereby merged into the user's commit, as with an amendment.
  await inChat('-c', 'sequence.editor=true', 'rebase', '-q', '-i', '--autosquash', 'origin/main');
  expect(await find()).toEqual(['lines', 'mine.txt']);

  await inProject('reset', '-q', '--hard', 'origin/main');
  expect(await find()).toEqual(['lines x', 'mine.txt x']);
  const refusal = createFailureIfUserRemovedCommits(await findUnpushedUserCommits(chat));
  expect(refusal?.error).toContain(
    'Ask the agent to revert only your own changes in these commits',
  );
  // The commit “lines” now also holds a file by the agent. Dropping it would lose that work, so
  // the failure has no code and asks for a revert of the user's changes only.
  expect(refusal).not.toHaveProperty('code');
  await inChat('reset', '-q', '--hard', amended);
  expect(await find()).toEqual(['lines x', 'mine.txt x']);
});

it('the user is asked about files from their unpushed commits, even if the agent has recreated them', async () => {
  await inChat('tag', 'before');
  // Each script recreates the user's changes in a commit by the agent. In the last one, before~2
  // is “mine.txt”, as “before” is the agent's commit and before~1 is “lines”, so only that file is
  // expected. The second one also moves the file, and the new path has to be reported.
  const scripts: [string, string[]][] = [
    ['git reset -q --soft origin/main; git commit -qm x', ['lines.txt', 'mine.txt']],
    [
      'git reset -q origin/main; mkdir notes; mv mine.txt notes/; git add .; git commit -qm x',
      ['lines.txt', 'notes/mine.txt'],
    ],
    [
      'git checkout -q -B x origin/main; git cherry-pick -n before~2; git commit -qm x',
      ['mine.txt'],
    ],
  ];
  for (const [script, ownFiles] of scripts) {
    await inShell(`git reset -q --hard before; ${script}`);
    expect([script, await listFilesNeedingPushConsent()]).toEqual([script, ownFiles]);
  }
  await inShell('git reset -q --hard before; git reset -q --soft origin/main');
  // The same files have to be found while they are only staged. The agent's “work.txt” is staged
  // as well and must be missing here.
  expect([...(await findFilesWithUserChanges(chat)).keys()]).toEqual(['lines.txt', 'mine.txt']);
});

it('the user is asked about files from commits that the agent has merged and then squashed, even if the user has undone these commits', async () => {
  await inChat('tag', 'before');
  await commitFile(project, 'key.txt', 'secret');
  // Keeps the commit available to the agent after the user has taken it off main below.
  await inProject('branch', 'key');
  await inProject('reset', '-q', '--hard', 'HEAD^');
  const listAsked = async (script: string) => {
    await inShell(`git reset -q --hard before; ${script}`);
    return [script, await listFilesNeedingPushConsent()];
  };
  const squash = 'git reset -q --soft origin/main; git commit -qm x';
  // The squash leaves none of the user's commits in the branch, whichever way “key” came in. Only
  // traces of the earlier steps can show where its file comes from.
  const scripts = [
    `git rebase -q key; ${squash}`,
    `git merge -q --no-edit key; ${squash}`,
    `git cherry-pick key; ${squash}`,
  ];
  const initialFiles = ['lines.txt', 'mine.txt'];
  for (const script of scripts) {
    expect(await listAsked(script)).toEqual([script, ['key.txt', ...initialFiles]]);
  }
  // The host now has the two initial commits, so from here on only the file of the undone commit
  // may be listed.
  await inProject('push', '-q', 'origin', 'main');
  // Git appends the path of its list of steps to this command, which completes the redirection.
  // The new list melds the user's commit into the agent's, so that the result has the agent's
  // message and author.
  const editor = `printf 'pick work\\nfixup key\\n' >`;
  const fixup = `git rebase -q key; git tag work; git -c sequence.editor="${editor}" rebase -qi key^`;
  for (const script of [...scripts, fixup]) {
    expect(await listAsked(script)).toEqual([script, ['key.txt']]);
  }
});

it('the user is asked about files from a commit that the agent has merged and undone, even if nothing was private at the last push', async () => {
  await inProject('push', '-q', 'origin', 'main');
  await inChat('reset', '-q', '--hard', 'origin/main');
  expect(await find()).toEqual([]);
  await commitFile(project, 'key.txt', 'secret');
  // The merge and the reset leave the branch where it was, with the user's file staged. The chat's
  // history no longer shows that a commit of the user was ever there.
  await inShell('git merge -q main; git reset -q --soft origin/main');
  expect([...(await findFilesWithUserChanges(chat)).keys()]).toEqual(['key.txt']);
});

it('the user isn’t asked about commits that the agent has fetched from elsewhere and squashed', async () => {
  await inProject('push', '-q', 'origin', 'main');
  await commitFile(colleague, 'theirs.txt', 'new');
  await inChat('tag', 'before');
  // The commits are fetched by address and not through a named remote, so no remote-tracking
  // branch shows that they came from elsewhere.
  const address = `"file://${colleague}" main`;
  const merges = [
    `git pull -q --no-rebase --no-edit ${address}`,
    `git fetch -q ${address}; git rebase -q FETCH_HEAD`,
  ];
  for (const merge of merges) {
    await inShell(`git reset -q --hard before; ${merge}; git reset -q --soft origin/main`);
    await inChat('commit', '-qm', 'x');
    // Makes sure that the colleague's file has arrived, since the empty list below would otherwise
    // prove nothing.
    expect(await inChat('diff', '--name-only', 'before')).toBe('theirs.txt');
    expect([merge, await listFilesNeedingPushConsent()]).toEqual([merge, []]);
  }
});

it('if the agent cherry-picks commits that the user created after the chat began, the user is asked about them', async () => {
  await inProject('push', '-q', 'origin', 'main');
  // The recorded base is still “main”, which no longer exists under that name when the user's next
  // commit is made.
  await inProject('branch', '-q', '-m', 'trunk');
  await commitFile(project, 'later.txt', 'later');
  expect(await find()).toEqual([]);
  await inShell('git tag before; git cherry-pick trunk');
  expect(await find()).toEqual(['later.txt']);
  await inProject('reset', '-q', '--hard', 'HEAD^');
  // The commit is still the user's after they have undone it. As the base can't be found by its
  // name, it is listed without a mark.
  expect(await find()).toEqual(['later.txt']);
});

it('the user is asked about their uncommitted files if the agent has committed copies of them', async () => {
  await inProject('push', '-q', 'origin', 'main');
  // The last name contains a line break, so reading git's output line by line would split it into
  // two names.
  const added = ['begun.txt', 'joined.txt', 'moved.txt', 'reworked.txt', 'two\nlines.txt'];
  const changed = ['edited.txt', 'lines.txt', 'renamed.txt'];
  // Using the file's name as the separator gives each file its own content. Otherwise git could
  // take one for a renamed copy of another.
  for (const name of changed) await commitFile(project, name, LINES.join(name));
  await inProject('push', '-q', 'origin', 'main');
  await inChat('reset', '-q', '--hard', 'main');
  // Makes the same uncommitted changes in both folders, which is the state after a chat has copied
  // the project. The deletion of “mine.txt” counts as such a change too.
  for (const folder of [project, chat]) {
    for (const name of added) await writeFile(join(folder, name), `Private ${name}`);
    for (const name of changed) await appendFile(join(folder, name), 'Half done');
    await rm(join(folder, 'mine.txt'));
  }
  const carried = { files: [...added, ...changed, 'mine.txt'], added, submodules: [] };
  await recordCopiedUserChanges(project, chat, carried, { commit: 'HEAD' });
  await inShell('mv moved.txt elsewhere.txt; echo "by the agent" >> reworked.txt');
  // A file that the agent has both moved and changed isn't recognized as the user's own.
  await inShell('mv joined.txt plan.txt; echo "by the agent" >> plan.txt');
  // The user's part of “edited.txt” is a single unfinished line. The agent's text is appended to
  // that line, so nothing is left of it as the user wrote it, and the file isn't expected below.
  await inShell('git mv renamed.txt other.txt; echo "by the agent" >> edited.txt; echo > new.txt');
  await inShell('git add -A; git commit -qm All; echo 1 > new.txt; git commit -qam Own');
  const ownFiles = ['begun.txt', 'lines.txt', 'mine.txt', 'two\nlines.txt'];
  const reworked = ['elsewhere.txt', 'reworked.txt'];
  expect(await listFilesNeedingPushConsent()).toEqual([...ownFiles, ...reworked].sort());
  await inShell('git rm -q begun.txt; git commit -qm Gone');
  // The latest commit no longer has the file, but a push would also send the earlier commit that
  // contains it.
  expect(await listFilesNeedingPushConsent()).toEqual([...ownFiles, ...reworked].sort());
  // Pushing the chat requires no consent for files that the user has already pushed to any branch.
  await inProject('switch', '-q', '-c', 'feature');
  await inProject('add', ...ownFiles);
  await inProject('commit', '-qm', 'His');
  // The pushed branch ends with another version of this file. The version that the chat has is in
  // the commit before it, and that is enough.
  await writeFile(join(project, 'begun.txt'), 'done');
  await inProject('commit', '-qm', 'Done', 'begun.txt');
  await inProject('push', '-q', 'origin', 'feature');
  // The agent has changed or moved these two, and the user hasn't pushed them, so the consent is
  // still needed.
  expect(await listFilesNeedingPushConsent()).toEqual(reworked);
  await inChat('push', '-q', 'origin', 'vostrel/chat');
  expect(await listFilesNeedingPushConsent()).toEqual([]);
});

it("pushing a chat requires consent for the user's uncommitted file if the agent has included the file in a merge commit", async () => {
  await inProject('push', '-q', 'origin', 'main');
  for (const folder of [project, chat]) await writeFile(join(folder, 'begun.txt'), 'Private');
  const carried = { files: ['begun.txt'], added: ['begun.txt'], submodules: [] };
  await recordCopiedUserChanges(project, chat, carried, { commit: 'HEAD' });
  await commitFile(colleague, 'new.txt', 'new');
  await runGit(['pull', '-q', '--rebase'], colleague);
  await runGit(['push', '-q'], colleague);
  // The merge is left open so that staging everything afterwards adds the user's file to the merge
  // commit itself. Neither parent contains the file.
  await inShell('git fetch -q; git merge -q --no-commit --no-ff origin/main');
  await inShell('git add -A; git commit -qm Merged');
  expect(await listFilesNeedingPushConsent()).toEqual(['begun.txt']);
});

it.each(['this chat', 'another chat'])(
  "pushing a chat requires consent for the user's new commits, even if the agent of %s has already committed the same changes",
  async (which) => {
    const other = join(chat, '../other');
    await inProject('worktree', 'add', '-q', '-b', 'vostrel/other', other);
    const worktree = which === 'this chat' ? chat : other;
    for (const folder of [project, worktree])
      await writeFile(join(folder, 'prices.txt'), 'Private\n');
    const carried = { files: ['prices.txt'], added: ['prices.txt'], submodules: [] };
    // Records in which worktree the user's file was copied, so that the agent's commit there is
    // known to contain it.
    await recordCopiedUserChanges(project, worktree, carried, { commit: 'HEAD' });
    // The agent squashes the user's commits and the user's uncommitted file into one commit.
    await runGit(['reset', '-q', '--soft', 'origin/main'], worktree);
    await runGit(['add', '-A'], worktree);
    await runGit(['commit', '-qm', 'All'], worktree);
    // Takes the agent's squash out of this chat's branch again. In the other case, the squash
    // stays on the other chat's branch.
    await inChat('reset', '-q', '--hard', 'origin/main');
    await inProject('reset', '-q', '--soft', 'origin/main');
    await inProject('commit', '-qm', 'Squashed by the user', '--date=2026-02-02T12:00Z');
    await commitFile(project, 'prices.txt', 'Private\n');
    // The user's own two commits arrive only now. The agent's earlier commit has the same changes,
    // but that must not make these commits pass as the agent's.
    await inChat('merge', '-q', '--no-edit', 'main');
    expect(await find()).toEqual(['prices.txt', 'Squashed by the user']);
  },
);
