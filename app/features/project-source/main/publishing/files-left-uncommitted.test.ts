/*
 * Runs the real git actions on temporary projects, against test servers in place of GitHub, to
 * check what happens to files that a commit of only the staged changes leaves behind. The helpers
 * open a chat's worktree and bring the different ways of sending code to one result: null for
 * success, or the files about which the user must decide. Each test then repeats an action with
 * and without an answer, and compares the branch on the server with the local status. The servers
 * are started once and shared, so each test needs a project name of its own.
 */
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it as test, vi } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { type GitHub, isGhInstalled } from '../../../../../tests/github/github';
import type { GitActionRequest, GitOperation } from '../../contract/git-actions';
import { createGitHubCommands } from '../custody/github/github-commands';
import { DeploymentToolAdapter } from '../deployments/deployment-tool';
import { syncGithubRepository, UncommittedFilesError } from '../github-sync/sync-github-repository';
import { makeRepository, setGitIdentity } from '../project-fixture';
import { createGitHubPullRequestService } from '../pull-requests/github/github-pull-requests';
import { runGitActionForProject } from '../workspace/actions/run-git-action';
import type { GitContextService } from '../workspace/observation/git-context-service';
import { readFilesNeverToCommit } from '../workspace/own-work/chat-records';
import type { IsSentToExternalHost } from '../workspace/own-work/user-consent';
import { copyCheckoutState } from '../workspace/worktrees/copy-checkout-state';
import { startGitHubAndCloudTestServers } from './github-and-cloud-fixture';
import { readGitPublishState } from './publish-state';

/**
 * `test` is Vitest's own `it` under another name, so that `it` can stand for the variant that
 * skips the tests on computers without the `gh` program.
 */
const it = test.runIf(isGhInstalled);

let github: GitHub;
let home: string;
const commands = createGitHubCommands({ commandCredential: async () => ({ token: null }) });
let servers: Awaited<ReturnType<typeof startGitHubAndCloudTestServers>>;

beforeAll(async () => {
  servers = await startGitHubAndCloudTestServers(commands);
  ({ github, home } = servers);
});
afterAll(() => servers.close());

/** Creates a project on GitHub, and returns the worktree of a chat. `userFile` is uncommitted when the chat begins. */
async function openChat(name: string, userFile?: string): Promise<string> {
  const folder = join(home, name);
  const chat = join(home, `${name}-vostrel-worktrees/idea`);
  await mkdir(folder);
  await makeRepository(folder);
  await setGitIdentity(folder);
  await github.createRepository(`ada/${name}`);
  await runGit(['remote', 'add', 'origin', `https://github.com/ada/${name}.git`], folder);
  // Pushes only `main`, which later serves as the base of the pull request. The branch `idea`
  // stays local until an action pushes it, so its presence on the server shows whether something
  // was sent.
  await runGit(['push', '-q', 'origin', 'main'], folder);
  if (userFile) await writeFile(join(folder, userFile), 'mine');
  // The worktree starts without files, and `copyCheckoutState` fills it from the project folder.
  // This is how `userFile`, which is in no commit, gets into the chat.
  await runGit(['worktree', 'add', '-q', '--no-checkout', '-b', 'idea', chat], folder);
  await copyCheckoutState(folder, chat);
  return chat;
}

type Answer = Pick<GitActionRequest, 'includesUncommittedFiles' | 'isPushedNext' | 'ownFiles'>;

/** Runs an action. Returns the files about which the user is asked, or null if the action has succeeded. */
type Button = (chat: string, name: string, answer?: Answer) => Promise<string[] | null>;

const runAction = (
  operation: GitOperation,
  chat: string,
  answer?: Answer & { isSent?: IsSentToExternalHost },
) => {
  const writing = {
    generateCommitDraft: async () => ({ message: 'Drafted' }),
    generatePullRequestDraft: async () => ({ title: 'A change', body: 'For the shop.' }),
    getAllowedProjectRoots: () => [chat],
  };
  const pullRequests = createGitHubPullRequestService({ commands, writing });
  return runGitActionForProject(
    {
      operation,
      projectPath: chat,
      expectedBranch: 'idea',
      // Treats the code as sent to an external host by default. A test can replace this function,
      // because `answer` is spread after it.
      isSent: async () => true,
      baseBranch: 'main',
      conversationId: null,
      conversationTitle: null,
      latestUserText: null,
      modelSelection: null,
      ...answer,
    },
    {
      ...writing,
      isProjectRootRegistered: () => true,
      gitContextService: { pullRequests, invalidate() {} } as unknown as GitContextService,
    },
  );
};

/**
 * A question is also reported as an unsuccessful result, so it is told apart from other failures
 * before throwing. A question about `ownFiles` isn't translated and would throw here, so the test
 * of these files calls `runAction` directly.
 */
const press =
  (operation: GitOperation): Button =>
  async (chat, _name, answer) => {
    const result = await runAction(operation, chat, answer);
    if (result.success) return null;
    if (result.uncommittedFiles) return result.uncommittedFiles;
    throw new Error(result.error);
  };

/** Commits and pushes, like the button “Commit changes” of an open pull request. */
const updatePullRequest: Button = async (chat, name, answer) =>
  (await press('commit')(chat, name, { ...answer, isPushedNext: true })) ??
  press('create-pr')(chat, name, answer);

const syncGitHub: Button = (chat, name, answer) =>
  syncGithubRepository(chat, {
    commands,
    knownRepository: `ada/${name}`,
    repositoryName: name,
    assertCurrent() {},
    draftMessage: async () => 'Drafted',
    ...answer,
  }).then(
    () => null,
    (error) => {
      // The sync throws its question instead of returning it. Only this error becomes a list of
      // files, so that any other failure still fails the test.
      if (error instanceof UncommittedFilesError) return error.uncommittedFiles;
      throw error;
    },
  );

/** Lets an agent of the chat publish the project. Returns the tool's result, and the function that would publish. */
async function publishByAgent(chat: string) {
  // Rejects if it is called, so an agent that gets past the check can't appear to have published
  // successfully.
  const publish = vi.fn(() => Promise.reject(new Error('Not asked.')));
  const agent = new DeploymentToolAdapter({
    getConversation: async () => ({ id: 'c', project_id: 'p' }),
    isSentToGitHub: async () => true,
    publish,
  });
  const params = { $case: 'publishCurrentWorkspace', publishCurrentWorkspace: {} };
  const { signal } = new AbortController();
  const context = { projectPath: chat, conversationId: 'c', signal } as never;
  const result = await agent.execute({ toolCallId: 't', params } as never, context);
  // `Object` turns a missing outcome into an empty object. The result is then undefined and fails
  // the test's comparison, instead of causing a TypeError here.
  return { result: Object(result?.outcome).publishCurrentWorkspace, publish };
}

describe.concurrent('after a commit of only the staged changes', () => {
  // The second value names both the local folder and the repository on the server, so it must be
  // unique among the tests, which run concurrently.
  it.each<[string, string, Button]>([
    ['Create pull request', 'proposed', press('create-pr')],
    ['Commit changes', 'updated', updatePullRequest],
    ['Commit and push', 'pushed', press('push')],
    ['Sync GitHub', 'synced', syncGitHub],
  ])('“%s” sends the other changes only if the user agrees', async (_label, name, send) => {
    const chat = await openChat(name);
    const git = (...args: string[]) => runGit(args, chat);
    const listSentFiles = () => github.read(`ada/${name}`, 'ls-tree', '--name-only', 'idea');
    await mkdir(join(chat, 'notes'));
    for (const file of ['chosen.txt', 'notes/a.txt', 'notes/b.txt']) {
      await writeFile(join(chat, file), 'new');
    }
    await git('add', 'chosen.txt');
    expect(await press('commit-staged')(chat, name)).toBeNull();

    // The question must come before the push, so the branch may not exist on the server yet. The
    // files are listed one by one, whereas `git status` below shortens them to their untracked
    // folder.
    expect(await send(chat, name)).toEqual(['notes/a.txt', 'notes/b.txt']);
    expect(await github.read(`ada/${name}`, 'branch', '--list', 'idea')).toBe('');
    expect(await send(chat, name, { includesUncommittedFiles: false })).toBeNull();
    // `ls-tree` doesn't descend into folders here, so the entry `notes` further below stands for
    // the two files in it.
    expect(await listSentFiles()).toBe('chosen.txt\nreadme.md');
    expect(await git('status', '--porcelain')).toBe('?? notes/');

    // The decision applies until one of the files changes.
    expect(await readGitPublishState(chat)).toMatchObject({ areChangesKeptUncommitted: true });
    await writeFile(join(chat, 'notes/a.txt'), 'changed');
    expect(await readGitPublishState(chat)).not.toHaveProperty('areChangesKeptUncommitted');

    // Staging one of the files doesn't change the user's decision about the other one.
    await git('add', 'notes/a.txt');
    // The question names both files again, although `notes/b.txt` hasn't changed since the user
    // decided to leave it out.
    expect(await send(chat, name)).toEqual(['notes/a.txt', 'notes/b.txt']);
    expect(await send(chat, name, { includesUncommittedFiles: true })).toBeNull();
    expect(await listSentFiles()).toBe('chosen.txt\nnotes\nreadme.md');

    // The user isn't asked about later changes, because everything has been committed since.
    await writeFile(join(chat, 'notes/b.txt'), 'newer');
    expect(await send(chat, name)).toBeNull();
    // An empty status shows that the last call has committed the new content of `notes/b.txt`
    // without a question, instead of leaving it out.
    expect(await git('status', '--porcelain')).toBe('');
  });

  it('later commits are added to the pull request without asking about files that were left out', async () => {
    const chat = await openChat('continued');
    const git = (...args: string[]) => runGit(args, chat);
    // Stages just the given file, so `plan.txt` stays uncommitted through all the commits of this
    // test.
    const commitStaged = async (file: string) => {
      await writeFile(join(chat, file), 'new');
      await git('add', file);
      return runAction('commit-staged', chat);
    };
    await writeFile(join(chat, 'plan.txt'), 'mine');
    await commitStaged('first.txt');
    expect(await runAction('create-pr', chat)).toMatchObject({ uncommittedFiles: ['plan.txt'] });
    // The decision doesn't include a file that the agent creates while the question is shown, even if the agent then
    // tries to publish it.
    await writeFile(join(chat, 'later.txt'), 'new');
    expect((await publishByAgent(chat)).result).toMatchObject({ success: false });
    expect(
      await runAction('create-pr', chat, { includesUncommittedFiles: false }),
    ).not.toHaveProperty('hasCommitted');
    // `later.txt` wasn't in the question that the user answered, so the remaining changes as a
    // whole don't count as deliberately left out.
    expect(await readGitPublishState(chat)).not.toHaveProperty('areChangesKeptUncommitted');

    await commitStaged('later.txt');
    const url = 'https://github.com/ada/continued/pull/1';
    // Once `later.txt` is committed, only `plan.txt` is left, and the earlier answer covers it.
    // The pull request was created by the previous successful call, so this one finds it and only
    // pushes.
    expect(await runAction('create-pr', chat)).toMatchObject({
      message: `Found existing PR #1: ${url}. Your new commits were pushed. The uncommitted files were left out.`,
    });
    expect(await github.read('ada/continued', 'ls-tree', '--name-only', 'idea')).toBe(
      'first.txt\nlater.txt\nreadme.md',
    );
    await commitStaged('last.txt');
    expect(await syncGitHub(chat, 'continued')).toBeNull();
    expect(await git('status', '--porcelain')).toBe('?? plan.txt');
    // An explicit answer outweighs the earlier decision: `plan.txt` is now committed too.
    expect(await runAction('create-pr', chat, { includesUncommittedFiles: true })).toMatchObject({
      hasCommitted: true,
    });
  });

  it('no branch is pushed if the chat has no commits and the user leaves out the other changes', async () => {
    const chat = await openChat('empty');
    for (const file of ['chosen.txt', 'rest.txt']) await writeFile(join(chat, file), 'new');
    await runGit(['add', 'chosen.txt'], chat);
    await runAction('commit-staged', chat);
    // Drops the chat's only commit, which also deletes `chosen.txt`. The untracked `rest.txt`
    // survives a hard reset, so there is still a file to ask about but nothing that differs from
    // `main`.
    await runGit(['reset', '-q', '--hard', 'HEAD^'], chat);
    expect(await runAction('create-pr', chat)).toMatchObject({ uncommittedFiles: ['rest.txt'] });
    expect(await runAction('create-pr', chat, { includesUncommittedFiles: false })).toMatchObject({
      success: false,
      error: 'No branch changes found to create a PR from idea against main.',
    });
    // The action must find out that there is nothing to propose before it pushes, or an empty
    // branch would be left on the server.
    expect(await github.read('ada/empty', 'branch', '--list', 'idea')).toBe('');
    expect(await runGit(['status', '--porcelain'], chat)).toBe('?? rest.txt');
  });

  it('the user is asked separately about their own files, unless the code is on Vostrel Git', async () => {
    // `plan.txt` is in the project folder before the chat begins, which makes it the user's own
    // file. The files written next belong to the chat.
    const chat = await openChat('own', 'plan.txt');
    for (const file of ['chosen.txt', 'rest.txt']) await writeFile(join(chat, file), 'new');
    await runGit(['add', 'chosen.txt'], chat);
    await runAction('commit-staged', chat);
    const isSent = async () => false;
    // If nothing is sent to an external host, the user's own file is listed with the others in a
    // single question.
    expect(await runAction('create-pr', chat, { isSent })).toMatchObject({
      uncommittedFiles: ['plan.txt', 'rest.txt'],
    });
    expect(await runAction('create-pr', chat)).toMatchObject({ uncommittedFiles: ['rest.txt'] });
    expect(await runAction('create-pr', chat, { includesUncommittedFiles: false })).toMatchObject({
      success: true,
    });
    expect(await readGitPublishState(chat)).toMatchObject({ areChangesKeptUncommitted: true });

    // Without `rest.txt`, the user's own file is the only one left to decide about, so the next
    // question is about `ownFiles` alone.
    await rm(join(chat, 'rest.txt'));
    const question = await runAction('create-pr', chat);
    expect(question).toMatchObject({ ownFiles: ['plan.txt'] });
    expect(question).not.toHaveProperty('uncommittedFiles');
    const ownFiles = { names: ['plan.txt'], takesAlong: false };
    expect(await runAction('create-pr', chat, { ownFiles })).toMatchObject({ success: true });
    expect(await github.read('ada/own', 'ls-tree', '--name-only', 'idea')).toBe(
      'chosen.txt\nreadme.md',
    );
    // The decision counts for all chats.
    expect(await readFilesNeverToCommit(chat)).toEqual(new Set(['plan.txt']));
  });

  it('an agent may not publish the other changes', async () => {
    const chat = await openChat('published');
    // Every plain object inherits a property called `constructor`, so a lookup of this file name
    // in a plain object would find a value even if nothing had been stored for it.
    for (const file of ['chosen.txt', 'constructor']) await writeFile(join(chat, file), 'new');
    await runGit(['add', 'chosen.txt'], chat);
    await press('commit-staged')(chat, 'published');
    const { result, publish } = await publishByAgent(chat);
    expect(result).toMatchObject({
      success: false,
      errorMessage: expect.stringContaining(
        'has left out some of them. Uncommitted files: constructor.',
      ),
    });
    // The refusal must come from the check of uncommitted files and not from a failed attempt to
    // publish.
    expect(publish).not.toHaveBeenCalled();
  });
});
