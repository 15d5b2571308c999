/*
 * Runs the creation, repair and moving of worktrees against git repositories in temporary folders,
 * while registrations and the conversation record are kept in memory. Before each test a new
 * project, record and `services` object are set up. One group calls `createOrRepairWorktree`
 * directly, and another goes through the channels of a fake shell, whose handlers use that same
 * `services` object. Tests simulate failures by replacing functions on it, and then check what
 * git, the disk, the registrations and the record still contain.
 */
import {
  chmod,
  mkdir,
  readdir,
  readFile,
  readlink,
  rm,
  stat,
  symlink,
  writeFile,
} from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { installGitWrapperForThisProcess } from '../../../../../../base/node/git/git-start-script-fixture';
import { runGit } from '../../../../../../base/node/git/run-git-fixture';
import { removeStaleGitLocks } from '../../../../../../base/node/git/stale-locks';
import {
  makeIndexLockLookStale,
  startCommitThatKeepsIndexLocked,
} from '../../../../../../base/node/git/unfinished-commit-fixture';
import { pathExists } from '../../../../../../base/node/path-exists';
import { removeFolderWithRetries } from '../../../../../../base/node/remove-folder-fixture';
import { createFakeDesktopShell } from '../../../../../shell/fake';
import { PROJECT_SOURCE_IPC } from '../../../contract';
import type { ConversationRecord } from '../../../contract/conversation-record';
import {
  commitFile,
  createTemporaryFolder,
  makeRepository,
  setGitIdentity,
} from '../../project-fixture';
import { ConversationFolders } from '../conversation-folders';
import { buildLocalContext } from '../git-context';
import { readUserChanges } from '../own-work/carried-files';
import { listGitBranchesForProject } from './branches';
import { createOrRepairWorktree, provisionOwnerHostedWorktree } from './create-worktree';
import { createWorktreeNotesForAgent } from './describe-files';
import { setupGitContextIpc } from './git-context-channels';
import type { MoveServices } from './move-conversation';
import {
  buildRandomWorktreeBranchName,
  uniqueWorktreePath,
  WORKTREE_BRANCH_GLOSSARY,
  worktreeBranchSlug,
} from './worktree-names';

let tools: string;
let folder: string;
let project: string;
let registered: Set<string>;
let stored: ConversationRecord;
let services: MoveServices;
/**
 * Created once for the whole file, so a test that checks the exact calls has to clear it first.
 */
const follow = vi.fn();
const git = (...args: string[]) => runGit(args, project);
/**
 * Without a text the file contains its own name, so a copy can be recognised by its content.
 */
const write = (name: string, text = name) => writeFile(join(project, name), text);

beforeAll(async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  tools = await createTemporaryFolder(afterAll);
  await installGitWrapperForThisProcess(tools);
});

beforeEach(async () => {
  folder = await createTemporaryFolder(onTestFinished);
  project = join(folder, 'shop');
  await mkdir(project);
  await makeRepository(project);
  registered = new Set([project]);
  stored = { id: 'c', metadata: {} };
  // These functions read `registered` and `stored` when they are called, so a test can assign a
  // new record halfway through and the code under test will see it.
  services = {
    isProjectRootRegistered: (path) => registered.has(path),
    registerProjectRoot: async (path) => registered.add(path),
    unregisterProjectRoot: async (path) => registered.delete(path),
    folders: new ConversationFolders(follow),
    conversations: {
      fetchConversationForPromptContext: vi.fn(async () => stored),
      updateConversationGitMetadata: vi.fn(async (_id, update) => {
        // The merge is shallow: `metadata` in an update replaces the earlier metadata as a whole.
        stored = { ...stored, ...update };
        return stored;
      }),
    },
  };
});

/** Expects that all worktrees, branches and registrations were removed again. */
async function expectNothingMade(): Promise<void> {
  // Git prints one line per worktree, so output without a line break means that just the project
  // itself is left.
  expect(await git('worktree', 'list')).not.toContain('\n');
  expect(await git('branch', '--list', 'vostrel/*')).toBe('');
  // A missing folder is as good as an empty one, because the folder for worktrees may never have
  // been created.
  expect(await readdir(`${project}-vostrel-worktrees`).catch(() => [])).toEqual([]);
  expect([...registered]).toEqual([project]);
}

describe('names of worktrees', () => {
  // `///` has no segment at all and gets the fallback. `a/..x--` loses its dashes at the end but
  // keeps its dots, and 100 letters are cut to 80.
  it.each([
    ['feature/Add login #12', 'Add-login-12'],
    ['///', 'chat-worktree'],
    ['a/..x--', '..x'],
    [`a/${'x'.repeat(100)}`, 'x'.repeat(80)],
  ])('are derived from the branch: %s', (branch, slug) => {
    expect(worktreeBranchSlug(branch)).toBe(slug);
  });

  it('consist of three different words, and are followed by a number if they are already taken', async () => {
    // Words are removed by position and not by value, so a word listed twice could appear twice in
    // one name.
    expect(new Set(WORKTREE_BRANCH_GLOSSARY).size).toBe(101);
    expect(buildRandomWorktreeBranchName(() => 0)).toBe('vostrel/anchor-amber-atlas');
    // Picking the last word each time takes zephyr, then wonder, then winter, because the list
    // shrinks after each pick.
    expect(buildRandomWorktreeBranchName((count) => count - 1)).toBe(
      'vostrel/zephyr-wonder-winter',
    );
    const first = uniqueWorktreePath(project, 'a/b');
    expect(first).toBe(`${project}-vostrel-worktrees/b`);
    await mkdir(`${project}-vostrel-worktrees`);
    // The link leads nowhere, so a check that follows links would take this path for free.
    await symlink('/nowhere', first);
    expect(uniqueWorktreePath(project, 'a/b')).toBe(`${first}-2`);
  });
});

describe('createOrRepairWorktree', () => {
  // `request` overrides the defaults of the request. `more` replaces single services or adds
  // options such as `pickIndex`.
  const create = (request = {}, more = {}) =>
    createOrRepairWorktree(
      { originalProjectPath: project, baseBranch: 'main', createBranch: true, ...request },
      { ...services, ...more },
    );

  it('creates a branch without an upstream, even if its base branch exists only on origin', async () => {
    // Writes the remote-tracking ref directly, so `next` exists under origin but not as a local
    // branch, and no remote is needed.
    await git('update-ref', 'refs/remotes/origin/next', 'HEAD');
    const creation = await create({ baseBranch: 'next' });
    if (!creation.success) throw new Error(creation.error);
    const { context } = creation;
    expect(context).toMatchObject({ mode: 'worktree', repoRoot: project, baseBranch: 'next' });
    expect(context.headSha).toBe(await git('rev-parse', 'HEAD'));
    // `git config` fails for a key that isn't set, so the rejection shows that the branch has no
    // upstream.
    await expect(git('config', `branch.${context.branch}.remote`)).rejects.toThrow();
    await creation.rollback();
    await expectNothingMade();
  });

  it('creates a branch from the base branch, and not from a tag with the same name', async () => {
    // The tag stays at the first commit while the next commit moves the branch on. Git prefers the
    // tag when it resolves the bare name `main`, so a wrong choice shows up as a different
    // `headSha`.
    await git('tag', 'main');
    await commitFile(project, 'later', '');
    const creation = await create();
    if (!creation.success) throw new Error(creation.error);
    expect(creation.context.headSha).toBe(await git('rev-parse', 'HEAD'));
    // When a tag has the same name, git can shorten the branch to `heads/main`, which must not
    // reach the caller.
    expect(await buildLocalContext(project)).toMatchObject({ branch: 'main' });
    expect(await listGitBranchesForProject(project)).toMatchObject({
      currentBranch: 'main',
      branches: [{ name: 'main', current: true }],
    });
  });

  it('creates the first commit of a project that has none', async () => {
    // Leaves HEAD on a branch without commits, while the index still holds the files of the old
    // one. Deleting `main` then removes the base branch that `create` asks for.
    await git('checkout', '-q', '--orphan', 'new');
    await git('update-ref', '-d', 'refs/heads/main');
    await writeFile(join(project, '.env.development'), 'KEY=1');
    await git('add', '.env.development');
    const creation = await create();
    const headSha = await git('rev-parse', 'new');
    expect(creation).toMatchObject({ success: true, context: { headSha } });
    // The file is still staged, so it was left out of the first commit. `readme.md` isn't listed,
    // because that commit contains it.
    expect(await git('status', '--porcelain')).toBe('A  .env.development');
  });

  it("makes the worktree inaccessible to users who can't read the project", async () => {
    await chmod(project, 0o700);
    expect(await create()).toMatchObject({ success: true });
    // The worktrees are next to the project and not inside it, so the project's own permissions
    // don't protect them. The mask removes the file type from the mode and leaves the permissions.
    expect((await stat(`${project}-vostrel-worktrees`)).mode & 0o777).toBe(0o700);
  });

  it('never uses an existing branch for a new worktree', async () => {
    await git('branch', 'vostrel/anchor-amber-atlas');
    // With this `pickIndex` each attempt gives the same taken name, so creation has to give up
    // instead of using the branch.
    await expect(create({}, { pickIndex: () => 0 })).rejects.toThrow('a unique Vostrel worktree');
    expect(await git('branch', '--list', 'vostrel/*')).toBe('vostrel/anchor-amber-atlas');
    // The first three picks give the taken name again. Picking index 1 three times then takes
    // amber from the full list, atlas from anchor, atlas, autumn, and autumn from what is left.
    const picks = [0, 0, 0, 1, 1, 1];
    expect(await create({}, { pickIndex: () => picks.shift() ?? 0 })).toMatchObject({
      context: { branch: 'vostrel/amber-atlas-autumn' },
    });
  });

  it("removes the worktree if it can't be registered", async () => {
    // Fails after the registration has been added, so the cleanup has to undo the registration as
    // well as the folder and the branch.
    const registerProjectRoot = async (path: string) => {
      registered.add(path);
      throw new Error('Sidecar runtime not ready');
    };
    // The pattern covers the whole message, so the cleanup must not add anything to the original
    // error.
    await expect(create({}, { registerProjectRoot })).rejects.toThrow(
      /^Sidecar runtime not ready$/,
    );
    await expectNothingMade();
  });

  it('leaves nothing behind if the disk is full', async () => {
    // Committed before the limit applies. The checkout in the new worktree has to write all
    // 500,000 bytes, which is more than the limit allows.
    await commitFile(project, 'large.txt', 'x'.repeat(500_000));
    const limited = join(folder, 'limited-git');
    // Simulates a full disk: git fails as soon as it writes a file larger than the limit.
    const script = `#!/bin/sh\ntrap '' XFSZ\nulimit -f 200\nexec git "$@"\n`;
    // The signal must be ignored, or the system would kill git at the limit. This way the write
    // fails and git can report an error. The setting survives `exec`.
    await writeFile(limited, script, { mode: 0o755 });
    await installGitWrapperForThisProcess(folder, limited);
    // Registered before the expectation, so later tests get the usual wrapper back even if this
    // one fails.
    onTestFinished(() => installGitWrapperForThisProcess(tools));
    await expect(create()).rejects.toThrow('The disk is full. Free up some space, then try again.');
    await expectNothingMade();
  });

  it('creates worktrees from the default branch when the cloud service requests them', async () => {
    expect(await provisionOwnerHostedWorktree(project, services)).toMatchObject({
      context: { baseBranch: 'main' },
    });
    // A missing project is reported as a result with a code, not as a rejection.
    expect(await provisionOwnerHostedWorktree(join(folder, 'gone'), services)).toMatchObject({
      code: 'WORKTREE_MISSING',
    });
  });
});

describe('a conversation', () => {
  const shell = createFakeDesktopShell();
  const ipc = PROJECT_SOURCE_IPC;
  // The shell is shared by the whole group, so the handlers are removed after each test. The outer
  // `beforeEach` has run by now, so they receive the new `services`.
  beforeEach(() => onTestFinished(setupGitContextIpc(shell.channels, services)));
  const move = (more = {}) =>
    shell.call(ipc.moveConversationToWorktree, {
      conversationId: 'c',
      projectPath: project,
      baseBranch: 'main',
      ...more,
    });
  // Throws the reported error, so a failed move shows its reason instead of a confusing failure
  // further on.
  const moved = async () => {
    const answer = await move();
    if (!answer.success) throw new Error(answer.error);
    return answer.context.resolvedProjectPath;
  };

  it('gets its uncommitted changes copied to a new worktree, but no ignored files', async () => {
    for (const name of ['deleted', 'same', 'staged', 'plain'])
      await commitFile(project, name, name);
    await write('.gitignore', 'ignored');
    await write('ignored');
    await rm(join(project, 'deleted'));
    await write('staged', 'new text');
    await git('add', 'staged');
    await mkdir(join(project, 'new/deep'), { recursive: true });
    await write('new/deep/file');
    await symlink('../elsewhere', join(project, 'link'));
    const before = await git('status', '--porcelain');

    const worktree = await moved();
    // `deleted` is missing because deletions are carried over too, and `ignored` because git
    // ignores it. The untracked `.gitignore` does come along.
    expect((await readdir(worktree)).sort()).toEqual(
      ['.git', '.gitignore', 'link', 'new', 'plain', 'readme.md', 'same', 'staged'].sort(),
    );
    expect(await readFile(join(worktree, 'staged'), 'utf8')).toBe('new text');
    expect(await readFile(join(worktree, 'new/deep/file'), 'utf8')).toBe('new/deep/file');
    expect(await readlink(join(worktree, 'link'))).toBe('../elsewhere');
    // What was staged in the project arrives as an unstaged change.
    expect(await runGit(['diff', '--cached', '--name-only'], worktree)).toBe('');
    // The changes are copied and not moved, so the project keeps its state, including what is
    // staged.
    expect(await git('status', '--porcelain')).toBe(before);
    expect(stored).toMatchObject({
      metadata: { git: { mode: 'worktree', worktree_path: worktree } },
    });
    expect(registered).toContain(worktree);

    const back = await shell.call(ipc.moveConversationToLocal, {
      conversationId: 'c',
      projectPath: project,
    });
    expect(back).toMatchObject({ success: true, context: { mode: 'local', branch: 'main' } });
    // Moving back to the project leaves the worktree on disk.
    expect(await pathExists(worktree)).toBe(true);
  });

  it.each([
    ['merge', ['merge', 'theirs']],
    ['cherry-pick', ['cherry-pick', 'theirs']],
    ['rebase', ['rebase', 'main', 'theirs']],
  ])('gets no changes of an unfinished %s in its new worktree', async (_name, operation) => {
    // Both branches change `both` in different ways, so each operation stops at a conflict.
    // `added` and `readme.md` change on one side only, so git applies them without one.
    await commitFile(project, 'both', 'old');
    await git('switch', '-qc', 'theirs');
    await write('added', 'by them');
    await write('readme.md', 'by them');
    await commitFile(project, 'both', 'by them');
    await git('switch', '-q', 'main');
    await commitFile(project, 'both', 'by us');
    // The user's one change of his own, which has to be told apart from what the operation wrote.
    await write('own', 'mine');
    await expect(git(...operation)).rejects.toThrow();
    // Makes sure that the trap is set: the file of the other branch is staged and looks like
    // uncommitted work.
    expect(await git('status', '--porcelain')).toContain('A  added');
    expect(await runGit(['status', '--porcelain'], await moved())).toBe('?? own');
  });

  it('tells the user if its new worktree starts at an old commit because of git bisect', async () => {
    for (const name of ['one', 'two', 'three']) await commitFile(project, name, name);
    const tellUser = vi.fn();
    const begin = async () => {
      const request = { originalProjectPath: project, carryFrom: project, createBranch: true };
      const made = await createOrRepairWorktree(request, { ...services, tellUser });
      // Returns the notes or the error as one string, so an unexpected failure shows up in the
      // comparisons below.
      return made.success
        ? createWorktreeNotesForAgent(made.context.resolvedProjectPath, project)
        : made.error;
    };
    // Starting a bisect doesn't check out anything yet, so there is nothing to tell.
    await git('bisect', 'start');
    expect(await begin()).toBe('');
    expect(tellUser).not.toHaveBeenCalled();
    await git('bisect', 'bad', 'HEAD');
    // `HEAD~3` is the commit before `one`. Git now knows both ends and checks out a commit between
    // them.
    await git('bisect', 'good', 'HEAD~3');
    expect(await begin()).toMatch(/^These files are from an old commit/);
    expect(tellUser).toHaveBeenCalledWith(expect.stringContaining('git bisect reset'));
  });

  it('can move to a worktree during an unfinished merge of unrelated histories', async () => {
    // An orphan branch shares no commit with `main`, so the merge has no common ancestor to
    // compare with. Both sides have their own `readme.md`, which causes the conflict.
    await git('switch', '-q', '--orphan', 'apart');
    await write('added', 'by them');
    await commitFile(project, 'readme.md', 'by them');
    await git('switch', '-q', 'main');
    await write('own', 'mine');
    const merge = git('merge', '--allow-unrelated-histories', 'apart');
    await expect(merge).rejects.toThrow();
    expect(await runGit(['status', '--porcelain'], await moved())).toBe('?? own');
  });

  it('has unmerged work until its base branch contains it', async () => {
    const worktree = await moved();
    const look = () => shell.call(ipc.gitUnmergedWork, worktree, 'main');
    const branch = await runGit(['branch', '--show-current'], worktree);
    expect(await look()).toEqual({ success: true, branch, commitCount: 0, changedFileCount: 0 });
    await setGitIdentity(project);
    await commitFile(worktree, 'a', 'a');
    await commitFile(worktree, 'b', 'b');
    await writeFile(join(worktree, 'c'), 'c');
    // The two commits and the one untracked file are counted separately.
    expect(await look()).toMatchObject({ commitCount: 2, changedFileCount: 1 });
    // The squash puts the same changes into `main` as one new commit. `rev-list` still counts 2
    // commits, so the 0 below comes from comparing the changes. `c` was never committed and still
    // counts.
    await git('merge', '--squash', branch);
    await git('commit', '-qm', 'All at once');
    expect(await look()).toMatchObject({ commitCount: 0, changedFileCount: 1 });
  });

  it('gets its files copied to a new worktree even if the project has no commit', async () => {
    await git('checkout', '-q', '--orphan', 'new');
    // The move still asks for `main` as its base branch, although it no longer exists.
    await git('update-ref', '-d', 'refs/heads/main');
    await write('untracked');
    const worktree = await moved();
    expect((await readdir(worktree)).sort()).toEqual(['.git', 'readme.md', 'untracked']);
  });

  it("doesn't modify the files that symbolic links point to when it moves to a worktree", async () => {
    const outside = join(folder, 'outside');
    await mkdir(outside);
    await writeFile(join(outside, 'file'), 'not ours');
    // Two opposite swaps follow: `was-folder` is committed as a folder and becomes a link, and
    // `was-link` is committed as a link and becomes a folder.
    await mkdir(join(project, 'was-folder'));
    await write('was-folder/file');
    await symlink(outside, join(project, 'was-link'));
    await git('add', '.');
    await git('-c', 'user.name=A', '-c', 'user.email=a@b', 'commit', '-qm', 'a');
    await removeFolderWithRetries(join(project, 'was-folder'));
    await symlink(outside, join(project, 'was-folder'));
    await rm(join(project, 'was-link'));
    await mkdir(join(project, 'was-link'));
    // A new worktree starts with the committed link. Writing this file before the link is replaced
    // would overwrite `outside/file`.
    await write('was-link/file', 'ours');

    const worktree = await moved();
    expect(await readFile(join(outside, 'file'), 'utf8')).toBe('not ours');
    expect(await readlink(join(worktree, 'was-folder'))).toBe(outside);
    expect(await readFile(join(worktree, 'was-link/file'), 'utf8')).toBe('ours');
  });

  it("keeps its new worktree if the connection is lost after the cloud service has saved the worktree's path", async () => {
    const { updateConversationGitMetadata } = services.conversations;
    services.conversations.updateConversationGitMetadata = async (id, update) => {
      // Saves the update before it throws, so the error alone doesn't tell whether the path was
      // stored.
      await updateConversationGitMetadata(id, update);
      throw new Error('Connection lost');
    };
    const worktree = await moved();
    expect(await pathExists(worktree)).toBe(true);
    // Now the record can't be read either, so the outcome stays unknown. The move reports an error
    // but must not delete a worktree that the record may point to.
    services.conversations.fetchConversationForPromptContext = async () => null;
    expect(await move()).toMatchObject({
      error: expect.stringMatching(/^Worktree handoff could not confirm.*was unavailable after/),
    });
    // The project, the first worktree and the unconfirmed second one.
    expect((await git('worktree', 'list')).split('\n')).toHaveLength(3);
  });

  it('leaves nothing behind if the cloud service refuses the new worktree', async () => {
    // Nothing is stored this time, so the new worktree belongs to no conversation and has to go.
    services.conversations.updateConversationGitMetadata = async () => {
      throw new Error('Not yours.');
    };
    expect(await move()).toEqual({ success: false, error: 'Not yours.' });
    await expectNothingMade();
  });

  it("switches to its new folder immediately, and back again if the cloud service can't store the move", async () => {
    follow.mockClear();
    const worktree = await moved();
    expect(follow.mock.calls).toEqual([['c', worktree]]);
    const seen: string[] = [];
    services.conversations.updateConversationGitMetadata = async () => {
      // Notes which folder was being followed when the save began, which shows that the switch
      // comes before the save.
      seen.push(follow.mock.lastCall?.[1]);
      throw new Error('Not yours.');
    };
    expect(await move()).toMatchObject({ error: 'Not yours.' });
    // After the failure the conversation follows its earlier worktree again, not the project.
    expect(follow.mock.lastCall).toEqual(['c', worktree]);
    const back = { conversationId: 'c', projectPath: project };
    expect(await shell.call(ipc.moveConversationToLocal, back)).toMatchObject({
      error: 'Not yours.',
    });
    expect(follow.mock.lastCall).toEqual(['c', worktree]);
    expect(seen).toEqual([expect.stringContaining('-vostrel-worktrees/'), project]);
    // Compares whole entries: during both saves the conversation had already left the old
    // worktree.
    expect(seen).not.toContain(worktree);
  });

  it("gets a deleted worktree back, including the list of the user's own changes", async () => {
    await write('mine.txt');
    const worktree = await moved();
    const carried = await readUserChanges(worktree);
    expect([...carried.keys()]).toEqual(['mine.txt']);
    await commitFile(worktree, 'work.txt', 'done');
    // Deletes the folder without telling git, so the branch and its commits remain and can be
    // checked out again.
    await removeFolderWithRetries(worktree);
    const branch = String(stored.metadata?.git?.branch);
    expect(await shell.call(ipc.gitContext, worktree)).toMatchObject({ code: 'WORKTREE_MISSING' });
    const again = await move({ repair: true, branch });
    expect(again).toMatchObject({ success: true, context: { branch, worktreePath: worktree } });
    expect(await readFile(join(worktree, 'work.txt'), 'utf8')).toBe('done');
    // The list has to survive although the folder it describes was deleted.
    expect(await readUserChanges(worktree)).toEqual(carried);
    // Adds a file to the existing worktree. Repairing the worktree must keep it.
    await writeFile(join(worktree, 'more.txt'), 'begun');
    expect(await move({ repair: true, branch })).toMatchObject({
      success: true,
      context: { branch, worktreePath: worktree },
    });
    expect(await readFile(join(worktree, 'more.txt'), 'utf8')).toBe('begun');
    // Two repairs have added no further worktree: there is the project and the repaired one.
    expect((await git('worktree', 'list')).split('\n')).toHaveLength(2);

    const pull_request = { number: 7, url: 'u', state: 'OPEN', branch, updated_at: '' };
    stored = { ...stored, metadata: { ...stored.metadata, pull_request } };
    await git('worktree', 'remove', '--force', worktree);
    // Without folder and branch there is nothing left to repair. The answer of the next move is
    // ignored, because the test is about the record.
    await git('branch', '-D', branch);
    await move({ repair: true, branch });
    const left = { path: worktree, branch, pull_request };
    // The pull request is no longer the current one, but is kept together with the path and branch
    // it came from.
    expect(stored.metadata).toMatchObject({ pull_request: null, worktrees: { items: [left] } });
  });

  it("starts only in a folder that hasn't changed since it was chosen", async () => {
    const prepare = (request = {}) =>
      shell.call(ipc.prepareWorkspace, { projectPath: project, ...request });
    const prepared = await prepare();
    const expectedGit = prepared.success && prepared.git ? prepared.git : undefined;
    expect(expectedGit).toMatchObject({ mode: 'local', branch: 'main' });
    // The state returned earlier is passed back as the expectation, and an unchanged folder gives
    // the same state again.
    expect(await prepare({ expectedGit })).toEqual({ success: true, git: expectedGit });
    await git('checkout', '-qb', 'other');
    expect(await prepare({ expectedGit })).toMatchObject({
      error: expect.stringContaining('The prepared workspace changed.'),
    });

    const worktree = await moved();
    const branch = String(stored.metadata?.git?.branch);
    const repair = { worktree: { branch, baseBranch: 'main', repair: true } };
    const found = { mode: 'worktree', worktree_path: worktree, repo_root: project };
    expect(await prepare(repair)).toMatchObject({ git: found });
    // Without `branch` and `repair` the request asks for a new worktree.
    const fresh = await prepare({ worktree: { baseBranch: 'main' } });
    expect(fresh).toMatchObject({ success: true, git: { mode: 'worktree' } });

    const plain = join(folder, 'plain');
    await mkdir(plain);
    registered.add(plain);
    // A folder without a repository is fine to work in and has `git: null`. It fails only when a
    // worktree is requested.
    expect(await prepare({ projectPath: plain })).toEqual({ success: true, git: null });
    expect(await prepare({ projectPath: plain, worktree: { baseBranch: 'main' } })).toMatchObject({
      code: 'NOT_A_REPO',
    });
  });

  it("doesn't switch to a branch that would overwrite uncommitted changes", async () => {
    const switchTo = (branch: string) => shell.call(ipc.gitSwitchBranch, project, { branch });
    // Marks the state before the submodule is added, so that `files` can start without it.
    await git('branch', 'plain');
    const part = join(folder, 'part');
    await mkdir(part);
    await makeRepository(part);
    // Git refuses to clone submodules from local paths by default, so this has to be allowed for
    // the one command.
    await git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', part, 'part');
    await git('commit', '-qm', 'Part');
    // Builds the branch in a separate worktree, so the project's own checkout stays as it is.
    // There `part` and `list` are files, while in the project they become folders.
    await git('worktree', 'add', '-q', '-b', 'files', join(folder, 'files'), 'plain');
    await commitFile(join(folder, 'files'), 'part', 'ours now');
    await commitFile(join(folder, 'files'), 'list', 'one');
    // Git doesn't switch to a branch that is checked out in another worktree.
    await git('worktree', 'remove', join(folder, 'files'));

    // This file is untracked inside the submodule, whose folder would have to make way for the
    // file `part`.
    await write('part/notes.txt', 'mine');
    expect(await switchTo('files')).toMatchObject({
      error: 'Uncommitted work in part would be lost. Move it to another folder, then try again.',
    });
    expect(await readFile(join(project, 'part/notes.txt'), 'utf8')).toBe('mine');
    await rm(join(project, 'part/notes.txt'));
    await mkdir(join(project, 'list'));
    await write('list/two', 'mine');
    // Here the work is staged but not committed, and the folder `list` is in the way of a file.
    await git('add', 'list');
    expect(await switchTo('files')).toMatchObject({
      error:
        'Uncommitted work in list/two would be lost. Move it to another folder, then try again.',
    });
    // Removes the folder from the index and the disk, so nothing stands in the way any more.
    await git('rm', '-qrf', 'list');
    expect(await switchTo('files')).toMatchObject({ context: { branch: 'files' } });
    expect(await readFile(join(project, 'part'), 'utf8')).toBe('ours now');
  });

  it("doesn't switch branches if this would lose work or interrupt a git operation", async () => {
    const switchTo = (request: object) => shell.call(ipc.gitSwitchBranch, project, request);
    await git('update-ref', 'refs/remotes/origin/next', 'HEAD');
    expect(await switchTo({ newBranch: 'hotfix/login', baseBranch: 'next' })).toMatchObject({
      context: { branch: 'hotfix/login' },
    });
    await expect(git('config', 'branch.hotfix/login.remote')).rejects.toThrow();
    await moved();
    // The search ignores case and matches in the middle of a name.
    expect(await shell.call(ipc.gitBranches, project, 'FIX')).toEqual({
      success: true,
      branches: [{ name: 'hotfix/login', current: true }],
      currentBranch: 'hotfix/login',
    });
    const all = await shell.call(ipc.gitBranches, project);
    // `main`, `hotfix/login`, a `vostrel/` branch and `origin/next` exist by now, but two entries
    // are listed.
    expect(all.success && all.branches).toHaveLength(2);
    await commitFile(project, 'a.txt', 'a');
    // The tag points to the newest commit. If `main` were resolved to it, the summary would find
    // no commits and no changes.
    await git('tag', 'main');
    expect(await shell.call(ipc.gitBranchSummary, project, 'main')).toMatchObject({
      branch: 'hotfix/login',
      commits: ['a.txt'],
      branchDiffSummary: 'a.txt',
    });
    await git('tag', '-d', 'main');
    // `next` exists only under origin, and a plain switch doesn't create a local branch from it.
    expect(await switchTo({ branch: 'next' })).toMatchObject({ success: false });
    expect(await switchTo({})).toMatchObject({ error: 'Branch is required' });

    await commitFile(project, '.env', 'KEY=old');
    // This branch still tracks `.env` with the old key, while the current branch goes on to ignore
    // the file. Git overwrites ignored files without asking, so the user's key would be lost in a
    // switch.
    await git('branch', 'careless');
    await git('rm', '-q', '--cached', '.env');
    await commitFile(project, '.gitignore', '.env');
    await write('.env', 'KEY=mine');
    expect(await switchTo({ branch: 'careless' })).toMatchObject({
      error: expect.stringContaining('.env'),
    });
    expect(await readFile(join(project, '.env'), 'utf8')).toBe('KEY=mine');

    // The running commit holds the index lock, so the error has to name that process.
    const kill = await startCommitThatKeepsIndexLocked(project);
    expect(await switchTo({ branch: 'main' })).toMatchObject({
      error: expect.stringMatching(/^“git .* commit .*” \(process \d+\) is actively writing/),
    });
    await kill();
    await makeIndexLockLookStale(project);
    // Git takes this folder as a sign of an unfinished rebase. The stale lock is there as well,
    // but the error has to be about the rebase.
    await mkdir(join(project, '.git/rebase-merge'));
    expect(await switchTo({ branch: 'main' })).toMatchObject({
      error: expect.stringContaining('rebase'),
    });
    // None of the refused switches has moved HEAD.
    expect(await git('symbolic-ref', '--short', 'HEAD')).toBe('hotfix/login');
    // The checkout below has to lock the index itself and would fail on the leftover lock.
    await removeStaleGitLocks(project);
    await git('checkout', '-q', '--detach');
    expect(await shell.call(ipc.gitContext, project)).toEqual({
      success: false,
      error: 'Check out a local branch before using git actions in Vostrel.',
      unsupportedReason: 'Check out a local branch before using git actions in Vostrel.',
    });
  });
});
