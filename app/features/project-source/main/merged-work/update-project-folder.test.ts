/*
 * Runs updateProjectFolder and its retry against real git repositories, then compares the folder's
 * HEAD, files and status, and the message for the user, with what is expected. Except for the last
 * test, which builds its own repositories, the tests share one hosted project. Before a test, the
 * folder goes back to the commit before the merge, but the remote keeps what earlier tests have
 * pushed. A test that pushes to main therefore starts from origin/main, so that its push is a
 * fast-forward, and then moves the folder back. Tests of temporary failures record the branch
 * first, let the update fail, and then call pullMergedCommits to finish it.
 */
import { existsSync } from 'node:fs';
import { chmod, mkdir, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { installGitWrapperForThisProcess } from '../../../../../base/node/git/git-start-script-fixture';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import {
  makeIndexLockLookStale,
  startCommitThatKeepsIndexLocked,
} from '../../../../../base/node/git/unfinished-commit-fixture';
import type { HostedProject } from '../../../../../local/cloud/git-host/git-host-fixture';
import {
  createProjectOnVostrelGit,
  type ProjectOnVostrelGit,
} from '../host-actions/hosted-chat-fixture';
import { commitFile, createTemporaryFolder, setGitIdentity } from '../project-fixture';
import { copyCheckoutState } from '../workspace/worktrees/copy-checkout-state';
import { pullMergedCommits } from './apply-pending-updates';
import { recordBranchToPull } from './pending-updates';
import { fastForwardProjectFolder } from './replace-carried-files';
import { describeProjectFolderUpdate, updateProjectFolder } from './update-project-folder';
import { updateSubmodules } from './update-submodules';

let hosted: ProjectOnVostrelGit;
let project: HostedProject;
let git: HostedProject['git'];
let folder: string;
let chat: string;
let first: string;
let merged: string;

beforeAll(async () => {
  hosted = await createProjectOnVostrelGit();
  ({ project } = hosted);
  ({ git, work: folder } = project);
  first = await git('rev-parse', 'HEAD');
  merged = await project.commit('a.txt', 'merged');
  await git('push', '--quiet', 'origin', 'main');
  chat = join(project.folder, 'chat');
  // The chat's worktree starts at the commit before the merge and stays a separate checkout, so
  // that updates can be requested from there while the project folder has main checked out.
  await git('worktree', 'add', '--quiet', '-b', 'chat', chat, first);
});
beforeEach(async () => {
  // The rebase case leaves its rebase open. Quitting drops that state but leaves HEAD detached,
  // which the checkout below corrects. Without an open rebase the command fails, so its error is
  // ignored.
  await git('rebase', '--quit').catch(() => {});
  await git('checkout', '--quiet', '--force', 'main');
  // Moves main back behind the merged commit. Neither this nor the forced checkout deletes
  // untracked files, so tests have to remove those that could disturb later ones.
  await git('reset', '--quiet', '--hard', first);
});
afterAll(() => hosted.close());

/**
 * Passes the chat's worktree and not the project folder, so these tests also cover how
 * updateProjectFolder finds the main folder from another checkout.
 */
const update = () => updateProjectFolder(chat, 'main');
const head = () => git('rev-parse', 'HEAD');

it('updateProjectFolder fast-forwards the project folder to the merged commit', async () => {
  // An untracked file that the merged commit doesn't contain must not prevent the update.
  await writeFile(join(folder, 'own.txt'), 'not ready');
  // A file named HEAD, which git could mistake for a revision.
  await writeFile(join(folder, 'HEAD'), 'not ready');
  const told = await update();
  await rm(join(folder, 'HEAD'));
  // The merge message comes back unchanged, because an update that replaces no files has nothing
  // to add.
  expect(describeProjectFolderUpdate('Merged PR #7.', told)).toBe('Merged PR #7.');
  expect(await head()).toBe(merged);
  expect(await readFile(join(folder, 'a.txt'), 'utf8')).toBe('merged');
});

// Each row has a name, a function that brings the folder into a state that can't be updated, and a
// part of the expected message. The rows with main checked out fail inside the fast-forward. The
// others, including the rebase, which detaches HEAD, are answered by fetchWithoutUpdating.
it.each<[string, () => Promise<unknown>, string]>([
  [
    'changes to the same file',
    () => writeFile(join(folder, 'a.txt'), 'own'),
    'Commit any uncommitted changes in the project folder, then run git merge origin/main.',
  ],
  [
    'conflicts that a stash has left',
    async () => {
      // The stash is based on a commit with “own” in a.txt, but is applied to the first commit,
      // where a.txt differs. Git can't combine the two and leaves conflict entries in the index.
      await project.commit('a.txt', 'own');
      await writeFile(join(folder, 'a.txt'), 'set aside');
      await git('stash');
      await git('reset', '--quiet', '--hard', first);
      await git('stash', 'pop').catch(() => {});
      // Git keeps a stash entry if applying it causes conflicts. Dropping it leaves the conflicts
      // in place and no stash for later tests.
      await git('stash', 'drop');
    },
    'it has file conflicts. Commit any uncommitted changes in the project folder, then run git merge origin/main.',
  ],
  [
    'commits of its own',
    () => project.commit('own.txt', 'own'),
    'it has unpushed commits. Commit any uncommitted changes in the project folder, then run git merge origin/main.',
  ],
  [
    'another branch',
    () => git('checkout', '--quiet', '-B', 'other'),
    'it is on the branch other. To merge the new commits into other, run git merge origin/main in the project folder.',
  ],
  [
    'no branch',
    () => git('checkout', '--quiet', '--detach'),
    'it is on a detached HEAD. Switch the project folder to main, then run git merge origin/main.',
  ],
  [
    'an open rebase',
    async () => {
      // Both this commit and the merged one change a.txt, so the rebase stops at a conflict and
      // stays open. Git reports that as a failure, which is ignored.
      await project.commit('a.txt', 'own');
      await git('rebase', merged).catch(() => {});
    },
    'a rebase is in progress there. Switch the project folder to main, then run git merge origin/main.',
  ],
])(
  'updateProjectFolder changes nothing if the folder has %s, and tells the user what to do',
  async (_name, change, told) => {
    await change();
    // Sets the remote-tracking branch back, so that the last check proves that the update has
    // fetched the merged commit. The suggested git merge origin/main would have nothing to merge
    // otherwise.
    await git('update-ref', 'refs/remotes/origin/main', first);
    // The diff is compared as well, because the status would stay the same if the content of a
    // changed file were replaced by other content.
    const before = [await head(), await git('status', '--porcelain'), await git('diff')];
    expect(describeProjectFolderUpdate('Merged PR #7.', await update())).toContain(told);
    expect([await head(), await git('status', '--porcelain'), await git('diff')]).toEqual(before);
    expect(await git('rev-parse', 'origin/main')).toBe(merged);
  },
);

it("updateProjectFolder fails if git was told to ignore a file's changes, and names the file", async () => {
  // With this flag, git status doesn't show changes to a.txt, so the user couldn't find the cause
  // without being told the file's name.
  await git('update-index', '--skip-worktree', 'a.txt');
  // The flag is stored in the index of the shared folder, so it is cleared even if an expectation
  // fails.
  onTestFinished(async () => void (await git('update-index', '--no-skip-worktree', 'a.txt')));
  await writeFile(join(folder, 'a.txt'), 'own');
  expect(describeProjectFolderUpdate('Merged PR #7.', await update())).toContain(
    'it has changes to a.txt that git ignores until you run git update-index --no-skip-worktree a.txt. Commit any uncommitted changes in the project folder',
  );
  expect(await readFile(join(folder, 'a.txt'), 'utf8')).toBe('own');
});

it('updating the project folder after a merged pull request is postponed if a git commit is running in the folder', async () => {
  await recordBranchToPull(chat, 'main');
  const kill = await startCommitThatKeepsIndexLocked(folder);
  const told = describeProjectFolderUpdate('Merged PR #7.', await update());
  // The commit has to run until the update has returned, because describeFailure looks for the
  // index lock and its holder while it handles the error.
  await kill();
  await makeIndexLockLookStale(folder);
  expect(told).toMatch(
    /not updated: “git .*commit -a.*” \(process \d+\) is using the project folder\. Your project folder will be updated when/,
  );
  await pullMergedCommits(folder, () => {});
  expect(await head()).toBe(merged);
});

it('updating the project folder after a merged pull request is postponed if the disk is full', async () => {
  await git('reset', '--quiet', '--hard', 'origin/main');
  // The file has to exceed the size limit set below. With blocks of 512 bytes, 200 blocks are
  // 102,400 bytes, so git can write the beginning of the 500,000 bytes but not the rest.
  const large = await project.commit('large.txt', 'x'.repeat(500_000));
  await git('push', '--quiet', 'origin', 'main');
  await git('reset', '--quiet', '--hard', first);
  await recordBranchToPull(chat, 'main');
  // This limit for the size of files makes git fail in the same way as a full disk.
  const limited = `#!/bin/sh\ntrap '' XFSZ\nulimit -f 200\nPATH='${process.env.PATH}' exec git "$@"\n`;
  // The script ignores XFSZ, because this signal would otherwise end git at the limit instead of
  // letting the write fail with an error. It also restores the real PATH before it starts git, or
  // it would find and start itself again.
  await writeFile(join(project.folder, 'git'), limited, { mode: 0o755 });
  vi.stubEnv('PATH', project.folder + delimiter + process.env.PATH);
  // PATH is restored before the checks and the retry, which need a git without the limit.
  const told = await update().finally(() => vi.unstubAllEnvs());
  // An empty status shows that undoIncompleteMerge has removed the partly written file and
  // restored the others. Leftovers would look like the user's own changes and could block the
  // retry.
  expect(await git('status', '--porcelain')).toBe('');
  expect(describeProjectFolderUpdate('Merged PR #7.', told)).toBe(
    'Merged PR #7. Your project folder was not updated: the disk is full. Free some space. Your project folder will be updated when you start your next chat.',
  );
  await pullMergedCommits(folder, () => {});
  expect([await head(), await git('status', '--porcelain')]).toEqual([large, '']);
});

it('the project folder gets the merged changes later if git has no permission to replace a file', async () => {
  await git('reset', '--quiet', '--hard', 'origin/main');
  const closed = join(folder, 'closed');
  await mkdir(closed);
  const before = await project.commit('closed/b.txt', 'old');
  // Adds a file that git is able to write in the same merge, so that the empty status below also
  // requires this file to be taken back.
  await project.commit('open.txt', 'new');
  const newer = await project.commit('closed/b.txt', 'new');
  await git('push', '--quiet', 'origin', 'main');
  await git('reset', '--quiet', '--hard', before);
  await recordBranchToPull(chat, 'main');
  // Runs git without root privileges, because root ignores the read-only mode of folders.
  const asUser = process.getuid?.() === 0 ? 'setpriv --bounding-set=-all' : '';
  const ordinary = `#!/bin/sh\nPATH='${process.env.PATH}' exec ${asUser} git "$@"\n`;
  await writeFile(join(project.folder, 'git'), ordinary, { mode: 0o755 });
  // Replacing a file means deleting the old one, which needs write permission for its folder. The
  // folder is closed only now, because the commits and the reset above have to write to it.
  await chmod(closed, 0o555);
  vi.stubEnv('PATH', project.folder + delimiter + process.env.PATH);
  const told = await update().finally(() => vi.unstubAllEnvs());
  await chmod(closed, 0o755);
  expect(await git('status', '--porcelain')).toBe('');
  expect(describeProjectFolderUpdate('Merged PR #7.', told)).toBe(
    "Merged PR #7. Your project folder was not updated: closed/b.txt can't be replaced (permission denied). To let Vostrel replace closed/b.txt, make the file and its folder writable, or close programs that use the file. Your project folder will be updated when you start your next chat.",
  );
  await pullMergedCommits(folder, () => {});
  expect([await head(), await git('status', '--porcelain')]).toEqual([newer, '']);
});

/**
 * Extracts the command from a message: “Run git restore --source=0123456789 a.txt to restore
 * them.” gives “git restore --source=0123456789 a.txt”. It expects exactly two words after
 * “restore”, so it doesn't suit commands with a further option. Without a match it returns an
 * empty string.
 */
const wayBackIn = (message: string) => /git restore \S+ \S+/.exec(message)?.[0] ?? '';

it('updateProjectFolder tells the user how to restore an uncommitted file that it has replaced', async () => {
  await git('reset', '--quiet', '--hard', merged);
  await writeFile(join(folder, 'a.txt'), 'begun');
  const { run } = hosted.begin();
  const { resolved_project_path: worktree, branch } = (await run('project.ensure_coding_worktree'))
    .git;
  // The chat starts with the user's uncommitted version. The merged file is thus based on it,
  // which is why the update may replace it.
  expect(await readFile(join(worktree, 'a.txt'), 'utf8')).toBe('begun');
  await writeFile(join(worktree, 'a.txt'), 'done');
  await runGit(['commit', '-qam', 'Work'], worktree);
  await runGit(['push', '-q', 'origin', branch], worktree);
  const bound = { sourceStorageProvider: 'vostrel', managedRemoteUrl: hosted.place.url };
  const { number } = await run('github.pr.post_code', { ...bound, action: 'open', branch });
  const merge = { ...bound, number, method: 'squash' };
  const message = String((await run('github.pr.merge', merge)).message);
  const told = `Merged PR #${number}. The merge replaced your uncommitted changes in a.txt. Run `;
  expect(message).toBe(`${told}${wayBackIn(message)} to restore them.`);
  expect(await readFile(join(folder, 'a.txt'), 'utf8')).toBe('done');
  // The replaced version must not appear in the user's stash list, although the suggested command
  // can still restore it.
  expect([await git('status', '--porcelain'), await git('stash', 'list')]).toEqual(['', '']);
  await git(...wayBackIn(message).split(' ').slice(1));
  expect(await readFile(join(folder, 'a.txt'), 'utf8')).toBe('begun');

  // Discards the restored file and goes back to before the merge, to check that an ordinary git
  // pull also brings the merged version.
  await git('reset', '--quiet', '--hard', 'HEAD^');
  await git('pull', '--quiet');
  expect(await readFile(join(folder, 'a.txt'), 'utf8')).toBe('done');
});

it('updateProjectFolder keeps an ignored file with secrets if the merged commit only removes it from git', async () => {
  await git('reset', '--quiet', '--hard', 'origin/main');
  await project.commit('old.key', 'not needed');
  const shared = join(project.folder, 'shared');
  for (const path of [shared, join(folder, 'conf')]) await mkdir(path);
  await project.commit('conf/.env', 'KEY=2');
  const tracked = await project.commit('.env', 'KEY=1');
  // Once conf/.env is deleted, git also removes the empty folder conf, which makes room for the
  // link of the same name.
  await git('rm', '--quiet', 'old.key', 'conf/.env');
  await symlink(shared, join(folder, 'conf'));
  await git('add', 'conf');
  // Removes .env from the index but not from the disk. Together with the new ignore rule, this
  // marks it as a file to keep, unlike old.key, which is deleted.
  await git('rm', '--quiet', '--cached', '.env');
  await project.commit('.gitignore', '.env\n');
  await git('push', '--quiet', 'origin', 'main');
  await git('reset', '--quiet', '--hard', tracked);
  expect(await update()).toMatchObject({ isUpdated: true });
  expect(await readFile(join(folder, '.env'), 'utf8')).toBe('KEY=1');
  expect(existsSync(join(folder, 'old.key'))).toBe(false);
  // In the merged commit, conf is a link to this folder. Keeping conf/.env at its old path would
  // write the secret through the link.
  expect(await readdir(shared)).toEqual([]);
  expect(await git('status', '--porcelain')).toBe('');
});

it('updateProjectFolder works if the merged commit removes thousands of files', async () => {
  await git('reset', '--quiet', '--hard', 'origin/main');
  const before = await git('rev-parse', 'HEAD');
  const blob = await git('rev-parse', 'HEAD:a.txt');
  const folders = 'node_modules/'.repeat(18);
  // Each path has 18 × 13 = 234 characters of folders plus a name such as 9999.js, about 2.4
  // million characters in total. That is more than a Linux command line holds by default (2 MiB),
  // so the paths can't be passed as arguments of one command.
  const input = Array.from({ length: 10_000 }, (_, n) => `100644 ${blob}\t${folders}${n}.js\n`);
  // Writes the entries directly to the index, all with the content of a.txt, so that no files have
  // to be created on disk.
  await runGit(['update-index', '--index-info'], folder, { input: input.join('') });
  await git('commit', '--quiet', '-m', 'With all packages');
  const tracked = await git('rev-parse', 'HEAD');
  // Creates the commit that removes the files without touching the index or the folder. HEAD stays
  // at the commit that still has them, so the update has to remove them.
  const without = await git('commit-tree', `${before}^{tree}`, '-p', tracked, '-m', 'Without');
  await git('push', '--quiet', 'origin', `${without}:refs/heads/main`);
  expect(await update()).toMatchObject({ isUpdated: true });
  expect(await head()).toBe(without);
});

it.each([
  [
    'a repository that was committed without its files',
    '',
    'the files of inner, a separate Git repository, are missing.',
  ],
  [
    'a new submodule',
    '[submodule "inner"]\n\tpath = inner\n\turl = ../inner',
    'its submodule inner does not have the new files yet. Run git submodule update --init in the project folder.',
  ],
])(
  'updateProjectFolder updates all other files if the merged commit contains %s',
  async (_name, submodules, reason) => {
    await git('fetch', '--quiet');
    await git('reset', '--quiet', '--hard', 'origin/main');
    // Mode 160000 records a commit of another repository instead of a file. No such repository is
    // needed for this. Whether .gitmodules has an entry for inner decides which of the two
    // explanations the user gets.
    await git('update-index', '--add', '--cacheinfo', `160000,${first},inner`);
    await writeFile(join(folder, '.gitmodules'), submodules);
    await git('add', '.gitmodules');
    await git('commit', '--quiet', '-m', 'Add a pointer');
    const newest = await head();
    await git('push', '--quiet', 'origin', 'main');
    await git('reset', '--quiet', '--hard', 'HEAD^');
    const told = describeProjectFolderUpdate('Merged PR #7.', await update());
    expect(told).toContain(`Merged PR #7. Your project folder was updated, but ${reason}`);
    // HEAD has moved although the result has isUpdated: false, because lacksSubmodule means that
    // the rest was updated.
    expect(await head()).toBe(newest);
    // Removes the submodule again for the next test.
    await git('rm', '--quiet', '--cached', 'inner', '.gitmodules');
    await git('commit', '--quiet', '-m', 'Without');
    await git('push', '--quiet', 'origin', 'main');
  },
);

it('updating the project folder after a merged pull request is postponed if the git process is killed', async () => {
  await recordBranchToPull(folder, 'main');
  await git('fetch', '--quiet');
  const newest = await git('rev-parse', 'origin/main');
  const [tool, isHeld] = [join(project.folder, 'held'), join(project.folder, 'is-held')];
  const script = `#!/bin/sh\n[ "$1" = merge-base ] && [ -e '${isHeld}' ] && kill -9 $$\nexec git "$@"\n`;
  await writeFile(tool, script, { mode: 0o755 });
  // While this file exists, the script kills itself when it is called for merge-base, the command
  // with which moveForward compares commits. A killed process must not count as the answer “no”,
  // or the user would be told about unpushed commits that don't exist.
  await writeFile(isHeld, '');
  await installGitWrapperForThisProcess(project.folder, tool);
  expect(describeProjectFolderUpdate('Merged PR #7.', await update())).toBe(
    'Merged PR #7. Your project folder was not updated: git did not respond. Your project folder will be updated when you start your next chat.',
  );
  expect(await head()).toBe(first);
  // Without this file, the script passes its arguments on to git, so the retry can succeed.
  await rm(isHeld);
  await pullMergedCommits(folder, () => {});
  expect(await head()).toBe(newest);
});

// Git refuses to overwrite an untracked file in a merge, but replaces an ignored one without
// asking, so both kinds are tested. With main checked out, the instruction comes from the failed
// fast-forward, and with another branch from fetchWithoutUpdating.
it.each([
  ['untracked', 'main', 'Then commit any other changes, and run git merge origin/main.'],
  ['ignored', 'main', 'Then commit any other changes, and run git merge origin/main.'],
  [
    'ignored',
    'other',
    'To merge the new commits into other, run git merge origin/main in the project folder.',
  ],
])(
  'updateProjectFolder asks the user to move a file that the merge would overwrite (file: %s, current branch: %s)',
  async (kind, branch, instruction) => {
    await git('reset', '--quiet', '--hard', 'origin/main');
    const name = `${kind}-${branch}.json`;
    await project.commit(name, 'merged');
    await git('push', '--quiet', 'origin', 'main');
    await git('checkout', '--quiet', '-B', branch, first);
    await writeFile(join(folder, name), 'own');
    if (kind === 'ignored') await writeFile(join(folder, '.git/info/exclude'), name);
    expect(describeProjectFolderUpdate('Merged PR #7.', await update())).toContain(
      `Before you merge, move ${name} out of the project folder. ${instruction}`,
    );
    expect(await readFile(join(folder, name), 'utf8')).toBe('own');
    // The reset before the next test would leave this file in place, because it isn't tracked on
    // the current branch.
    await rm(join(folder, name));
  },
);

it("after a merge has updated a submodule, the suggested git command restores the submodule's previous version", async () => {
  const home = await createTemporaryFolder(onTestFinished);
  const [shop, library, worktree] = [join(home, 'shop'), join(home, 'library'), join(home, 'chat')];
  for (const repository of [shop, library]) {
    await runGit(['init', '-q', repository], home);
    await setGitIdentity(repository);
    await commitFile(repository, 'one.txt', 'One');
  }
  const inShop = (...args: string[]) => runGit(args, shop);
  const readLibraryCommit = () => inShop('-C', 'lib', 'rev-parse', 'HEAD');
  const previousCommit = await inShop('rev-parse', 'HEAD');
  // The user adds a submodule without committing it. A chat then commits a newer version of the submodule.
  await inShop('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library, 'lib');
  const userVersion = await readLibraryCommit();
  await inShop('worktree', 'add', '-q', '--no-checkout', '-b', 'chat', worktree);
  await copyCheckoutState(shop, worktree);
  await setGitIdentity(join(worktree, 'lib'));
  await commitFile(join(worktree, 'lib'), 'two.txt', 'Two');
  await runGit(['add', '--all'], worktree);
  await runGit(['commit', '-qm', 'The merged version'], worktree);

  // Calls the two steps of the update directly, because shop has no remote to fetch from. The
  // submodule comes second, since its new version is recorded in the commit that the first step
  // checks out.
  const replaced = await fastForwardProjectFolder(shop, await inShop('rev-parse', 'chat'));
  await updateSubmodules(shop, previousCommit);
  // Makes sure that the submodule has really moved. Otherwise the last check would pass even if
  // the command did nothing.
  expect(await readLibraryCommit()).not.toBe(userVersion);
  const message = describeProjectFolderUpdate('Merged PR #7.', { isUpdated: true, replaced });
  // Takes everything between “Run git” and “to restore”, because the command for a submodule has
  // --recurse-submodules as an additional option.
  const command = /Run git (.+) to restore/.exec(message)?.[1] ?? '';
  await inShop(...command.split(' '));
  expect(await readLibraryCommit()).toBe(userVersion);
});
