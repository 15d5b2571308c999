/*
 * Tests pull requests from creation to merge, and what a chat does afterwards, with real git and
 * `gh` commands against a simulated GitHub server. One server and one checkout serve the whole
 * run, so tests build on the same `main`, and a test that alters the server's policy, sign-in or
 * branch names has to restore it. Before each test, a new branch starts from the current
 * `origin/main`. Most tests then write a file with `change`, call `create`, and compare the result
 * with what the server holds.
 */
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it as test, vi } from 'vitest';
import type { RepositoryClient } from 'vostrel-sidecar-runtime/repository/repository-client';
import {
  RepositoryFailure,
  type RepositoryFailureCode,
} from 'vostrel-sidecar-runtime/repository/repository-failure';
import { runGit } from '../../../../../../base/node/git/run-git-fixture';
import { eventually } from '../../../../../../tests/eventually';
import { type GitHub, isGhInstalled } from '../../../../../../tests/github/github';
import type { GitOperation } from '../../../contract/git-actions';
import type { ConversationGitMetadata } from '../../../contract/git-context';
import { setRepositoryApplicationResolver } from '../../custody/repository-application';
import { closedPrStartPoint } from '../../merged-work/closed-pr-start-point';
import { commitFile } from '../../project-fixture';
import { recordUserChangesInCopiedSubmodule } from '../../publishing/submodule-changes';
import { readGitActionViewForProject } from '../../workspace/actions/git-action-view';
import {
  type GitActionRunRequest,
  runGitActionForProject,
} from '../../workspace/actions/run-git-action';
import { storeBranchBase } from '../../workspace/branch-base';
import { GitContextService } from '../../workspace/observation/git-context-service';
import type {
  PullRequestService,
  PullRequestToCreate,
} from '../../workspace/observation/pull-requests';
import { findCheckout } from '../../workspace/worktrees/checkout';
import { createGitHubProject } from './github-project-fixture';

/**
 * Skips the tests on machines without `gh`.
 */
const it = test.runIf(isGhInstalled);

let github: GitHub;
let folder: string;
let pullRequests: PullRequestService;
let trusted: string[];
let branch: string;
/**
 * Makes branch names unique, because branches and pull requests of earlier tests stay on the
 * server.
 */
let count = 0;
const git = (...args: string[]) => runGit(args, folder);

beforeAll(async () => {
  // Passing `afterAll` as the cleanup function keeps the project alive until the last test has
  // ended.
  ({ github, folder, pullRequests, trusted } = await createGitHubProject(afterAll));
});
beforeEach(async () => {
  count += 1;
  branch = `work-${count}`;
  // Earlier tests may have merged into `main` on the server, so `origin/main` is updated before
  // the branch starts from it.
  await git('fetch', '-q');
  await git('switch', '-q', '--no-track', '-c', branch, 'origin/main');
});
/**
 * The title, body and commit message default to null, so the texts come from the fixture's drafts:
 * “A change” and “Drafted”.
 */
const create = (change: Partial<PullRequestToCreate> = {}, checkout = folder) =>
  pullRequests.create(checkout, {
    title: null,
    body: null,
    commitMessage: null,
    branch,
    baseBranch: 'main',
    allowCreateAfterClosed: false,
    projectId: null,
    conversationId: null,
    conversationTitle: null,
    latestUserText: null,
    model_selection: null,
    ...change,
  });
/**
 * Returns 0 if nothing was created, which matches no pull request, so later checks fail visibly.
 */
const numberOf = (created: Awaited<ReturnType<typeof create>>) =>
  (created.success && created.pr?.number) || 0;
/**
 * Leaves the file untracked. Creating the pull request is what commits it, so an untracked file
 * afterwards shows that nothing was committed.
 */
const change = (text: string) => writeFile(join(folder, `${branch}.txt`), text);

/** Runs a git action without the data of a conversation. */
function runAction(
  request: Pick<GitActionRunRequest, 'operation' | 'projectPath' | 'isSent'> &
    Partial<GitActionRunRequest>,
) {
  const isProjectRootRegistered = () => true;
  return runGitActionForProject(
    {
      expectedBranch: null,
      conversationId: null,
      conversationTitle: null,
      latestUserText: null,
      modelSelection: null,
      ...request,
    },
    {
      isProjectRootRegistered,
      gitContextService: new GitContextService({ isProjectRootRegistered, pullRequests }),
      getAllowedProjectRoots: () => [],
      generateCommitDraft: async () => ({ message: '' }),
    },
  );
}

it("a pull request on GitHub can be created and updated, and merged unless it has commits that the user hasn't seen", async () => {
  expect(await pullRequests.lookUp(folder, { branch, baseBranch: 'main' })).toMatchObject({
    success: true,
    observation: 'none',
    prs: [],
  });
  await change('new');
  // Drops the requests of the lookup above, so that the count below covers `create` alone.
  github.requests.length = 0;
  const created = await create();
  const branchReads = github.requests.filter((one) => /^POST .*git-upload-pack$/.test(one));
  // Each of these requests is a read by git from the server. An exact count makes an additional
  // round trip fail the test.
  expect(branchReads).toHaveLength(2);
  expect(created).toMatchObject({
    success: true,
    existing: false,
    pr: { state: 'OPEN', title: 'A change', headBranch: branch, repository: 'ada/shop' },
  });
  const number = numberOf(created);
  expect(await github.read('ada/shop', 'show', `${branch}:${branch}.txt`)).toBe('new');
  const head = await git('rev-parse', 'HEAD');

  expect(await pullRequests.lookUp(folder, { branch, baseBranch: 'main' })).toMatchObject({
    observation: 'found',
    pr: { number, headSha: head },
  });
  // The repeated number yields a single entry, and 99, which doesn't exist, is reported without
  // failing the others.
  expect(await pullRequests.list(folder, [number, number, 99])).toMatchObject({
    pullRequests: [{ number, title: 'A change', state: 'open' }],
    failedNumbers: [99],
  });
  expect(await pullRequests.readDetails(folder, number)).toMatchObject({
    pullRequest: { headSha: head, baseBranch: 'main', mergeable: true, author: 'ada' },
  });
  expect(await pullRequests.readFiles(folder, number)).toMatchObject({
    files: [{ path: `${branch}.txt`, additions: 1 }],
  });

  // Takes the local branch back to before the pushed commit but keeps the file, so local and
  // pushed history differ at the next `create`.
  await git('reset', '-q', '--soft', 'HEAD^');
  await change('newer');
  expect(await create()).toMatchObject({ success: true, existing: true, pr: { number } });
  // Two reverts in a row cancel each other out. The open pull request has to accept both, and the
  // file ends as “newer”, which the check on `main` below relies on.
  await git('revert', '--no-edit', 'HEAD');
  expect(await create()).toMatchObject({ success: true, existing: true, pr: { number } });
  await git('revert', '--no-edit', 'HEAD');
  expect(await create()).toMatchObject({ success: true, existing: true, pr: { number } });
  const authorizedRepository = 'ada/shop';
  const merge = (expectedHead: string) =>
    pullRequests.merge(folder, { number, method: 'squash', expectedHead, authorizedRepository });
  // `head` is the first pushed commit, and the branch has moved on since. The merge must be
  // refused, because the caller hasn't seen the newer commits.
  expect(await merge(head)).toMatchObject({ success: false });
  expect(await merge(await git('rev-parse', 'HEAD'))).toMatchObject({
    success: true,
    message: `Merged PR #${number}.`,
    pr: { state: 'MERGED' },
  });
  expect(await github.read('ada/shop', 'show', `main:${branch}.txt`)).toBe('newer');

  // Everything on the branch is now in `main`, so even a confirmed request has nothing to propose.
  expect(await create({ allowCreateAfterClosed: true })).toMatchObject({
    error: `No branch changes found to create a PR from ${branch} against main.`,
  });
  // With a new change there is something to propose, and the merged pull request becomes the
  // obstacle: the user has to confirm a second one.
  await change('once more');
  expect(await create()).toMatchObject({
    success: false,
    needsClosedPrConfirmation: true,
    priorPr: { number },
    error: 'A previous merged PR exists for this branch. Confirm to create a new PR.',
  });
  const next = numberOf(await create({ allowCreateAfterClosed: true }));
  expect(next).toBeGreaterThan(number);
  const text = github.pullRequests.find((pr) => pr.number === next)?.body;
  // A second commit would follow “Drafted” after a comma. The full stop therefore proves that
  // commits from the merged pull request aren't described again.
  expect(text).toMatch(/^For the shop: Drafted\.\n/);
  // The new pull request changes the same line as the merged one, but has no conflicts.
  expect(await pullRequests.readDetails(folder, next)).toMatchObject({
    pullRequest: { mergeable: true },
  });
});

it('creating a pull request reports GitHub errors, but succeeds if GitHub created it and only the response was lost', async () => {
  await change('new');
  // Returns a function instead of a response, because the body of a response can be read just once
  // and `gh` or git may send several requests.
  const refuse =
    (status: number, message: string, headers = {}) =>
    () =>
      Response.json({ message }, { status, headers });
  const page = 'https://github.com/orgs/acme/sso';
  const faults: [sentence: string, answer: () => Response][] = [
    ['could not be reached', () => Response.error()],
    ['has a temporary problem', refuse(502, 'Server Error')],
    ['is limiting your requests', refuse(403, 'You have exceeded a secondary rate limit.')],
    ['Run gh auth login', refuse(401, 'Bad credentials')],
    [
      `Open ${page},`,
      refuse(403, 'SAML enforcement.', { 'X-GitHub-SSO': `required; url=${page}` }),
    ],
  ];
  for (const [sentence, answer] of faults) {
    github.onRequest = answer;
    expect(await create()).toMatchObject({ error: expect.stringContaining(sentence) });
  }
  github.onRequest = () => undefined;
  // None of the failures above has committed the user's file.
  expect(await git('status', '--porcelain')).toBe(`?? ${branch}.txt`);

  // Lets the server carry out requests until `isDone` holds, then replaces that one response with
  // a network error. The handler removes itself first, so the requests that find out what happened
  // get through.
  const breakAfter = (isDone: () => boolean) => {
    github.afterRequest = () => {
      if (!isDone()) return;
      github.afterRequest = () => undefined;
      return Response.error();
    };
  };
  const find = () => github.pullRequests.find(({ head }) => head === branch);
  breakAfter(() => find() !== undefined);
  const number = numberOf(await create());
  // The number comes from the pull request that the server had already created, not from a second
  // one.
  expect(number).toBe(find()?.number);
  // Does the same for a merge: the server records it, and the response is lost.
  breakAfter(() => find()?.merge !== undefined);
  expect(await pullRequests.merge(folder, { number, method: 'squash' })).toMatchObject({
    message: `Merged PR #${number}.`,
  });
});

it('merging a pull request explains why GitHub refuses it', async () => {
  await change('new');
  const number = numberOf(await create());
  // A copy, because the loop changes `github.policy` in place.
  const usual = { ...github.policy };
  const refusals: [sentence: string, policy: Partial<typeof usual>][] = [
    ['behind the base branch', { state: 'BEHIND' }],
    ['requires a review', { state: 'BLOCKED', reviewDecision: 'REVIEW_REQUIRED' }],
    ['Merge this pull request on GitHub.', { state: 'BLOCKED' }],
  ];
  for (const [sentence, policy] of refusals) {
    // Restores the usual values before applying the next ones. Otherwise REVIEW_REQUIRED from the
    // second case would remain in the third and give the wrong reason.
    Object.assign(github.policy, usual, policy);
    expect(await pullRequests.merge(folder, { number, method: 'squash' })).toMatchObject({
      error: expect.stringContaining(sentence),
    });
  }
  Object.assign(github.policy, usual);
  // Simulates a pull request that was closed on GitHub, and whose branch was deleted.
  const pr = github.pullRequests.find((one) => one.number === number);
  Object.assign(pr ?? {}, { state: 'closed', lastHead: await git('rev-parse', 'HEAD') });
  await github.read('ada/shop', 'branch', '-D', branch);
  expect(await pullRequests.merge(folder, { number, method: 'squash' })).toMatchObject({
    error: 'This pull request is no longer open.',
  });
});

it('the git action view shows how many commits of the base branch are unpushed', async () => {
  const isProjectRootRegistered = () => true;
  const gitContextService = new GitContextService({ isProjectRootRegistered, pullRequests });
  // Reads the view until the pull request lookup in it succeeds, then returns the count of the
  // base branch.
  const look = (base = 'main') =>
    eventually(async () => {
      const worktree = { mode: 'worktree', base_branch: base } as ConversationGitMetadata;
      const read = { gitContextService, forceRefresh: true, existingGitMetadata: worktree };
      const { snapshot, prLookup } = await readGitActionViewForProject(folder, read);
      expect(prLookup).toMatchObject({ success: true });
      return snapshot.unpushedBase;
    });
  const pushBase = () =>
    runAction({ operation: 'push-base', projectPath: folder, isSent: async () => false });
  // Local `main` may lag behind, because earlier tests merged on the server. Moving it makes the
  // first expected result null.
  await git('branch', '-q', '--force', 'main', 'origin/main');
  expect(await look()).toBeNull();
  await git('switch', '-q', 'main');
  await commitFile(folder, 'own.txt', 'own');
  await git('switch', '-q', branch);
  expect(await look()).toEqual({ branch: 'main', commitCount: 1 });
  expect(await pushBase()).toMatchObject({ success: true, message: 'Pushed main.' });
  expect(await look()).toBeNull();
  expect(await github.read('ada/shop', 'show', 'main:own.txt')).toBe('own');

  const chat = 'vostrel/own-small-change';
  await git('branch', 'spike', 'origin/main');
  // A branch that the server lacks is reported even with no commits of its own, so null means that
  // nothing needs a push.
  expect(await look('spike')).toEqual({ branch: 'spike', commitCount: 0, isMissing: true });
  await git('switch', '-q', 'spike');
  await commitFile(folder, 'private.txt', 'own');
  // Puts the commit on the server under another branch name. It still counts as unpushed, because
  // `spike` itself is missing there.
  await git('push', '-q', 'origin', `spike:refs/heads/${chat}`);
  await git('switch', '-q', branch);
  expect(await look('spike')).toEqual({ branch: 'spike', commitCount: 1, isMissing: true });
  await git('push', '-q', 'origin', 'spike');
  // Deletes the local record of the pushed branch. The null below can then come just from asking
  // the server.
  await git('update-ref', '-d', 'refs/remotes/origin/spike');
  expect(await look('spike')).toBeNull();

  await git('switch', '-q', 'main');
  // Remembers the pushed commit before the amendment replaces it locally. The suggested command
  // must name it as the state that may be overwritten.
  const former = (await git('rev-parse', 'HEAD')).slice(0, 10);
  await writeFile(join(folder, 'own.txt'), 'better');
  await git('commit', '-qa', '--amend', '--no-edit');
  await git('switch', '-q', branch);
  const refused = await pushBase();
  // Takes the command out of the error message, so that the test can run exactly what the user
  // would copy.
  const [command = ''] =
    /git push \S+ origin main/.exec(refused.success ? '' : refused.error) ?? [];
  expect(command).toBe(`git push --force-with-lease=main:${former} origin main`);
  // A second checkout adds a commit to `main` on the server. The remembered commit is then no
  // longer the newest, and git must refuse the suggested command instead of discarding the other
  // work.
  const other = `${folder}-other`;
  await git('clone', '-q', 'https://github.com/ada/shop.git', other);
  await commitFile(other, 'theirs.txt', 'theirs');
  await runGit(['push', '-q'], other);
  await expect(git(...command.split(' ').slice(1))).rejects.toThrow('stale info');
  // Once the remote has commits that aren't here, the advice changes from overwriting to pulling.
  expect(await pushBase()).toMatchObject({
    error: expect.stringContaining('The remote has newer commits on main. Run git pull'),
  });
});

it("creating a pull request changes nothing if it can't succeed", async () => {
  await change('new');
  // Lists the commits on all branches. The same list at the end proves that no refusal has left a
  // commit behind.
  const before = await git('log', '--all', '--format=%H');
  const refusals: [Partial<PullRequestToCreate>, string][] = [
    [{ baseBranch: branch }, 'Create a feature branch before opening a PR.'],
    [{ branch: 'other' }, `This chat is bound to other, but the repo is currently on ${branch}.`],
    [{ requireAlreadyPushed: true }, 'Commit and push this branch before opening the PR.'],
  ];
  for (const [request, error] of refusals) {
    expect(await create(request)).toEqual({
      success: false,
      error: expect.stringContaining(error),
    });
  }
  // Removes the token from `gh`'s sign-in in the temporary home folder. The sign-in further down
  // restores it for later tests.
  await github.signIn(String(process.env.HOME), null);
  expect(await create()).toMatchObject({ error: expect.stringContaining('Run gh auth login') });
  expect(await pullRequests.readDetails(folder, 1)).toEqual({
    success: false,
    error: 'Could not load this pull request from GitHub.',
  });
  await github.signIn(String(process.env.HOME));
  expect(await git('log', '--all', '--format=%H')).toBe(before);
  expect(await git('status', '--porcelain')).toBe(`?? ${branch}.txt`);

  const merge = (target: object) =>
    pullRequests.merge(folder, { number: 1, method: 'squash', ...target });
  expect(await merge({ managedForgeOnly: true })).toMatchObject({
    error: 'The managed Forge PR merge is unavailable.',
  });
  expect(await merge({ authorizedRepository: '' })).toMatchObject({
    error: 'The authorized project repository is invalid.',
  });
});

it('creating a pull request updates an open pull request with the same base branch', async () => {
  await change('new');
  const number = numberOf(await create());
  const [made] = github.pullRequests.slice(-1);
  // Adds a newer pull request from the same branch into another base. An update that took the
  // newest one, regardless of its base, would return the wrong number.
  if (made) github.pullRequests.push({ ...made, number: number + 1, base: 'next' });
  await git('push', '-q', 'origin', 'origin/main:refs/heads/next');
  await change('newer');
  expect(await create()).toMatchObject({ success: true, existing: true, pr: { number } });
});

it("creating a pull request updates the chat's existing one, even if its base was changed on GitHub", async () => {
  await change('new');
  const number = numberOf(await create());
  await github.read('ada/shop', 'branch', 'release', 'main');
  // Changes the base on the server alone, as if someone had edited the pull request there.
  Object.assign(github.pullRequests.at(-1) ?? {}, { base: 'release' });
  await change('newer');
  // Without a linked pull request, the different base is a conflict that the user has to resolve.
  expect(await create()).toMatchObject({
    error: expect.stringContaining(
      `PR #${number} merges into release. To merge into main instead, change the PR’s base branch on GitHub.`,
    ),
  });
  // Once the chat names the pull request as its own, the base on GitHub wins over the requested
  // `main`.
  expect(await create({ linkedPr: number })).toMatchObject({
    success: true,
    existing: true,
    pr: { number, baseBranch: 'release' },
  });
  expect(await github.read('ada/shop', 'show', `${branch}:${branch}.txt`)).toBe('newer');
});

/**
 * Merges a pull request into the given base, and returns a function that looks up where the chat
 * continues. The lookup is delayed so that a test can rename or delete branches in between.
 */
async function mergeInto(base_branch: string) {
  await change('new');
  const created = await create({ baseBranch: base_branch });
  const number = numberOf(created);
  await pullRequests.merge(folder, { number, method: 'squash' });
  const { headSha: head_sha, url = '' } = (created.success && created.pr) || {};
  const known = { number, url, branch, base_branch, head_sha };
  // The stored state still says OPEN although the pull request is merged, so the lookup can't rely
  // on what the chat remembers.
  const pull_request = { ...known, state: 'OPEN', updated_at: '' };
  return async () =>
    closedPrStartPoint(
      await findCheckout(folder, folder),
      { metadata: { pull_request } },
      pullRequests,
    );
}

it('a chat continues from its base branch even if the branch was renamed on GitHub', async () => {
  const findStart = await mergeInto('main');
  await github.read('ada/shop', 'branch', '-m', 'main', 'trunk');
  expect(await findStart()).toMatchObject({ baseBranch: 'trunk' });
  await change('newer');
  // The request still asks for `main`, the default of `create`, and follows the rename to `trunk`.
  expect(await create({ allowCreateAfterClosed: true })).toMatchObject({
    pr: { baseBranch: 'trunk' },
  });
  // Later tests expect `main` on the shared server.
  await github.read('ada/shop', 'branch', '-m', 'trunk', 'main');
});

it('creating a pull request targets the default branch if the requested base branch was merged and deleted', async () => {
  await git('switch', '-qc', 'next', 'origin/main');
  await commitFile(folder, 'next.txt', 'new');
  await git('push', '-qu', 'origin', 'next');
  await git('switch', '-q', branch);
  await github.read('ada/shop', 'branch', '-D', 'next');
  await change('new');
  // The branch is gone, but its commit never reached `main`. Switching to `main` silently would
  // add that commit to the pull request, so this is refused.
  expect(await create({ baseBranch: 'next' })).toMatchObject({
    error: expect.stringContaining('next was deleted on origin, but its changes are not in main.'),
  });
  await git('switch', '-q', '--detach', 'origin/main');
  await git('merge', '-q', '--squash', 'next');
  await git('commit', '-qm', 'Next');
  // Changes the merged file again, so `main` no longer contains the version from `next`. The merge
  // has to be recognized from the history, not from the current files.
  await writeFile(join(folder, 'next.txt'), 'newer');
  await git('commit', '-qam', 'Newer');
  await git('push', '-q', 'origin', 'HEAD:main');
  await git('switch', '-q', branch);
  expect(await create({ baseBranch: 'next' })).toMatchObject({ pr: { baseBranch: 'main' } });
});

it('a pull request goes to the default branch if its base was deleted both here and on GitHub', async () => {
  await git('switch', '-qc', 'login', 'origin/main');
  // Two commits that are squashed below, so neither of them exists in `main` by itself.
  await commitFile(folder, 'login.txt', 'new');
  await commitFile(folder, 'login.txt', 'newer');
  await git('push', '-qu', 'origin', 'login');
  const chat = join(`${folder}-vostrel-worktrees`, 'chat');
  await git('worktree', 'add', '-qb', 'vostrel/chat', chat);
  // Allows the service to work in this additional folder, because the fixture hands out this same
  // array.
  trusted.push(chat);
  await git('switch', '-q', '--detach', 'origin/main');
  await git('merge', '-q', '--squash', 'login');
  await git('commit', '-qm', 'Login');
  await git('push', '-q', 'origin', 'HEAD:main');
  await git('switch', '-q', branch);
  await git('branch', '-qD', 'login');
  await github.read('ada/shop', 'branch', '-D', 'login');
  // Removes the last trace of `login` in this checkout: its local branch is already deleted, and
  // now `origin/login` goes too.
  await git('fetch', '-q', '--prune');
  await commitFile(chat, 'work.txt', 'done');
  const created = await create({ branch: 'vostrel/chat', baseBranch: 'login' }, chat);
  expect(created).toMatchObject({ pr: { baseBranch: 'main' } });
  // The pull request's description mentions only commits whose changes aren't in main yet.
  const { body } = github.pullRequests.find((pr) => pr.number === numberOf(created)) ?? {};
  expect(body).toMatch(/^For the shop: work\.txt\.\n/);
});

describe("if GitHub lacks the branch that a chat began from, the chat's pull request", () => {
  let chat: string;
  /** Creates a local branch with a commit, and a chat that begins from it and has a commit of its own. */
  async function startChatFrom(base: string) {
    await git('switch', '-qc', base, 'origin/main');
    // The base's name also serves as a file and folder name, where a slash would create a
    // subfolder: “fix/a” becomes “fix-a”.
    const name = base.replace('/', '-');
    // The two commits need different times, because commits are identified by author and time.
    vi.stubEnv('GIT_AUTHOR_DATE', '1750000000 +0000');
    await commitFile(folder, `${name}.txt`, 'new');
    vi.stubEnv('GIT_AUTHOR_DATE', undefined);
    chat = join(`${folder}-vostrel-worktrees`, name);
    await git('worktree', 'add', '-qb', `vostrel/${name}`, chat);
    // Records which branch the chat began from.
    await storeBranchBase(folder, `vostrel/${name}`, base);
    await commitFile(chat, `work-${name}.txt`, 'done');
    trusted.push(chat);
  }
  // `sendsOwnCommits` stands for the user's agreement to publish the commits that the chat
  // inherited from the local branch.
  const runInChat = (operation: GitOperation, baseBranch: string, sendsOwnCommits = false) => {
    const request = { operation, projectPath: chat, baseBranch, sendsOwnCommits };
    return runAction({ ...request, isSent: async () => true });
  };

  it.each<[situation: string, base: string, change: (base: string) => Promise<unknown>]>([
    ['was renamed', 'fix/a', () => git('branch', '-m', 'fix/b')],
    ['was never pushed', 'fix/c', async () => {}],
    [
      'was deleted on GitHub without a merge',
      'fix/d',
      async (base) => {
        await git('push', '-qu', 'origin', base);
        await github.read('ada/shop', 'branch', '-D', base);
      },
    ],
  ])(
    'goes to the default branch after the user has agreed to push their own commits (that branch %s)',
    async (_situation, base, changeBranch) => {
      await startChatFrom(base);
      await changeBranch(base);
      // The pull request would also contain the base branch's commit, which GitHub doesn't have.
      // The error names that commit, such as “fix-a.txt” for “fix/a”.
      expect(await runInChat('create-pr', base)).toMatchObject({
        code: 'OWN_COMMITS',
        error: expect.stringContaining(`“${base.replace('/', '-')}.txt”`),
      });
      expect(await runInChat('create-pr', base, true)).toMatchObject({
        pr: { baseBranch: 'main' },
        message: expect.stringContaining(`because origin has no branch ${base}.`),
      });
    },
  );

  it('goes to the default branch without the commits that the user has removed', async () => {
    await startChatFrom('fix/e');
    await git('push', '-qu', 'origin', 'fix/e');
    await github.read('ada/shop', 'branch', '-D', 'fix/e');
    // Takes the commit off the local base branch, while the chat's branch still contains it.
    await git('reset', '-q', '--keep', 'HEAD^');
    // The chat would publish a commit that the user has withdrawn, so it stops until that commit
    // is left out.
    expect(await runInChat('create-pr', 'fix/e')).toMatchObject({ code: 'TAKEN_BACK' });
    expect(await runInChat('leave-taken-back', 'fix/e')).toMatchObject({ success: true });
    expect(await runInChat('create-pr', 'fix/e')).toMatchObject({ pr: { baseBranch: 'main' } });
    // Three dots compare with the point where the branch left `main`, which is what a pull request
    // shows. The withdrawn “fix-e.txt” must not appear.
    const sent = await github.read('ada/shop', 'diff', '--name-only', 'main...vostrel/fix-e');
    expect(sent).toBe('work-fix-e.txt');
  });
});

it("a chat continues from the default branch if the chat's base branch was merged and deleted", async () => {
  await git('push', '-q', 'origin', 'origin/main:refs/heads/later');
  // Merges into `later`, so the work is not in `main` yet.
  const findStart = await mergeInto('later');
  await git('fetch', '-q', 'origin', 'later');
  // Keeps the merged commit's name, because the branch is deleted next and no name leads to it
  // afterwards.
  const merged = await git('rev-parse', 'FETCH_HEAD');
  await github.read('ada/shop', 'branch', '-D', 'later');
  await git('fetch', '-q', '--prune');
  await expect(findStart()).rejects.toThrow(
    'later was deleted on origin, but its changes are not in main.',
  );
  // `later` began at `main`, so this push simply moves `main` forward. From then on, the work is
  // in the default branch.
  await git('push', '-q', 'origin', `${merged}:main`);
  expect(await findStart()).toMatchObject({ baseBranch: 'main' });
});

it('merging without the GitHub CLI suggests updating the git remote if the repository was renamed on GitHub', async () => {
  // Inside `.git`, the folder doesn't appear as an untracked file in the checkout.
  const programs = join(folder, '.git/programs');
  await mkdir(programs);
  // Stands in for a `gh` that isn't installed: 127 is the status with which a shell reports an
  // unknown command.
  await writeFile(join(programs, 'gh'), '#!/bin/sh\nexit 127\n', { mode: 0o755 });
  vi.stubEnv('PATH', `${programs}:${process.env.PATH}`);
  // The session reports `ada/store` while the checkout's origin still says `ada/shop`, as after a
  // rename on GitHub.
  const session = { repository: 'ada/store', close: async () => {} } as RepositoryClient;
  const remove = setRepositoryApplicationResolver(async () => session);
  expect(await pullRequests.merge(folder, { number: 1, method: 'squash' })).toMatchObject({
    error: expect.stringContaining('git remote set-url origin https://github.com/ada/store.git,'),
  });
  remove();
  // Without the folder, the additional entry in PATH leads nowhere, and the real `gh` is found
  // again.
  await rm(programs, { recursive: true });
});

it('if a repository session has lost access to GitHub, pull requests are read with the GitHub CLI', async () => {
  await change('new');
  const number = numberOf(await create());
  // The session below reads this variable when it throws, so changing it later changes the
  // failure.
  let code: RepositoryFailureCode = 'ACCESS_DENIED';
  const session = {
    repository: 'ada/shop',
    close: async () => {},
    viewPullRequest: async () => {
      throw new RepositoryFailure(code, 'The provider is unavailable.');
    },
  } as unknown as RepositoryClient;
  const open = vi.fn(async (): Promise<RepositoryClient | null> => session);
  const remove = setRepositoryApplicationResolver(open);
  // The first read gets the failing session, and its second try gets none, which leaves `gh`.
  // Further calls return the session again.
  open.mockResolvedValueOnce(session).mockResolvedValueOnce(null);
  const read = () => pullRequests.readMergeState(folder, { number, branch, baseBranch: 'main' });
  expect(await read()).toMatchObject({ success: true, pr: { number } });
  // Being rate limited doesn't make a session outdated, so the error reaches the user and `gh`
  // isn't tried.
  code = 'RATE_LIMITED';
  expect(await read()).toMatchObject({
    error: expect.stringContaining('is limiting your requests'),
  });
  remove();
});

it('creating a pull request reports a base or a repository that is missing on GitHub', async () => {
  // Creates the branch locally and doesn't push it.
  await git('branch', 'gone');
  await change('new');
  expect(await create({ baseBranch: 'gone' })).toMatchObject({
    error: expect.stringContaining(
      'The base branch gone is not on GitHub. To push it, run git push origin gone',
    ),
  });
  // The new file is still untracked, which proves that nothing was committed.
  expect(await git('status', '--porcelain')).toBe(`?? ${branch}.txt`);
  expect(await github.read('ada/shop', 'branch', '--list', branch)).toBe('');
  // Copies the entries before they are cleared, because the last line of this test puts them back
  // for the next one.
  const repositories = [...github.repositories];
  github.repositories.clear();
  expect(await create()).toMatchObject({
    error: expect.stringContaining(
      'The repository ada/shop was not found, or you have no access to it.',
    ),
  });
  expect(await git('status', '--porcelain')).toBe(`?? ${branch}.txt`);
  for (const [name, repository] of repositories) github.repositories.set(name, repository);
});

it('a chat continues after a merge even if a submodule has uncommitted changes of the user', async () => {
  const library = join(folder, 'lib');
  // By default, git refuses to clone a submodule from a local path, which is what `pathOf`
  // supplies.
  const add = ['-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add'];
  await git(...add, github.pathOf('ada/shop'), 'lib');
  await git('commit', '-qm', 'Library');
  const findStart = await mergeInto('main');
  await writeFile(join(library, 'half.txt'), 'half done');
  // Continuing could lose the uncommitted file in the submodule, so the lookup refuses at first.
  await expect(findStart()).rejects.toThrow('has local changes');
  // Once the changes are recorded as the user's, the same file no longer stops the chat.
  await recordUserChangesInCopiedSubmodule(library, library);
  expect(await findStart()).toMatchObject({ baseBranch: 'main' });
});
