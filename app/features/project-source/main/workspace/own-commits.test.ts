/*
 * Checks, in real repositories, which commits `findOwnCommits` reports as the user's own in the
 * branch of a chat. Before each test, a project, a bare `origin`, a colleague's clone and a
 * worktree for the chat are set up in a new folder. The tests then act as the user in the project
 * and as the agent in the chat, and compare the reported subjects after each step. Pushing to
 * `origin` is the usual way to make a commit drop out, and resetting the project's branch the
 * usual way to have it marked as taken back. What the `note…` helpers record has to be noted
 * before the agent acts on it. The test titles continue a sentence whose subject is the user's
 * commits.
 */
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { appendFile, mkdir, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { runGit } from '../../../../../base/node/git/patient-git-fixture';
import { commitFile, makeFolder, makeRepository, setGitIdentity } from '../project-fixture';
import { refuseTakenBack, settleOwnCommits } from './actions/settle-own-files';
import { noteBranchBase } from './branch-base';
import { findOwnCommits } from './own-commits';
import { noteCarriedChanges } from './worktrees/carried-changes';
import { findOwnFiles } from './worktrees/own-files';
import { noteStashes } from './worktrees/user-stashes';

const LINES = Array.from({ length: 12 }, (_, place) => `Line ${place}\n`);

/**
 * These are assigned anew before each test, and the helpers below read them when they are called.
 * Tests in this file therefore can't run concurrently.
 */
let project: string;
let colleague: string;
let chat: string;
const inProject = (...args: string[]) => runGit(args, project);
const inChat = (...args: string[]) => runGit(args, chat);
/** What the user is asked about; with an x what he has taken back. */
const find = async () => {
  const { commits } = await findOwnCommits(chat);
  // The order of `findOwnCommits` is kept, so a test that compares without sorting also checks the
  // order.
  return commits.map(({ subject, isTakenBack }) => `${subject}${isTakenBack ? ' x' : ''}`);
};

/** The user has committed something, and then a chat has worked. */
beforeEach(async () => {
  const folder = await makeFolder(onTestFinished);
  [project, colleague] = [join(folder, 'shop'), join(folder, 'colleague')];
  await mkdir(project);
  await makeRepository(project);
  await setGitIdentity(project);
  await commitFile(project, 'lines.txt', LINES.join(''));
  // The bare clone is made before the user's two commits, so `origin` lacks both of them.
  await runGit(['clone', '-q', '--bare', project, 'origin.git'], folder);
  await inProject('remote', 'add', 'origin', join(folder, 'origin.git'));
  // Creates `origin/main`, to which many tests later reset a branch.
  await inProject('fetch', '-q');
  await runGit(['clone', '-q', join(folder, 'origin.git'), colleague], folder);
  // `commitFile` uses the file's name as the subject, which is why `mine.txt` appears among the
  // expected subjects.
  await commitFile(project, 'mine.txt', 'mine');
  await appendFile(join(project, 'lines.txt'), 'Mine\n');
  // `--date` sets just the author date; the committer date remains the time of the run. Amending
  // and rebasing keep the author date, though they change the commit's ID.
  await inProject('commit', '-qam', 'lines', '--date=2026-01-02T12:00Z');
  // The worktree lies two levels below the test's folder, so scripts in the chat reach the project
  // as `../../shop`.
  chat = join(`${project}-vostrel-worktrees`, 'chat');
  // The branch starts at the project's `main` and so contains both commits of the user. With the
  // commit below, the chat's `HEAD` is its own work, `HEAD^` is `lines` and `HEAD~2` is
  // `mine.txt`.
  await inProject('worktree', 'add', '-q', '-b', 'vostrel/chat', chat);
  await noteBranchBase(project, 'vostrel/chat', 'main');
  await commitFile(chat, 'work.txt', 'done');
});

it('are those on which the chat began, until the host has them by whatever id', async () => {
  expect(await find()).toEqual(['lines', 'mine.txt']);
  // Beside the user's own line, which changes what git goes by.
  const changed = LINES.map((line) => line.replace('Line 9', 'Line nine'));
  await commitFile(colleague, 'lines.txt', changed.join(''));
  await runGit(['push', '-q'], colleague);
  // The project's two commits get new IDs here, while the chat keeps the old ones. After the push
  // below, they can't be found on the host by ID.
  await inProject('pull', '-q', '--rebase', 'origin', 'main');
  expect(await find()).toEqual(['lines', 'mine.txt']);
  await inProject('push', '-q', 'origin', 'main');
  expect(await find()).toEqual([]);
});

it('are asked about once: the host has them with the chat’s own branch', async () => {
  await inChat('push', '-q', 'origin', 'vostrel/chat');
  await commitFile(chat, 'more.txt', 'more');
  expect(await find()).toEqual([]);
  // Lies on `main` alone at first. It starts to count when the chat merges `main`, because the
  // chat's branch would then carry it.
  await commitFile(project, 'later.txt', 'later');
  expect(await find()).toEqual([]);
  await inChat('merge', '-q', '--no-edit', 'main');
  expect(await find()).toEqual(['later.txt']);
});

it('are also those of another branch that an agent has merged or picked, but not its own there', async () => {
  await inProject('push', '-q', 'origin', 'main');
  // This branch is made in the chat's worktree, so its commit is the agent's, though it comes in
  // by a merge like the user's `idea` below.
  await inChat('switch', '-qc', 'helper');
  await commitFile(chat, 'help.txt', 'help');
  await inChat('switch', '-q', 'vostrel/chat');
  await inChat('merge', '-q', 'helper');
  expect(await find()).toEqual([]);
  await inProject('switch', '-qc', 'idea');
  for (const name of ['one', 'two']) {
    await writeFile(join(project, name), name);
    await inProject('add', name);
    // Both names have three letters, so both commits get the author date 2026-01-03 and differ in
    // their subjects and files.
    await inProject('commit', '-qm', name, `--date=2026-01-0${name.length}T12:00Z`);
  }
  await inProject('switch', '-q', 'main');
  // Picks the tip of `idea` alone, so `one` isn't expected yet. The merge further down brings in
  // both.
  await inChat('cherry-pick', 'idea');
  expect(await find()).toEqual(['two']);
  await inChat('reset', '-q', '--hard', 'helper');
  await inChat('merge', '-q', '--no-edit', 'idea');
  expect((await find()).sort()).toEqual(['one', 'two']);
  // Even if `isSent` answers true, the commits are refused, and the message counts both.
  expect(await settleOwnCommits(chat, { isSent: async () => true })).toMatchObject({
    error: expect.stringContaining('has taken in work of yours, with 2 commits that origin lacks'),
  });
});

it('are also those of another branch of which the agent has taken only files, or made one commit', async () => {
  await inProject('push', '-q', 'origin', 'main');
  await inProject('switch', '-qc', 'idea');
  await writeFile(join(project, 'notes.txt'), 'Margin: 14\n');
  await inProject('add', '.');
  await inProject('commit', '-qm', 'notes', '--date=2026-01-03T12:00Z');
  await writeFile(join(project, 'lines.txt'), [...LINES, ...LINES].join('My '));
  await inProject('commit', '-qam', 'half done', '--date=2026-01-04T12:00Z');
  await inProject('switch', '-q', 'main');
  const own = join(project, '../own');
  // A detached worktree: its commit is on no branch and can be reached just by that worktree's
  // `HEAD`. The first road below takes a file from there.
  await inProject('worktree', 'add', '-q', '--detach', own);
  await writeFile(join(own, 'loose.txt'), 'On no branch');
  await runGit(['add', '.'], own);
  await runGit(['commit', '-qm', 'loose', '--date=2026-01-05T12:00Z'], own);
  await inChat('tag', 'before');
  // Pairs a script of the agent with the subjects it should lead to, in sorted order. The scripts
  // copy, rename, extend or recommit the user's text. The last one reuses the file name
  // `notes.txt` with a line that is already on the host, so nothing is expected.
  const roads: [string, string[]][] = [
    ['cp ../../own/loose.txt .', ['loose']],
    ['git checkout -q idea -- notes.txt', ['notes']],
    ['git show idea:notes.txt > plan.txt', ['notes']],
    ['git show idea:notes.txt > plan.txt; git add .; git commit -qm x', ['notes']],
    ['git show idea:notes.txt > notes.txt; echo More >> notes.txt', ['notes']],
    ['git show idea:notes.txt > plan.txt; echo More >> plan.txt', ['notes']],
    ['git restore -s idea lines.txt; git commit -qam x', ['half done']],
    ['git merge -q --squash idea', ['half done', 'notes']],
    ['git diff main idea | git apply; git add .; git commit -qm x', ['half done', 'notes']],
    ['echo "Line 2" > notes.txt', []],
  ];
  for (const [road, his] of roads) {
    // A hard reset leaves untracked files in place, so `git clean` has to remove what the previous
    // road created. Otherwise its findings would show up in this one.
    await inShell(`git reset -q --hard before; git clean -qfd; ${road}`);
    // The road is part of the compared value, so that a failure names the script that caused it.
    expect([road, (await find()).sort()]).toEqual([road, his]);
  }
  await inShell('git checkout -q idea -- notes.txt; git commit -qm x');
  // Keeps the two original commits reachable while `idea` is squashed, and lets the branch be
  // restored afterwards.
  await inProject('tag', 'before-squash', 'idea');
  // Dates the squashed commit long after the chat's. The expected subject is still `notes`, the
  // original, and not `squashed`.
  const squash = { env: { ...process.env, GIT_AUTHOR_DATE: '2098-01-01T12:00Z' } };
  await runGit(['switch', '-q', 'idea'], project);
  await inProject('reset', '-q', '--soft', 'main');
  await runGit(['commit', '-qm', 'squashed'], project, squash);
  await inProject('switch', '-q', 'main');
  expect(await find()).toEqual(['notes']);
  await inProject('branch', '-qf', 'idea', 'before-squash');
  await inProject('tag', '-d', 'before-squash');
  // Where he goes on with them later, the chat hasn't had them first.
  const later = { env: { ...process.env, GIT_COMMITTER_DATE: '2098-01-01T12:00Z' } };
  // `idea` already lies on `main`, so without `--force-rebase` nothing would be rewritten. The new
  // commits keep their author dates but get a committer date in 2098.
  await runGit(['rebase', '-q', '--force-rebase', 'main', 'idea'], project, later);
  expect(await find()).toEqual(['notes']);
  await inProject('push', '-q', 'origin', 'idea');
  expect(await find()).toEqual([]);
});

it('are also those of which he has sent only the rest, without what an agent has taken before', async () => {
  await inProject('push', '-q', 'origin', 'main');
  await inProject('switch', '-qc', 'idea');
  for (const name of ['offer.txt', 'rest.txt'])
    await writeFile(join(project, name), `My ${name}\n`);
  await inProject('add', '.');
  await inProject('commit', '-qm', 'Offer', '--date=2026-01-03T12:00Z');
  await inShell('git checkout -q idea -- offer.txt rest.txt; git commit -qm x');
  await inProject('rm', '-q', 'offer.txt');
  // The amended commit keeps its subject and author date but now has just `rest.txt`. The chat
  // still has `offer.txt` from the earlier version.
  await inProject('commit', '-q', '--amend', '--no-edit');
  expect(await find()).toEqual(['Offer']);
  await inProject('switch', '-q', 'main');
  await inProject('merge', '-q', '--squash', 'idea');
  await inProject('commit', '-qm', 'All');
  // The host now has `rest.txt` by way of the squashed commit. `Offer` remains, because
  // `offer.txt` has been sent nowhere.
  await inProject('push', '-q', 'origin', 'main');
  expect(await find()).toEqual(['Offer']);
});

it('are none of another branch on which he has only tried the chat’s work, or gone on with his own', async () => {
  await inProject('push', '-q', 'origin', 'main');
  // The name as a string with one character for each UTF-8 byte, so that `ü` takes up two of them.
  const files = [Buffer.from('begün.txt').toString('latin1')];
  for (const folder of [project, chat]) await writeFile(join(folder, 'begün.txt'), 'Private');
  const carried = { files, added: files, submodules: [] };
  // Records that the file in the chat's folder was carried over from the user's, instead of being
  // written by the agent.
  await noteCarriedChanges(project, chat, carried, { commit: 'HEAD' });
  await inProject('switch', '-qc', 'feature');
  await inProject('add', '.');
  await inProject('commit', '-qm', 'Mine', '--date=2026-01-02T12:00Z');
  expect(await find()).toEqual([]);
  await inProject('switch', '-qc', 'try');
  // Puts the chat's `work.txt` into a commit of the user. That commit is dated 2098, after the
  // chat's own, so the file must not be taken for his.
  await inProject('merge', '-q', '--squash', 'vostrel/chat');
  await inProject('commit', '-qm', 'Tried', '--date=2098-01-01T12:00Z');
  await rm(join(chat, 'begün.txt'));
  await commitFile(chat, 'more.txt', 'more');
  expect(await find()).toEqual([]);
});

it('are none of another branch that has only what all such files have, or does what anybody does', async () => {
  // Nine lines that `one.ts`, `two.ts` and `three.ts` share. The chat's `three.ts` has them in
  // common with the user's unsent `two.ts`, which must not be enough for a match.
  const licence = Array.from({ length: 9 }, (_, place) => `// Part ${place} of the licence\n`).join(
    '',
  );
  await commitFile(project, 'one.ts', `${licence}function one(x) {return x}\n`);
  await inProject('push', '-q', 'origin', 'main');
  await inChat('reset', '-q', '--hard', 'main');
  await inProject('switch', '-qc', 'idea');
  await writeFile(join(project, 'one.ts'), `${licence}function one(x) {\n  return x;\n}\n`);
  await inProject('commit', '-qam', 'Format', '--date=2026-01-03T12:00Z');
  await inProject('rm', '-q', 'lines.txt');
  await inProject('commit', '-qm', 'Remove', '--date=2026-01-05T12:00Z');
  await inShell('git rm -q lines.txt; git commit -qm Remove');
  await commitFile(project, 'two.ts', `${licence}two();\n`);
  await inProject('commit', '-q', '--amend', '--no-edit', '--date=2026-01-04T12:00Z');
  // The same reformatting as in the user's commit `Format`. As with the removal of `lines.txt`,
  // both sides arrive at the same result independently.
  await writeFile(join(chat, 'one.ts'), `${licence}function one(x) {\n  return x;\n}\n`);
  await inChat('commit', '-qam', 'Format');
  await commitFile(chat, 'three.ts', `${licence}three();\n`);
  expect(await find()).toEqual([]);
});

it('are also what he has stashed, where the agent had nothing to stash itself', async () => {
  await inProject('push', '-q', 'origin', 'main');
  await writeFile(join(project, 'lines.txt'), [...LINES, ...LINES].join('My '));
  await writeFile(join(project, 'idea.txt'), 'Private');
  await inProject('stash', '-q', '-u', '-m', 'half done');
  // Has to run after the user has stashed and before the agent does. All worktrees of a repository
  // share one list of stashes, so this is the moment when the entries in it are known to be his.
  await noteStashes(chat);
  // The chat has no changes, so `git stash` saves nothing, and `pop` takes the newest entry, which
  // is the user's.
  await inShell('git stash -q; git stash pop -q');
  expect(await find()).toEqual(['Stash on main: half done']);
  // Restores tracked files alone. The untracked `idea.txt` from the stash stays in the folder, so
  // the stash is still reported.
  await inShell('git checkout -q .');
  expect(await find()).toEqual(['Stash on main: half done']);
  await inShell('git clean -qfd; git checkout -q .; echo done >> work.txt');
  // This time `work.txt` has been changed, so the agent applies its own stash and nothing of the
  // user's.
  await inShell('git stash -q; git stash apply -q; git commit -qam more');
  expect(await find()).toEqual([]);
});

it('are found behind thousands of newer ones that the chat lacks', async () => {
  // Empty commits with increasing times from 4,000,000,000 seconds on, which is in the year 2096.
  // They are thus newer than everything the chat has.
  const commits = Array.from({ length: 5001 }, (_, place) =>
    ['commit refs/heads/main', `committer Ada <ada@x> ${4e9 + place} +0000`, 'data 0'].join('\n'),
  );
  // Needed for the first commit alone: it attaches the series to the existing `main`. Each later
  // commit continues from the one before it.
  const from = 'from refs/heads/main^0';
  await runGit(['fast-import', '--quiet'], project, {
    input: [commits[0], from, ...commits.slice(1), ''].join('\n'),
  });
  expect(await find()).toEqual(['lines', 'mine.txt']);
});

it('stay here once he has taken them back, also where the agent has made them anew', async () => {
  // Drops `lines` from `main`. The amended `mine.txt` below has the same subject and author date
  // but another text, so the version in the chat counts as taken back as well.
  await inProject('reset', '-q', '--hard', 'HEAD^');
  await writeFile(join(project, 'mine.txt'), 'mine, without the key');
  await inProject('commit', '-qa', '--amend', '--no-edit');
  expect(await find()).toEqual(['lines x', 'mine.txt x']);
  // So is what the agent has put into the user's own commit.
  await inChat('branch', 'before');
  // `HEAD^` is the user's `lines`, so the next command rewrites that commit and not the chat's
  // own. It is recognized although its ID and subject have changed.
  await inChat('reset', '-q', '--hard', 'HEAD^');
  await inChat('commit', '-q', '--amend', '--allow-empty', '-m', 'lines, mended');
  expect(await find()).toEqual(['lines, mended x', 'mine.txt x']);
  await inChat('reset', '-q', '--hard', 'before');
  // A new branch of the agent's changes nothing of that.
  await inChat('switch', '-qc', 'feature');
  expect(await find()).toEqual(['lines x', 'mine.txt x']);
  await inProject('reset', '-q', '--hard', 'origin/main');
  await commitFile(project, 'other.txt', 'other');
  // Replays the two commits that were taken back on top of `other.txt`, so old and new ones are
  // found side by side.
  await inChat('rebase', '-q', 'main');
  expect((await find()).sort()).toEqual(['lines x', 'mine.txt x', 'other.txt']);
  // After the rebase, `HEAD^` is the copy of `lines`. Rebasing from there moves just the chat's
  // own commit, which leaves out what was taken back.
  const last = await inChat('rev-parse', 'HEAD^');
  await inChat('rebase', '-q', '--onto', 'main', last);
  expect(await find()).toEqual(['other.txt']);
});

it('are none of another chat’s, on whose branch this one began', async () => {
  const next = join(chat, '../next');
  await inChat('worktree', 'add', '-q', '-b', 'vostrel/next', next);
  await noteBranchBase(project, 'vostrel/next', 'vostrel/chat');
  await commitFile(next, 'next.txt', 'done');
  // Replaces the commit on which `next` was started. The old version is now missing from
  // `vostrel/chat`, yet it must not pass for the user's.
  await inChat('commit', '-q', '--amend', '-m', 'Work');
  // The noted base of `next` is `vostrel/chat`, whose own base is `main`. The result names `main`,
  // the user's branch at the end of that chain.
  const { branch, commits } = await findOwnCommits(next);
  expect([branch, commits.map(({ subject }) => subject)]).toEqual(['main', ['lines', 'mine.txt']]);
});

it('are not taken back where he has moved them to another branch, or works on none', async () => {
  await inProject('switch', '-q', '-c', 'feature');
  // `main` loses the commits, but `feature`, which is checked out, has them. What the user works
  // on counts, so they aren't marked.
  await inProject('branch', '-q', '-f', 'main', 'origin/main');
  expect(await findOwnCommits(chat)).toMatchObject({ branch: 'feature' });
  expect(await find()).toEqual(['lines', 'mine.txt']);
  await inProject('switch', '-q', '--detach');
  expect(await find()).toEqual(['lines', 'mine.txt']);
  // Moves the detached `HEAD` to `mine.txt`. `lines` is then marked, although the branch `feature`
  // still contains it.
  await inProject('reset', '-q', '--hard', 'HEAD^');
  expect(await find()).toEqual(['lines x', 'mine.txt']);
});

it('leave the chat what its agent has put into them, once he has taken them back', async () => {
  await inChat('reset', '-q', '--hard', 'main');
  await writeFile(join(chat, 'added.txt'), 'by the agent');
  await inChat('add', '.');
  // Puts the agent's file into the user's commit `lines`, so the chat can't simply drop that
  // commit without losing work.
  await inChat('commit', '-q', '--amend', '--no-edit');
  await commitFile(chat, 'added.txt', 'by the agent, and more');
  await inProject('reset', '-q', '--hard', 'origin/main');
  const { branch, commits } = await findOwnCommits(chat);
  // Takes the suggested command out of the error message. If there were none, an empty script
  // would run and the expectations below would fail.
  const [, command = ''] =
    /: (git replace .+)$/.exec(refuseTakenBack(branch, commits)?.error ?? '') ?? [];
  await promisify(execFile)('sh', ['-c', command], { cwd: chat });
  expect(await find()).toEqual([]);
  // The agent's share of the mixed commit is left as a commit of its own, and the user's changes
  // are gone from the branch.
  expect(await inChat('log', '--format=%s', 'main..')).toBe('added.txt\nWork of this chat');
  expect(await inChat('diff', '--name-only', 'main')).toBe('added.txt');
  // The replacement that the command makes is temporary, so no replace ref may be left behind.
  expect(await inChat('replace', '--list')).toBe('');
});

it('are none that the host has, though he has merged what the agent has put into one', async () => {
  await inChat('reset', '-q', '--hard', 'main');
  await writeFile(join(chat, 'added.txt'), 'by the agent');
  await inChat('add', '.');
  await inChat('commit', '-q', '--amend', '--no-edit');
  // Pushes before the merge, so the host has the user's original commits but not the version to
  // which the agent added a file.
  await inProject('push', '-q', 'origin', 'main');
  await inProject('merge', '-q', '--no-edit', 'vostrel/chat');
  expect(await find()).toEqual([]);
  // Both take out the same.
  for (const folder of [project, chat]) {
    await runGit(['rm', '-q', 'lines.txt'], folder);
    await runGit(['commit', '-qm', 'Clean up'], folder);
  }
  expect(await find()).toEqual([]);
});

it('are told apart from what he has taken out while he squashed them into one', async () => {
  await commitFile(project, 'key.sql', '-- secret\n');
  // Overwrites the first text in a second commit with the same subject. A squash keeps just the
  // final text, so the two commits have to be judged separately.
  await commitFile(project, 'key.sql', 'select 1;\n');
  await inChat('rebase', '-q', 'main');
  // Keeps the index, so the next commit has the final `key.sql` without its first text. The chat
  // still has the commit with that text, which is the one marked as taken back.
  await inProject('reset', '-q', '--soft', 'origin/main');
  await inProject('commit', '-qm', 'All in one');
  expect(await find()).toEqual(['key.sql', 'key.sql x', 'lines', 'mine.txt']);
  await inProject('push', '-q', 'origin', 'main');
  expect(await find()).toEqual(['key.sql x']);
  // What was in a pull request is there already.
  await inChat('push', '-q', 'origin', 'HEAD~3:refs/pull/1/head');
  expect(await find()).toEqual(['key.sql x']);
  await inChat('push', '-q', 'origin', 'HEAD~2:refs/pull/2/head');
  expect(await find()).toEqual([]);
});

it('are none of the project whose fork the user has, where one host has both', async () => {
  await commitFile(colleague, 'new.txt', 'new');
  await inProject('remote', 'add', 'upstream', colleague);
  await inProject('pull', '-q', '--rebase', 'upstream', 'main');
  // Replays just the chat's own commit, so the branch has the project's rebased commits and not a
  // second copy of them.
  await inChat('rebase', '-q', '--onto', 'main', 'HEAD^');
  expect(await find()).toEqual(['lines', 'mine.txt', 'new.txt']);
  // From here on just the addresses change; the refs that were fetched before stay. `origin` is
  // still a local folder, so the two remotes aren't on one host.
  await inProject('remote', 'set-url', 'upstream', 'https://github.com/team/shop.git');
  expect(await find()).toEqual(['lines', 'mine.txt', 'new.txt']);
  // The SSH and HTTPS addresses now name the same host, so the colleague's commit no longer
  // counts.
  await inProject('remote', 'set-url', 'origin', 'git@github.com:ada/shop.git');
  expect(await find()).toEqual(['lines', 'mine.txt']);
  await inProject('remote', 'set-url', 'origin', 'ssh://git@git.example:2222/ada/shop.git');
  expect(await find()).toEqual(['lines', 'mine.txt', 'new.txt']);
  // The same host again, although `origin` uses SSH with port 2222 and `upstream` uses HTTPS.
  await inProject('remote', 'set-url', 'upstream', 'https://git.example/team/shop.git');
  expect(await find()).toEqual(['lines', 'mine.txt']);
});

it('are none that everybody can read on the same host, whatever the remote is called', async () => {
  // Whoever isn't signed in is led elsewhere by some hosts.
  const host = createServer(({ url = '' }, response) => {
    // Just `team/shop` answers as a Git server does. `ada/backup` responds with 401, and
    // `team/internal` with status 200 but an HTML page, so the status alone doesn't show that a
    // repository is public.
    const isPublic = url === '/team/shop.git/info/refs?service=git-upload-pack';
    const type = isPublic ? 'application/x-git-upload-pack-advertisement' : 'text/html';
    response.writeHead(url.startsWith('/ada/backup') ? 401 : 200, { 'Content-Type': type }).end();
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void host.close());
  // The port is chosen by the system, so `address()` can't be read until the server listens.
  await once(host, 'listening');
  const address = `http://127.0.0.1:${(host.address() as AddressInfo).port}`;
  await commitFile(colleague, 'new.txt', 'new');
  await inProject('remote', 'add', 'parent', colleague);
  await inProject('pull', '-q', '--rebase', 'parent', 'main');
  await inChat('rebase', '-q', '--onto', 'main', 'HEAD^');
  await inProject('remote', 'set-url', 'origin', `${address}/ada/shop.git`);
  for (const secret of ['ada/backup', 'team/internal']) {
    await inProject('remote', 'set-url', 'parent', `${address}/${secret}.git`);
    expect(await find()).toEqual(['lines', 'mine.txt', 'new.txt']);
  }
  await inProject('remote', 'set-url', 'parent', `${address}/team/shop.git`);
  expect(await find()).toEqual(['lines', 'mine.txt']);
});

it('are none that the host has in one, on whatever branch', async () => {
  await inProject('switch', '-q', '-c', 'next', 'origin/main');
  await inProject('merge', '-q', '--squash', 'main');
  await inProject('commit', '-qm', 'All in one');
  // The squashed commit is still local. That the changes exist on another branch of the user is
  // not enough until the host has it.
  expect(await find()).toEqual(['lines', 'mine.txt']);
  await inProject('push', '-q', 'origin', 'next');
  expect(await find()).toEqual([]);
});

it('are those that the remote lacks to which the branch goes, whatever it is called', async () => {
  // Passing true asks about a push of the chat's branch, which is compared with the remote it
  // tracks. `find` asks without it.
  const push = async () => (await findOwnCommits(chat, true)).commits.map(({ subject }) => subject);
  const other = join(project, '../other.git');
  await inProject('clone', '-q', '--bare', join(project, '../origin.git'), other);
  // The commits must also be found if the only remote isn't called `origin`.
  await inProject('remote', 'rename', 'origin', 'company');
  expect(await push()).toEqual(['lines', 'mine.txt']);
  await inProject('remote', 'rename', 'company', 'origin');
  await inProject('remote', 'add', 'other', other);
  await inProject('push', '-q', 'origin', 'main');
  expect(await find()).toEqual([]);
  // Creates `other/main`, which the chat's branch is set to track in the next step.
  await inProject('fetch', '-q', 'other');
  await inChat('branch', '-q', '-u', 'other/main');
  expect([await push(), await find()]).toEqual([['lines', 'mine.txt'], []]);
  const settling = { isSent: async () => true, isPush: true };
  expect((await settleOwnCommits(chat, settling))?.error).toContain('2 commits that other lacks');
  await inProject('push', '-q', 'other', 'main');
  // `main~2` is the commit before the user's two. This turns the situation around: now `other` has
  // them and `origin` doesn't.
  await inProject('push', '-qf', 'origin', 'main~2:main');
  expect([await push(), await find()]).toEqual([[], ['lines', 'mine.txt']]);
});

it('are none that the chat has made, though the user has tried them on his own branch', async () => {
  await inProject('push', '-q', 'origin', 'main');
  await inProject('merge', '-q', 'vostrel/chat');
  expect(await find()).toEqual([]);
  // Undoes the merge of the chat's work. What disappears from `main` here is the agent's commit,
  // so it must not be marked as taken back by the user.
  await inProject('reset', '-q', '--hard', 'HEAD^');
  expect(await find()).toEqual([]);
  // So is a commit of his own with nothing else, which the agent goes on from.
  await inProject('merge', '-q', '--squash', 'vostrel/chat');
  const later = 'GIT_COMMITTER_DATE=2098-01-01T12:00Z';
  // The date applies to the commit in the user's project, not to the rebase after it. The chat
  // then goes on from `Taken`, a commit of the user that contains nothing but the chat's work.
  await inShell(`${later} git -C ../../shop commit -qm Taken; git rebase -q main`);
  expect(await find()).toEqual([]);
  await inProject('reset', '-q', '--hard', 'HEAD^');
  expect(await find()).toEqual([]);
  // What he takes back after the agent has merged it is his all the same.
  await commitFile(project, 'key.txt', 'secret');
  await inChat('merge', '-q', '--no-edit', 'main');
  await inProject('reset', '-q', '--hard', 'HEAD^');
  expect(await find()).toEqual(['key.txt x']);
});

it('stay his where the agent has changed one and rebased the branch, which makes none of the chat’s his', async () => {
  await commitFile(colleague, 'new.txt', 'new');
  await runGit(['push', '-q'], colleague);
  await inChat('fetch', '-q');
  const amend = async (name: string) => {
    await writeFile(join(chat, name), 'by the agent');
    await inChat('add', '.');
    await inChat('commit', '-q', '--amend', '--no-edit');
  };
  // Moves the branch onto the colleague's commit, so the user's commits in it get new IDs. The
  // amendment that follows changes the chat's own commit.
  await inChat('rebase', '-q', 'origin/main');
  await amend('more.txt');
  expect(await find()).toEqual(['lines', 'mine.txt']);

  await inChat('reset', '-q', '--hard', 'main');
  // After the reset, `HEAD` is the user's `lines`, so this time his commit is amended, and then
  // rebased as well.
  await amend('added.txt');
  await inChat('rebase', '-q', 'origin/main');
  const amended = await inChat('rev-parse', 'HEAD');
  expect(await find()).toEqual(['lines', 'mine.txt']);

  await inChat('reset', '-q', '--hard', 'main');
  await writeFile(join(chat, 'fixed.txt'), 'by the agent');
  await inChat('add', '.');
  await inChat('commit', '-q', '--fixup=HEAD');
  // `true` accepts the prepared list of steps as it is, so the interactive rebase needs no editor.
  // It folds `fixed.txt` into the user's `lines`.
  await inChat('-c', 'sequence.editor=true', 'rebase', '-q', '-i', '--autosquash', 'origin/main');
  expect(await find()).toEqual(['lines', 'mine.txt']);

  await inProject('reset', '-q', '--hard', 'origin/main');
  expect(await find()).toEqual(['lines x', 'mine.txt x']);
  // The agent is shown its own work alone, without the colleague's.
  const { branch, commits } = await findOwnCommits(chat);
  const [, command = ''] =
    /: (git range-diff .+)$/.exec(refuseTakenBack(branch, commits)?.error ?? '') ?? [];
  const { stdout } = await promisify(execFile)('sh', ['-c', command], { cwd: chat });
  expect(stdout).toContain('+ ## fixed.txt (new) ##');
  expect(stdout).not.toContain('new.txt');
  await inChat('reset', '-q', '--hard', amended);
  expect(await find()).toEqual(['lines x', 'mine.txt x']);
});

/** What an agent does in its shell. */
const inShell = (script: string) => promisify(execFile)('sh', ['-ec', script], { cwd: chat });

it('stay his where the agent has taken the branch back and commits all anew, by whatever road', async () => {
  await inChat('tag', 'before');
  const all = ['lines', 'mine.txt'];
  // In `before`, the tip is the chat's work, `before~1` is `lines` and `before~2` is `mine.txt`.
  // The road that picks `before~2` and `before` thus leaves out `lines`, and just `mine.txt` is
  // expected.
  const roads: [string, string[]][] = [
    ['git reset -q --soft origin/main', all],
    ['git reset -q origin/main; mkdir notes; mv mine.txt notes/; git add .; git commit -qm x', all],
    ['git reset -q --soft before~2; git commit -q --amend --no-edit', all],
    ['git reset -q --hard $(git commit-tree -p origin/main -m x before:)', all],
    ['git checkout -q -B x origin/main; git merge -q --squash before; git commit -qm x', all],
    [
      'git checkout -q -B x origin/main; git cherry-pick -n before~2 before; git commit -qm x',
      ['mine.txt'],
    ],
    // With the branch goes what git has noted of it.
    ['git branch -q -D vostrel/chat', ['mine.txt']],
  ];
  for (const [road, his] of roads) {
    // The roads that start with a reset need the old commits back first. The others switch to `x`
    // themselves, and the last has to stay on it, because Git doesn't delete a branch that is
    // checked out.
    if (road.startsWith('git reset')) await inChat('reset', '-q', '--hard', 'before');
    await inShell(road);
    expect([road, (await find()).sort()]).toEqual([road, his]);
  }
  await inProject('reset', '-q', '--hard', 'origin/main');
  const { branch, commits } = await findOwnCommits(chat);
  const [, command = ''] =
    /: (git show .+)$/.exec(refuseTakenBack(branch, commits)?.error ?? '') ?? [];
  expect((await inShell(command)).stdout).toContain('+mine');
  // Taking the file out of the agent's new commit is enough, since the user's original commits are
  // no longer in the branch.
  await inShell('git rm -q mine.txt; git commit -q --amend --no-edit');
  expect(await find()).toEqual([]);
});

it('stay here where the agent has reworded the line of a key that he has taken out', async () => {
  const rest = 'host=shop\nport=80\n';
  await commitFile(project, 'config.txt', `${rest}KEY=sk_live_4242abcd4242\n`);
  await inChat('reset', '-q', '--hard', 'main');
  await writeFile(join(project, 'config.txt'), rest);
  await inProject('commit', '-qa', '--amend', '--no-edit');
  // Keeps the value but writes it in another syntax, so no line of the user's file is repeated as
  // a whole.
  await writeFile(join(chat, 'config.txt'), `${rest}const key = "sk_live_4242abcd4242";\n`);
  await inShell('git reset -q --soft origin/main; git commit -qam x');
  expect(await find()).toContain('config.txt x');
  await writeFile(join(chat, 'config.txt'), rest);
  await inShell('git commit -qa --amend --no-edit');
  expect(await find()).not.toContain('config.txt x');
});

it('stay his where a file is only named like one that programs write', async () => {
  await commitFile(project, 'store-lock.ts', LINES.join('My '));
  await commitFile(project, 'yarn.lock', LINES.join('Version '));
  await commitFile(project, 'api.generated.ts', LINES.join('export '));
  // Named like a generated file, as `api.generated.ts` is, but with a key in it, so it has to be
  // reported. The name alone therefore can't decide.
  await commitFile(project, 'env.generated.ts', 'export const KEY = "sk-live-4f9a8b7c6d5e";\n');
  await inChat('reset', '-q', '--hard', 'main');
  await inShell('git reset -q --soft origin/main; git commit -qm x');
  const found = await find();
  // `lines` and `mine.txt` are in the agent's commit as well, so just the files in question are
  // checked.
  expect(found).toEqual(expect.arrayContaining(['store-lock.ts', 'env.generated.ts']));
  expect(found).not.toContain('yarn.lock');
  expect(found).not.toContain('api.generated.ts');
});

it('stay his where the agent commits no more than a sentence of one anew', async () => {
  const licence = 'Whoever uses this program may change it and pass it on to others.\n';
  const secret = 'Nobody but Ada may hear of the offer before the end of March.\n';
  await commitFile(project, 'licence.txt', licence);
  await inProject('push', '-q', 'origin', 'main');
  await commitFile(project, 'notes.txt', [licence, secret, ...LINES].join('My '));
  // Brings `notes.txt` into the chat before the next reset drops it again. The agent has thus had
  // the text before it writes a sentence of it anew.
  await inChat('reset', '-q', '--hard', 'main');
  await inChat('reset', '-q', '--hard', 'origin/main');
  // Both lines are already on the host, in `licence.txt` and `lines.txt`, so repeating them
  // reveals nothing, though the licence is also in `notes.txt`.
  await commitFile(chat, 'work.txt', `${licence}Line 1\n`);
  expect(await find()).toEqual([]);
  await commitFile(chat, 'work.txt', `# My ${secret}`);
  expect(await find()).toEqual(['notes.txt']);
});

it('are also those that he has committed since, once the agent has fetched their work', async () => {
  await inProject('push', '-q', 'origin', 'main');
  // The noted base `main` no longer exists under that name, so the user's later commits have to be
  // found on the renamed branch.
  await inProject('branch', '-q', '-m', 'trunk');
  await commitFile(project, 'later.txt', 'later');
  expect(await find()).toEqual([]);
  await inShell('git tag before; git cherry-pick trunk');
  expect(await find()).toEqual(['later.txt']);
  // A squash merge doesn't commit, so here the user's change is merely staged in the chat and is
  // reported all the same.
  await inShell('git reset -q --hard before; git merge -q --squash trunk');
  expect(await find()).toEqual(['later.txt']);
  await inProject('reset', '-q', '--hard', 'HEAD^');
  expect(await find()).toEqual(['later.txt x']);
});

it('are none of the chat’s, however it has committed them, and whoever has tried them', async () => {
  // Recommits the chat's work directly on `origin/main`, with a committer date earlier than that
  // of its first version.
  await inShell(
    'git rebase -q --onto origin/main main; git reset -q --soft HEAD^; GIT_COMMITTER_DATE=2026-01-03T12:00Z git commit -qm x',
  );
  // Anybody needs the same line for his own work.
  await appendFile(join(project, 'lines.txt'), 'import it\n');
  await commitFile(project, 'feature.txt', LINES.join('My '));
  await inProject('commit', '-qa', '--amend', '--no-edit');
  await inShell('echo "import it" >> lines.txt; git commit -qam y');
  expect(await find()).toEqual([]);
  // The user's commit gets the chat's file. When the agent then commits its work anew, that must
  // not look like a copy from the user.
  await inProject('checkout', 'vostrel/chat', '--', 'work.txt');
  await inProject('commit', '-qm', 'Tried');
  await inShell('git reset -q --soft origin/main; git commit -qm z');
  expect(await find()).toEqual([]);
});

it('are also the chat’s where its agent has committed what lay open in the user’s folder', async () => {
  await inProject('push', '-q', 'origin', 'main');
  // One name contains a line break, which a list of files split at line breaks would tear apart.
  const names = ['begun.txt', 'lines.txt', 'moved.txt', 'reworked.txt', 'two\nlines.txt'];
  const both = 'both.txt';
  for (const folder of [project, chat]) {
    for (const name of names) await writeFile(join(folder, name), `Private ${name}`);
    await writeFile(join(folder, both), LINES.join('Private '));
  }
  // A deletion is an open change too, so `mine.txt` is listed with the carried files below.
  for (const folder of [project, chat]) await rm(join(folder, 'mine.txt'));
  const files = [...names, both, 'mine.txt'];
  const carried = { files, added: files, submodules: [] };
  // Has to run before the agent moves and extends the files, since the record is of what lay there
  // at the start.
  await noteCarriedChanges(project, chat, carried, { commit: 'HEAD' });
  await inShell('mv moved.txt elsewhere.txt; echo "by the agent" >> reworked.txt');
  await inShell('mkdir docs; mv both.txt docs/other.txt; echo "by the agent" >> docs/other.txt');
  await writeFile(join(chat, 'new.txt'), 'by the agent');
  const filesOf = async () => {
    const { commits } = await findOwnCommits(chat);
    return commits.map(({ subject, files, isTakenBack }) => [
      subject,
      files?.map(({ name }) => name).sort(),
      isTakenBack,
    ]);
  };
  // `new.txt` is the agent's, so it is missing from the files listed for `All`, and the commit
  // `Own` isn't reported at all.
  await inShell('git add -A; git commit -qm All; echo 1 > new.txt; git commit -qam Own');
  const his = ['begun.txt', 'lines.txt', 'mine.txt', 'two\nlines.txt'];
  // Files under their new names: `both.txt` has become `docs/other.txt`, and `moved.txt` has
  // become `elsewhere.txt`. The agent's additional lines don't make them its own.
  const reworked = ['docs/other.txt', 'elsewhere.txt', 'reworked.txt'];
  const all = [...his, ...reworked].sort();
  expect(await filesOf()).toEqual([['All', all, false]]);
  // To delete them again keeps nothing from being sent.
  await inShell('git rm -q begun.txt; git commit -qm Gone');
  expect(await filesOf()).toEqual([['All', all, false]]);
  // What he has sent himself is no secret, on whatever branch, and whatever has become of it since.
  await inProject('switch', '-q', '-c', 'feature');
  // Also stages the deletion of `mine.txt`. After the push, just the three files that the agent
  // has moved or extended are left.
  await inProject('add', ...his);
  await inProject('commit', '-qm', 'His');
  await writeFile(join(project, 'begun.txt'), 'done');
  await inProject('commit', '-qm', 'Done', 'begun.txt');
  await inProject('push', '-q', 'origin', 'feature');
  expect(await filesOf()).toEqual([['All', reworked, false]]);
  // Nor is what the host has of the chat's work.
  await inChat('push', '-q', 'origin', 'vostrel/chat');
  expect(await filesOf()).toEqual([]);
  // Whoever ends a merge so adds all that lies open.
  await inShell('git reset -q --hard origin/main; git merge -q --no-commit --no-ff origin/feature');
  await writeFile(join(chat, 'moved.txt'), 'Private moved.txt');
  await inShell('git add -A; git commit -qm Merged');
  expect(await filesOf()).toEqual([['Merged', ['moved.txt'], false]]);
});

it('are also the chat’s where its agent has made new files of the user’s, though he has none any more', async () => {
  await inProject('push', '-q', 'origin', 'main');
  // Each text has 40 lines that differ in the name and in a number from 0 to 273, so a part of it
  // can be matched to its source.
  const textOf = (name: string) =>
    Array.from({ length: 40 }, (_, place) => `  ${name} is thinking of ${place * 7};\n`).join('');
  const names = ['ideas', 'plans'];
  for (const folder of [project, chat]) {
    for (const name of names) await writeFile(join(folder, name), textOf(name));
    await appendFile(join(folder, 'lines.txt'), textOf('half done'));
  }
  const files = [...names, 'lines.txt'];
  const carried = { files, added: files, submodules: [] };
  await noteCarriedChanges(project, chat, carried, { commit: 'HEAD' });
  // The originals are gone from the project, so the agent's copies can't be recognized by
  // comparing them with the user's folder.
  for (const name of names) await rm(join(project, name));
  const roads: [string, string[]][] = [
    ['mkdir a; split -n l/4 ideas a/; rm ideas', ['a/aa', 'a/ab', 'a/ac', 'a/ad']],
    ['cat ideas plans lines.txt > all; rm ideas plans', ['all']],
    ['tr -s " ;\n" "\t" < ideas > formatted; rm ideas', ['formatted']],
    ['tail -n 30 ideas > copy; echo "by the agent" >> copy', ['copy']],
    ['mv ideas i; mkdir ideas; tail -n 30 i > ideas/first; rm i', ['ideas/first']],
    // What he has only changed isn't private for that.
    ['git mv lines.txt moved; echo "by the agent" >> moved; sed s/1/2/ moved > other', []],
  ];
  // Stashes the carried files, untracked ones included, so that each road can start from the same
  // state.
  await inShell('git stash -qu; git tag before');
  for (const [road, made] of roads) {
    await inShell(`git reset -q --hard before; git clean -qfd; git stash apply -q; ${road}`);
    // Checks the files before they are committed. More may be found here, since some roads leave
    // the originals in place.
    expect([road, [...(await findOwnFiles(chat)).keys()]]).toEqual([
      road,
      expect.arrayContaining(made),
    ]);
    // Removes the originals so that just what was made from them is committed. `-type f` spares
    // the folder `ideas` of one road, and `|| true` keeps the script going if a path is missing.
    await inShell('find ideas plans -maxdepth 0 -type f -delete || true');
    await inShell('git checkout -q HEAD -- lines.txt; git add -A; git commit -qm x');
    const { commits } = await findOwnCommits(chat);
    const found = commits.flatMap((commit) => commit.files?.map(({ name }) => name) ?? []);
    // Compares exactly, unlike the check above, so a file that is reported by mistake fails the
    // test.
    expect([road, found.sort()]).toEqual([road, made]);
  }
});
