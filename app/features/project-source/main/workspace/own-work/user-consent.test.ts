/*
 * Runs the consent rules for a user's uncommitted files and commits against real git repositories
 * in a temporary folder. Before each test, a project with three uncommitted files is copied into a
 * chat worktree. Tests then change either checkout with plain git, send the request through `act`
 * or ask the push check directly, and compare the reply with what the chat's branch and the bare
 * `origin` contain. The helpers read the shared `project` and `chat` variables when called, so a
 * test can redirect them all by assigning `chat`.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { runGit } from '../../../../../../base/node/git/run-git-fixture';
import type { GitOperation, UserFilesDecision } from '../../../contract/git-actions';
import { readRealPathAndInode } from '../../files/trusted-project-root';
import { createTemporaryFolder, makeRepository, setGitIdentity } from '../../project-fixture';
import { hasExternalRemote } from '../../publishing/external-remotes';
import { runGitActionForProject } from '../actions/run-git-action';
import { GitContextService } from '../observation/git-context-service';
import { copyCheckoutState } from '../worktrees/copy-checkout-state';
import { checkConsentToPushUserCommits } from './user-consent';

/**
 * Keep these names in alphabetical order: they are compared with git's sorted output by `toEqual`.
 * `readme.md` is also in the project's own commit, so leaving it out means restoring the committed
 * text instead of deleting the file.
 */
const OWN = ['logo.png', 'notes-mine.md', 'readme.md'];

let project: string;
let chat: string;
const inProject = (...args: string[]) => runGit(args, project);
const inChat = (...args: string[]) => runGit(args, chat);

/** Starts a chat in a project with an `origin`, while the user has uncommitted files. */
beforeEach(async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  const folder = await createTemporaryFolder(onTestFinished);
  project = join(folder, 'shop');
  await mkdir(project);
  await makeRepository(project);
  await setGitIdentity(project);
  await runGit(['init', '-q', '--bare', 'origin.git'], folder);
  await inProject('remote', 'add', 'origin', join(folder, 'origin.git'));
  await inProject('push', '-q', 'origin', 'main');
  // Written after the push, so `origin` lacks these contents. Each text contains the file's name,
  // which lets later tests create recognizable copies of one particular file, such as `half done
  // logo.png`.
  for (const name of OWN) await writeFile(join(project, name), `half done ${name}`);
  // The folder name must match the branch created below, because `act` passes `basename(chat)` as
  // the expected branch.
  chat = join(`${project}-vostrel-worktrees`, 'chat');
  // With `--no-checkout` the worktree starts without files, and `copyCheckoutState` then fills it
  // with the project's state, including the uncommitted files.
  await inProject('worktree', 'add', '-q', '--no-checkout', '-b', 'chat', chat);
  await copyCheckoutState(project, chat);
});

function act(operation: GitOperation, ownFiles?: UserFilesDecision, sendsOwnCommits = false) {
  const isProjectRootRegistered = () => true;
  return runGitActionForProject(
    {
      operation,
      projectPath: chat,
      expectedBranch: basename(chat),
      commitMessage: 'Work',
      ownFiles,
      sendsOwnCommits,
      isSent: hasExternalRemote,
      conversationId: null,
      conversationTitle: null,
      latestUserText: null,
      modelSelection: null,
    },
    {
      isProjectRootRegistered,
      // If the lookup finds nothing, `flat()` removes the empty array, so the list of roots is
      // empty instead of holding an undefined entry.
      getAllowedProjectRoots: () => [readRealPathAndInode(chat) ?? []].flat(),
      generateCommitDraft: async () => ({ message: 'Drafted' }),
      gitContextService: new GitContextService({ isProjectRootRegistered }),
    },
  );
}
const work = () => writeFile(join(chat, 'work.ts'), 'done');
/**
 * Compares the two snapshots, not the history between them. Splitting empty output gives one empty
 * string, which the filter drops, so a branch without new commits yields an empty list.
 */
const committed = async () =>
  (await inChat('diff', '--name-only', 'main', 'HEAD')).split('\n').filter(Boolean);
/**
 * The answer has to name each file in question, since one unnamed file is enough for the question
 * to be asked again.
 */
const leaveOut = { names: OWN, takesAlong: false };

it("committing fails until the user has decided whether to include each of the user's own files", async () => {
  await work();
  // The second answer covers only one of the three files. The reply still lists all three, not
  // just the two that are unanswered.
  for (const answer of [undefined, { names: ['logo.png'], takesAlong: true }]) {
    expect(await act('push', answer)).toMatchObject({ success: false, ownFiles: OWN });
  }
  expect([await committed(), await inProject('ls-remote', 'origin', 'chat')]).toEqual([[], '']);

  // Linked worktrees share the hooks folder of the main repository, so a hook installed through
  // the project also runs for commits in the chat.
  const hook = await inProject('rev-parse', '--path-format=absolute', '--git-path', 'hooks');
  await writeFile(join(hook, 'pre-commit'), '#!/bin/sh\nexit 1\n', { mode: 0o755 });
  const refused = await act('commit', { names: OWN, takesAlong: true });
  expect(refused).toMatchObject({ success: false });
  await writeFile(join(hook, 'pre-commit'), '#!/bin/sh\n', { mode: 0o755 });
  // No answer is passed this time. The agreement was saved before the hook rejected the commit, so
  // it still applies.
  expect(await act('commit')).toMatchObject({ success: true });
  expect(await committed()).toEqual([...OWN, 'work.ts']);
});

it.each([
  [
    'agreeing to commit them',
    async () => {
      // Moves the branch back to `main` but keeps the files in the worktree, so the same contents
      // can be committed again with the user's agreement.
      await inChat('reset', '-q', 'main');
      await act('commit', { names: OWN, takesAlong: true });
    },
  ],
  [
    'agreeing to push the agent’s commit',
    async () => {
      const settling = { isSent: hasExternalRemote, hasUserApprovedPush: true };
      // Approval only counts for commits that this module instance has already named. `ask` used
      // another instance, so the first call asks despite `hasUserApprovedPush`, and the second one
      // accepts the approval.
      expect(await checkConsentToPushUserCommits(chat, settling)).toMatchObject({
        code: 'OWN_COMMITS',
      });
      expect(await checkConsentToPushUserCommits(chat, settling)).toBeNull();
    },
  ],
])(
  'the user isn’t asked about their own files again after %s, an amend and a restart',
  async (_action, agree) => {
    const ask = async () => {
      // A fresh import empties the in-memory sets of named and approved commits, so only answers
      // that were stored for the checkout can survive.
      vi.resetModules();
      const restarted = await import('./user-consent');
      return restarted.checkConsentToPushUserCommits(chat, { isSent: hasExternalRemote });
    };
    await work();
    await inChat('add', '--all');
    await inChat('commit', '-qm', 'All');
    expect(await ask()).toMatchObject({ code: 'OWN_COMMITS' });
    await agree();
    // The amend changes both the commit's ID and the file's content, so neither can be what the
    // remembered agreement depends on.
    await writeFile(join(chat, 'logo.png'), 'finished');
    await inChat('commit', '-qa', '--amend', '-m', 'Anew');
    expect(await ask()).toBeNull();
  },
);

it('a push is refused if the agent commits another file of the user while the user is asked for consent', async () => {
  await inChat('add', 'notes-mine.md');
  await inChat('commit', '-qm', 'One');
  const refused = (subject: string) => ({
    error: expect.stringContaining(`“${subject} (with your changes to`),
  });
  expect(await act('push')).toMatchObject(refused('One'));
  await inChat('add', 'logo.png');
  await inChat('commit', '-qm', 'Two');
  // The approval answers the question about “One”. “Two” hasn't been named yet, and approval
  // requires that all listed commits were named before, so the push is refused again.
  expect(await act('push', leaveOut, true)).toMatchObject(refused('Two'));
  expect(await inProject('ls-remote', 'origin', 'chat')).toBe('');
});

it("the request for consent before a push names all of the user's own files in the chat's commits, even if there are hundreds", async () => {
  const copies = Array.from({ length: 300 }, (_, place) => `copy-${place}.md`);
  // These files have the same content as the user's `logo.png`, so they count as the user's own
  // although their names are new.
  for (const name of copies) await writeFile(join(chat, name), 'half done logo.png');
  for (const path of [...OWN, '.']) {
    await inChat('add', path);
    await inChat('commit', '-qm', 'Work');
  }
  const refusal = await checkConsentToPushUserCommits(chat, { isSent: hasExternalRemote });
  // If there is no refusal, each name counts as hidden, so the test can't pass without a question.
  const isHidden = (name: string) => !refusal?.error.includes(name);
  expect([...OWN, ...copies].filter(isHidden)).toEqual([]);
});

it('the user’s own files can be left out of a commit without changing the project folder', async () => {
  const before = await inProject('status', '--porcelain');
  await work();
  // The exact comparison also rules out a backup notice in the message. The project folder still
  // holds the same versions of these files.
  expect(await act('commit', leaveOut)).toEqual({
    success: true,
    message: 'Committed changes successfully.',
    hasCommitted: true,
  });
  // An empty status shows that the files were taken out of the worktree, not merely left unstaged.
  expect([await committed(), await inChat('status', '--porcelain')]).toEqual([['work.ts'], '']);
  expect(await inProject('status', '--porcelain')).toBe(before);
});

it("the user's own files stay in the chat while a merge conflict is unresolved", async () => {
  await work();
  await inChat('add', 'work.ts');
  await inChat('commit', '-qm', 'Work');
  // Starts from the commit before `work.ts` existed. Both branches then add that file with
  // different contents, which makes the merge conflict.
  await inChat('checkout', '-q', '-b', 'other', 'HEAD^');
  await writeFile(join(chat, 'work.ts'), 'other');
  await inChat('add', 'work.ts');
  await inChat('commit', '-qm', 'Other work');
  await inChat('checkout', '-q', 'chat');
  await expect(inChat('merge', 'other')).rejects.toThrow();
  const before = await inChat('status', '--porcelain');
  expect(await act('commit', leaveOut)).toEqual({
    success: false,
    error: 'File conflicts must be resolved before continuing.',
  });
  // Matching status output shows that the refusal came before any of the user's files were
  // removed.
  expect(await inChat('status', '--porcelain')).toBe(before);
});

it('the message about files left out of a commit names three of them and the command to view the first', async () => {
  for (const name of ['a 1.md', 'b.md', 'c.md', 'd.md'])
    await writeFile(join(chat, name), 'half done logo.png');
  const asked = await act('commit');
  const names = (!asked.success && asked.ownFiles) || [];
  // Four copies exist only in the chat, so the text shows three names “and 1 more”. The space in
  // `a 1.md` is why the argument of `git show` must be quoted.
  expect(await act('commit', { names, takesAlong: false })).toMatchObject({
    message: expect.stringMatching(
      /a 1\.md, b\.md, c\.md and 1 more from this chat, but kept a backup\. .* run git show '\w+:a 1\.md'$/,
    ),
  });
});

it.each(['commit', 'commit-staged', 'push'] as const)(
  'the action “%s” succeeds without creating a commit if the user chooses to leave out all changed files',
  async (operation) => {
    // Staging everything gives all three actions the same set of files, including `commit-staged`,
    // which considers only staged ones.
    await inChat('add', '--all');
    expect(await act(operation, leaveOut)).toEqual({
      success: true,
      message: 'Nothing was committed, because you chose to leave out all changed files.',
    });
    expect([await committed(), await inProject('ls-remote', 'origin', 'chat')]).toEqual([[], '']);
  },
);

it('the user isn’t asked about files that they have already pushed, even if the agent has changed them', async () => {
  await work();
  // The chat's version now differs from the one that the user pushes below, so the check has to go
  // by the user's version that the file came from.
  await writeFile(join(chat, 'notes-mine.md'), 'half done, and more');
  await inProject('switch', '-q', '-c', 'feature');
  await inProject('add', 'notes-mine.md', 'readme.md');
  await inProject('commit', '-qm', 'Mine');
  await inProject('push', '-q', 'origin', 'feature');
  expect(await act('push')).toMatchObject({ ownFiles: ['logo.png'] });
  await inChat('add', 'notes-mine.md', 'work.ts');
  await inChat('commit', '-qm', 'Work');
  expect(await checkConsentToPushUserCommits(chat, { isSent: hasExternalRemote })).toBeNull();
});

it("files that the user has left out of one chat's commit are left out of later chats' commits until an agent changes the files", async () => {
  await work();
  expect(await act('commit', leaveOut)).toMatchObject({ success: true });
  // Reassigns `chat`, so `act`, `work` and `inChat` use the new worktree from here on. Its branch
  // starts at the project's current commit, without the earlier chat's work.
  const beginNext = async (name: string) => {
    chat = join(`${project}-vostrel-worktrees`, name);
    await inProject('worktree', 'add', '-q', '--no-checkout', '-b', name, chat);
    await copyCheckoutState(project, chat);
    await work();
  };
  // A file that the user has added is remembered by name alone, so the earlier choice still
  // applies to this new content.
  await writeFile(join(project, 'notes-mine.md'), 'more of his');
  await beginNext('next');
  const said = 'As you chose earlier, Vostrel did not commit logo.png, notes-mine.md, readme.md.';
  expect(await act('push')).toMatchObject({ message: expect.stringContaining(said) });
  expect([await committed(), await inChat('status', '--porcelain')]).toEqual([['work.ts'], '']);
  expect(await readFile(join(chat, 'readme.md'), 'utf8')).toBe('A project');

  await beginNext('third');
  for (const name of ['notes-mine.md', 'readme.md'])
    await writeFile(join(chat, name), 'by the agent');
  // An agent's changes suspend the earlier choice for `notes-mine.md`, so the user is asked again.
  // The overwritten `readme.md` raises no question and is committed below.
  const asked = { ownFiles: ['notes-mine.md'], reworkedFiles: ['notes-mine.md'] };
  expect(await act('push')).toMatchObject(asked);
  expect(await act('push', { names: asked.ownFiles, takesAlong: true })).toMatchObject({
    message: expect.stringContaining('As you chose earlier, Vostrel did not commit logo.png.'),
  });
  expect(await committed()).toEqual(['notes-mine.md', 'readme.md', 'work.ts']);
});

it("pushing requires no consent for an agent's file that the user has copied to the project folder", async () => {
  // Settles the user's own files first, so that only `work.ts` can cause a question later.
  await act('commit', leaveOut);
  await work();
  await writeFile(join(project, 'work.ts'), 'done');
  const next = join(`${project}-vostrel-worktrees`, 'next');
  await inProject('worktree', 'add', '-q', '--no-checkout', '-b', 'next', next);
  // The new chat receives `work.ts` as an uncommitted file of the project. That must not turn it
  // into the user's file in the chat where it was created.
  await copyCheckoutState(project, next);
  await writeFile(join(chat, 'work.ts'), 'done, and more');
  await inChat('add', '--all');
  await inChat('commit', '-qm', 'Work');
  expect(await act('push')).toMatchObject({ success: true });
});

it("the user's own files are committed without asking the user if the project has no remote repository", async () => {
  // Without a remote, `hasExternalRemote` reports that nothing is sent, so the files are neither
  // asked about nor left out.
  await inProject('remote', 'remove', 'origin');
  expect(await act('commit')).toMatchObject({ success: true });
  expect(await committed()).toEqual(OWN);
});
