/*
 * Checks, with real git repositories in temporary folders, when the user's uncommitted work in a
 * chat needs their consent before it is committed or pushed. Each test plays two roles: the user
 * works in the project folder, and the agent works in the chat's worktree. A test usually changes
 * the project, starts a chat that copies this state, acts as the agent, and then compares the
 * files or commits that a question would name. The project and the chat are shared variables, so
 * the helpers act on the chat that was started last.
 */
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { runGit } from '../../../../../../base/node/git/run-git-fixture';
import { updateProjectFolder } from '../../merged-work/update-project-folder';
import {
  commitFile,
  createTemporaryFolder,
  makeRepository,
  setGitIdentity,
} from '../../project-fixture';
import { copyCheckoutState } from '../worktrees/copy-checkout-state';
import { saveChatStartCommit } from './chat-records';
import { rebaseWithoutCommitsRemovedByUser } from './drop-removed-commits';
import { applyUserFilesDecisionOrAsk, findUserCommitsNeedingPushConsent } from './user-consent';
import { listStagedFiles } from './user-files';

/**
 * An insertion before the first line and one after the last are far enough apart for git to merge
 * them without a conflict. Several tests rely on this.
 */
const LINES = Array.from({ length: 20 }, (_, place) => `line ${place}\n`).join('');
const isSent = async () => true;

let project: string;
/**
 * Each call of startChat replaces this path, so tests with several chats can't go back to an
 * earlier one through the helpers.
 */
let chat: string;
const inProject = (...args: string[]) => runGit(args, project);
const inChat = (...args: string[]) => runGit(args, chat);
const write = (name: string, text: string) => writeFile(join(project, name), text);

/** Starts a chat with the current state of the project folder, and lets its agent write a file. */
async function startChat(name: string) {
  chat = join(`${project}-vostrel-worktrees`, name);
  const branch = `vostrel/${name}`;
  // The worktree starts without files because copyCheckoutState fills it from the project folder,
  // including what the user hasn't committed.
  await inProject('worktree', 'add', '-q', '--no-checkout', '-b', branch, chat);
  await inProject('config', `branch.${branch}.vostrelbase`, 'main');
  // The start is recorded before the agent's file is written below, so that file can't be mistaken
  // for part of the state the chat began with.
  await saveChatStartCommit(chat, (await copyCheckoutState(project, chat)).commit);
  await writeFile(join(chat, `${name}.ts`), 'done');
}

/**
 * Leaves the index and the disk with different versions of a file. With “one” on disk and the text
 * “two”, git has “two” staged afterwards while the worktree still shows “one”.
 */
async function stageOnly(name: string, text: string) {
  const former = await readFile(join(chat, name));
  await writeFile(join(chat, name), text);
  await inChat('add', name);
  await writeFile(join(chat, name), former);
}

/**
 * Follows the git command in a note as a user would, to prove that the removed content can still
 * be read. The pattern is tied to the end of the note, so the command has to come last.
 */
async function showKept(note: string | null): Promise<string> {
  const [, object = ''] =
    /removed your staged changes to .* To see it, run git show (\S+)$/.exec(note ?? '') ?? [];
  return inChat('show', object);
}

/**
 * Gives no answer, so files that need a decision come back as a question, and an empty list means
 * that there was no question. This is the function that also carries out decisions, so a call
 * without a question can change the worktree.
 */
async function askAboutFiles(staged?: string[]): Promise<string[]> {
  const { question } = await applyUserFilesDecisionOrAsk(chat, undefined, { staged, isSent });
  return question?.ownFiles ?? [];
}

const answer = (names: string[], takesAlong: boolean) =>
  applyUserFilesDecisionOrAsk(chat, { names, takesAlong }, { isSent });

/** Pushes the changes to tracked files to a backup branch, and keeps them uncommitted. */
const pushBackup = async () =>
  inProject('push', '-q', 'origin', `${await inProject('stash', 'create')}:refs/heads/backup/wip`);

const countAskedCommits = async () =>
  (await findUserCommitsNeedingPushConsent(chat, isSent)).commits.length;

/**
 * Staging everything is what puts the user's untracked and edited files into the agent's commit,
 * next to the agent's own work.
 */
async function commitAll(message = 'All') {
  await inChat('add', '--all');
  await inChat('commit', '-qm', message);
}

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const folder = await createTemporaryFolder(onTestFinished);
  project = join(folder, 'shop');
  await mkdir(project);
  await makeRepository(project);
  await setGitIdentity(project);
  await commitFile(project, 'long.ts', LINES);
  // The host is cloned from the project at this point, so both start with the same commits and
  // nothing is unpushed when a test begins.
  await runGit(['clone', '-q', '--bare', project, 'origin.git'], folder);
  await inProject('remote', 'add', 'origin', join(folder, 'origin.git'));
  // Creates origin/main, which tests use as a target for rebases and resets.
  await inProject('fetch', '-q');
});

describe("an edit that the user hasn't committed", () => {
  // Adds a first line to the file on the host while the user's edit stays uncommitted. The stash
  // keeps the edit out of the commit, and restoring it merges both: the project then has “new” at
  // the top and “private” at the end.
  async function changeFirstLineOnMain() {
    await inProject('stash', '-q');
    await commitFile(project, 'long.ts', `new\n${LINES}`);
    await inProject('push', '-q', 'origin', 'main');
    await inProject('stash', 'pop', '-q');
  }

  it('is pushed only with the user’s consent, even after the agent has rebased the chat onto a newer version of the file', async () => {
    await write('long.ts', `${LINES}private\n`);
    await startChat('chat');
    await changeFirstLineOnMain();
    // Worktrees share their remote-tracking branches, so the push from the project has already
    // moved origin/main here. Without the autostash, git would refuse to rebase over uncommitted
    // changes.
    await inChat('rebase', '-q', '--autostash', 'origin/main');
    expect(await askAboutFiles()).toEqual(['long.ts']);
    await commitAll();
    expect(await countAskedCommits()).toBe(1);
    await inChat('reset', '-q', 'HEAD^');
    // The user's added line itself now reads differently, so the edit counts as the agent's work
    // and no question is expected.
    await writeFile(join(chat, 'long.ts'), `new\n${LINES}private, finished by the agent\n`);
    expect(await askAboutFiles()).toEqual([]);
  });

  it('is pushed only with the user’s consent, even after the agent has committed and rebased it', async () => {
    await write('long.ts', `${LINES}private\n`);
    await startChat('chat');
    await changeFirstLineOnMain();
    // Here the edit is committed before the rebase, so git replays it as a new commit with another
    // ID and other file content.
    await commitAll();
    await inChat('rebase', '-q', 'origin/main');
    expect(await countAskedCommits()).toBe(1);
  });

  it("is pushed only with the user's consent, even after the chat was rebased onto an amended commit", async () => {
    await commitFile(project, 'long.ts', `tpyo\n${LINES}`);
    await write('long.ts', `tpyo\n${LINES}private\n`);
    await startChat('chat');
    // The stash is never restored. The amended commit therefore has only the corrected first line,
    // and the project folder no longer has the private line that the chat still carries.
    await inProject('stash', '-q');
    await write('long.ts', `typo\n${LINES}`);
    await inProject('commit', '-qa', '--amend', '--no-edit');
    expect(await rebaseWithoutCommitsRemovedByUser(chat, async () => null)).toBeNull();
    expect(await askAboutFiles()).toEqual(['long.ts']);
  });

  it('is pushed only with the user’s consent, even if the index contains further changes by the agent', async () => {
    await write('long.ts', `${LINES}private\n`);
    await startChat('chat');
    await stageOnly('long.ts', `${LINES}private\nby the agent\n`);
    // The staged version contains the user's line plus the agent's, and the version on disk only
    // the user's. Both have to lead to the question, whether only staged files or all changes are
    // committed.
    expect(await askAboutFiles(await listStagedFiles(chat))).toEqual(['long.ts']);
    expect(await askAboutFiles()).toEqual(['long.ts']);
    const { note } = await answer(['long.ts'], false);
    // The staged text ended with a line break, which is missing here because runGit returns the
    // output without it.
    expect(await showKept(note)).toBe(`${LINES}private\nby the agent`);
  });

  it("is left out of new chats if the user has left the edit out of an earlier chat's commit", async () => {
    await write('long.ts', `${LINES}one\n`);
    await startChat('first');
    await answer(['long.ts'], false);
    await startChat('second');
    expect(await askAboutFiles()).toEqual([]);
    // The edit is gone from this worktree although nobody answered in this chat. The decision from
    // the first chat was applied, and only the agent's new file is left.
    expect(await inChat('status', '--porcelain')).toBe('?? second.ts');
    await inProject('commit', '-qam', 'One');
    await inProject('push', '-q', 'origin', 'main');
    // The decision covered the edit “one”, which has been committed since. “two” is a new edit of
    // a newer version, so the former decision must not hide it.
    await write('long.ts', `${LINES}two\n`);
    await startChat('third');
    expect(await askAboutFiles()).toEqual(['long.ts']);
  });
});

describe('a file that the user has never committed', () => {
  it("can be excluded from a commit without losing the agent's staged changes to the file", async () => {
    await write('mine.ts', 'one');
    await startChat('chat');
    await stageOnly('mine.ts', 'two');
    const staged = await listStagedFiles(chat);
    expect(await askAboutFiles(staged)).toEqual(['mine.ts']);
    const leaveOut = { names: ['mine.ts'], takesAlong: false };
    const { note } = await applyUserFilesDecisionOrAsk(chat, leaveOut, { staged, isSent });
    // Leaving the file out has to clear both the index, which had “two”, and the disk, which had
    // “one”. Otherwise the file would still be listed here.
    expect(await inChat('status', '--porcelain')).toBe('?? chat.ts');
    expect(await showKept(note)).toBe('two');
  });

  it('is pushed only with the user’s consent if it conflicts with a newer version on the host', async () => {
    await write('mine.ts', 'one');
    await startChat('chat');
    await commitFile(project, 'mine.ts', 'one');
    await inProject('push', '-q', 'origin', 'main');
    // The host's main branch now has the same content as the chat, so pushing the file would
    // reveal nothing new.
    expect(await askAboutFiles()).toEqual([]);
    await commitFile(project, 'mine.ts', 'two');
    await inProject('push', '-q', 'origin', 'main');
    // The host still has “one” in its history, but its current version is “two”. The chat's copy
    // would replace that, so the question returns.
    expect(await askAboutFiles()).toEqual(['mine.ts']);
  });

  it("requires the user's consent in each chat until the user has pushed the file", async () => {
    await write('mine.ts', 'one');
    await startChat('first');
    await answer(['mine.ts'], true);
    await commitAll();
    await inChat('push', '-q', 'origin', 'HEAD');
    expect(await askAboutFiles()).toEqual([]);
    await startChat('second');
    // The first chat's branch on the host contains the file, but a push by a chat isn't one by the
    // user, and the agreement was given for that chat only.
    expect(await askAboutFiles()).toEqual(['mine.ts']);
    await inProject('switch', '-q', '-c', 'feature');
    await commitFile(project, 'mine.ts', 'one');
    await inProject('push', '-q', 'origin', 'feature');
    expect(await askAboutFiles()).toEqual([]);
  });

  it("requires the user's consent even if another chat has pushed the file in a renamed branch, and the user has deleted it since", async () => {
    await write('mine.ts', 'one');
    await startChat('first');
    // Without its usual prefix, the name of the branch no longer shows that it belongs to a chat.
    await inChat('branch', '-m', 'feat/first');
    await commitAll();
    await inChat('push', '-q', 'origin', 'feat/first');
    await startChat('second');
    expect(await askAboutFiles()).toEqual(['mine.ts']);
    await rm(join(project, 'mine.ts'));
    expect(await askAboutFiles()).toEqual(['mine.ts']);
    await commitAll();
    expect(await countAskedCommits()).toBe(1);
  });

  it("requires the user's consent if the user has pushed a backup of the file, but still has it uncommitted", async () => {
    await write('mine.ts', 'one');
    await inProject('switch', '-q', '-c', 'backup');
    await inProject('add', 'mine.ts');
    await inProject('commit', '-qm', 'Backup');
    await inProject('push', '-q', 'origin', 'backup');
    await inProject('switch', '-q', 'main');
    // Switching back to main has removed the file, which only the backup branch tracks. Writing it
    // again makes it an untracked file of the user.
    await write('mine.ts', 'one');
    await startChat('chat');
    expect(await askAboutFiles()).toEqual(['mine.ts']);
    await inProject('push', '-q', 'origin', 'backup:main');
    expect(await askAboutFiles()).toEqual([]);
  });

  it.each([
    ['renamed', () => rename(join(project, 'mine.ts'), join(project, 'moved.ts'))],
    ['ignored', () => write('.gitignore', 'mine.ts')],
  ])(
    "requires the user's consent if the user has pushed a backup of the file, and has then %s the file",
    async (_, change) => {
      await write('mine.ts', 'one');
      // A stash made with “stash create” leaves out untracked files, so the file has to be staged
      // for the backup. The reset after the push makes it untracked again.
      await inProject('add', 'mine.ts');
      await pushBackup();
      await inProject('reset', '-q');
      await startChat('chat');
      await change();
      expect(await askAboutFiles()).toEqual(['mine.ts']);
    },
  );

  it.each([
    ['only with the user’s consent', false],
    ['without asking again if the user has already agreed', true],
  ])('can be pushed after an earlier chat has committed the file (%s)', async (_, hasAgreed) => {
    await write('mine.ts', 'one');
    await startChat('first');
    // Committing only the agent's file first leaves the user's file open, so that the answer below
    // can still refer to it. The commit “Save” then contains nothing but the user's file.
    await inChat('add', 'first.ts');
    await inChat('commit', '-qm', 'Work');
    if (hasAgreed) await answer(['mine.ts'], true);
    await commitAll('Save');
    await inProject('worktree', 'remove', chat);
    // Git would refuse the merge if it had to overwrite the user's untracked copy of the file.
    await inProject('clean', '-qf');
    await inProject('merge', '-q', 'vostrel/first');
    await startChat('second');
    await commitAll();
    const { commits } = await findUserCommitsNeedingPushConsent(chat, isSent);
    const expected = hasAgreed ? [] : ['Save (with your changes to mine.ts)'];
    expect(commits.map(({ subject }) => subject)).toEqual(expected);
  });
});

it('the user is asked about both names of a renamed file if the agent has edited it under its new name', async () => {
  await inProject('mv', 'readme.md', 'guide.md');
  const names = ['guide.md', 'readme.md'];
  await startChat('first');
  expect(await askAboutFiles()).toEqual(names);
  await answer(names, false);
  await startChat('second');
  expect(await askAboutFiles()).toEqual([]);
  await startChat('third');
  await writeFile(join(chat, 'guide.md'), 'A project, described by the agent');
  // The agent has only touched the new name, but the removal of the old one is asked about as
  // well. The decision to leave both out no longer settles either.
  expect(await askAboutFiles()).toEqual(names);
});

it('the user must consent before a chat pushes a file that the user has removed from git but kept on disk', async () => {
  // The file stays on disk but leaves the index, and the ignore rule keeps git from listing it as
  // untracked.
  await inProject('rm', '-q', '--cached', 'long.ts');
  await write('.gitignore', 'long.ts');
  await startChat('chat');
  expect(await askAboutFiles()).toEqual(['.gitignore', 'long.ts']);
});

it('the user is asked again whether to push their new submodule after an agent has changed a file in it', async () => {
  const library = join(project, '../library');
  await mkdir(library);
  await makeRepository(library);
  // Git doesn't clone submodules from local paths by default, so the file protocol has to be
  // allowed for this command.
  const clone = ['-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add'];
  await inProject(...clone, library, 'lib');
  await setGitIdentity(join(project, 'lib'));
  await startChat('first');
  await answer(['.gitmodules', 'lib'], false);
  await startChat('second');
  expect(await askAboutFiles()).toEqual([]);
  await writeFile(join(project, 'lib/notes.md'), 'By the user');
  await startChat('third');
  // The user's own further change inside the submodule doesn't reopen the decision. Only the
  // agent's change in the next chat does.
  expect(await askAboutFiles()).toEqual([]);
  await startChat('fourth');
  const names = ['.gitmodules', 'lib'];
  await writeFile(join(chat, 'lib/readme.md'), 'By the agent');
  expect((await askAboutFiles()).sort()).toEqual(names);
  // The agent's change moves from an uncommitted file to a new commit of the submodule. Both forms
  // must lead to the question.
  await inChat('-C', 'lib', 'commit', '-qam', 'By the agent');
  expect((await askAboutFiles()).sort()).toEqual(names);
});

it('the user is asked about a submodule that they have moved to another commit, even if they have pushed a backup', async () => {
  const library = join(project, '../library');
  await mkdir(library);
  await makeRepository(library);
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
  await setGitIdentity(join(project, 'lib'));
  await commitFile(join(project, 'lib'), 'notes.md', 'By the user');
  // Git creates no stash if only submodules have changed.
  await write('long.ts', 'By the user');
  await inProject('add', 'lib', 'long.ts');
  await pushBackup();
  await startChat('chat');
  expect(await askAboutFiles()).toEqual(['lib', 'long.ts']);
});

it("pushing a chat requires consent if the agent has undone the user's unpushed commit and committed the same file again", async () => {
  await commitFile(project, 'keys.ts', 'key\n');
  await startChat('chat');
  // The soft reset drops the user's commit but keeps its file staged, so the next commit is the
  // agent's own and still contains the line “key”.
  await inChat('reset', '-q', '--soft', 'origin/main');
  await writeFile(join(chat, 'keys.ts'), 'key\nmore\n');
  await commitAll();
  expect(await countAskedCommits()).toBe(1);
});

it("pushing requires the user's consent if the agent has squashed and rebased an unpushed commit of the user", async () => {
  await commitFile(project, 'long.ts', `${LINES}private\n`);
  await startChat('chat');
  await inChat('reset', '-q', '--soft', 'origin/main');
  await commitAll();
  // Moves away from main without changing it, so the private commit stays there and isn't part of
  // what is pushed next.
  await inProject('checkout', '-q', '--detach', 'origin/main');
  await commitFile(project, 'long.ts', `new\n${LINES}`);
  await inProject('push', '-q', 'origin', 'HEAD:main');
  await inChat('rebase', '-q', 'origin/main');
  expect(await countAskedCommits()).toBe(1);
});

it('after the agent undoes an unpushed commit, sharing its files requires consent only for the user’s own files', async () => {
  await write('mine.ts', 'one');
  await startChat('first');
  await commitAll();
  await inProject('clean', '-qf');
  await inProject('merge', '-q', 'vostrel/first');
  await startChat('second');
  // Both files of the merged commit become uncommitted again. Only “mine.ts” came from the user,
  // so “first.ts” must not be asked about although it was in the same commit.
  await inChat('reset', '-q', 'origin/main');
  await writeFile(join(chat, 'first.ts'), 'done again');
  expect(await askAboutFiles()).toEqual(['mine.ts']);
  await commitAll();
  const { commits } = await findUserCommitsNeedingPushConsent(chat, isSent);
  expect(commits.map(({ subject }) => subject)).toEqual(['All (with your changes to mine.ts)']);
});

it.each(['notes.md', 'readme.md'])(
  'the user’s uncommitted %s isn’t overwritten by a version that the agent has written and pushed',
  async (name) => {
    await write(name, 'By the user');
    await startChat('chat');
    await answer([name], false);
    // After the user's version was left out, the agent creates its own file under the same name.
    // Updating the project folder from the host would then replace the user's text.
    await writeFile(join(chat, name), 'By the agent');
    await commitAll();
    await inChat('push', '-q', 'origin', 'HEAD:main');
    const reason = `it has uncommitted changes to ${name}.`;
    expect(await updateProjectFolder(chat, 'main')).toMatchObject({ isUpdated: false, reason });
    expect(await readFile(join(project, name), 'utf8')).toBe('By the user');
  },
);
