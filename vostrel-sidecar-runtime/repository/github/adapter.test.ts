/*
 * Exercises the adapter from end to end: real git commits are pushed from a working folder into a
 * simulated GitHub, and the adapter then talks to that simulation over fetch. The simulation and
 * the folder are set up once and shared by the tests in order, while the adapter is rebuilt before
 * each one. Tests provoke trouble through the simulation's request hooks, policy, checks and
 * repository fields. A test that changes these has to put them back, because the next one runs on
 * the same repository.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { runGit } from '../../../base/node/git/run-git-fixture';
import { GitHub, type Repository, type User } from '../../../tests/github/github';
import { GitHubRepositoryAdapter } from './adapter';
import { GitHubRepositoryHttp } from './http';
import { GitHubRepositoryPolicy } from './merge-policy';

const REPOSITORY = 'ada/shop';
const TOKEN = 'ghu_ofAda';
const FINDINGS = '<!-- vostrel-post-code-findings:v1 -->';

let github: GitHub;
let work: string;
let adapter: GitHubRepositoryAdapter;
/**
 * Reads `work` when it is called, so it can be defined before beforeAll has assigned the folder.
 */
const git = (...args: string[]) => runGit(args, work);

beforeAll(async () => {
  github = await GitHub.start();
  for (const [name, value] of Object.entries(github.settings)) vi.stubEnv(name, value);
  github.tokens.set(TOKEN, { user: github.users[0] as User, isApps: true });
  await github.createRepository(REPOSITORY);
  work = join(github.folder, 'work');
  await mkdir(work);
  await git('init', '--quiet', '--initial-branch=main');
  // The other branches are checked out from main, so main needs a commit before the first of them
  // can be created.
  await pushBranch('main', 'first');
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await github.stop();
});

beforeEach(() => {
  // Disarms a hook from loseAnswer that never met its request, which would otherwise spoil an
  // answer in the next test.
  github.afterRequest = () => undefined;
  const repository = github.repositories.get(REPOSITORY);
  const http = new GitHubRepositoryHttp(
    {
      fullName: REPOSITORY,
      repositoryId: String(repository?.id),
      providerLogin: 'ada',
      // The token belongs to the user whose comments appear under the login "ada". The login above
      // has to match it, because writeFindings compares it with the author of the comment to be
      // replaced.
      credential: async () => TOKEN,
      signal: new AbortController().signal,
    },
    (url, request) => fetch(url, request),
  );
  adapter = new GitHubRepositoryAdapter(http, new GitHubRepositoryPolicy(http));
});

/**
 * Commits one file named after the branch, pushes it and returns the commit id. Except for main,
 * `-B` starts the branch anew from the local main, so a second call with the same name replaces
 * the earlier commit instead of adding to it. That is why the push needs `--force`. Merges on the
 * simulated GitHub don't move the local main, so each branch starts from the first commit.
 */
async function pushBranch(name: string, text: string): Promise<string> {
  if (name !== 'main') await git('checkout', '--quiet', '-B', name, 'main');
  await writeFile(join(work, `${name}.txt`), text);
  await git('add', '--all');
  // Passing the identity with the command lets the commit work on a machine that has no git user
  // configured.
  const author = ['-c', 'user.name=Ada', '-c', 'user.email=ada@example.com'];
  await git(...author, 'commit', '--quiet', '--message', text);
  await git('push', '--quiet', '--force', github.pathOf(REPOSITORY), name);
  return git('rev-parse', 'HEAD');
}

/**
 * Pushes a branch and opens a pull request for it. The name also serves as file name, file text
 * and title, so "notes" yields a file notes.txt whose patch contains "+notes". The input and the
 * commit are returned too, so that a test can repeat the request or name the expected head.
 */
async function propose(head: string) {
  const commit = await pushBranch(head, head);
  const input = { head, base: 'main', title: head, body: '' };
  const { data } = await adapter.createPullRequest(input);
  return { ...data, input, commit };
}

/** Simulates a lost response: GitHub carries out the next matching request, but the caller gets an error. */
function loseAnswer(lost: RegExp): void {
  github.afterRequest = (request) => {
    // Other requests get their usual answer and leave the hook armed, so the reads that precede a
    // change don't use it up.
    if (!lost.test(request)) return undefined;
    // Disarmed before answering, so the requests with which the adapter then checks the outcome
    // get true answers.
    github.afterRequest = () => undefined;
    return new Response(null, { status: 502 });
  };
}

const countOf = (request: string) => github.requests.filter((one) => one === request).length;

it('the GitHub adapter creates, reads, changes, comments on and merges a pull request', async () => {
  const { pr_number, input, commit } = await propose('notes');
  // The same branches already have an open pull request, so the second call finds that one instead
  // of opening another.
  expect((await adapter.createPullRequest(input)).data).toMatchObject({ disposition: 'reused' });
  // The open pull request isn't a draft. The adapter reports the difference and leaves the pull
  // request as it is.
  await expect(adapter.createPullRequest({ ...input, draft: true })).rejects.toThrow('draft state');
  const { data: listed } = await adapter.listPullRequests({ head: 'notes' });
  expect(listed.pull_requests).toMatchObject([{ pr_number, head_sha: commit, state: 'open' }]);

  await adapter.updatePullRequest({ pr_number, title: 'Keep notes' });
  await adapter.setPullRequestDraft({ pr_number, draft: true });
  // A function, because the same merge is tried three times: while the pull request is a draft,
  // when it is ready, and after it has been merged.
  const merge = () => adapter.mergePullRequest({ pr_number, expected_head: commit });
  await expect(merge()).rejects.toMatchObject({ detail: { reason: 'draft' } });
  await adapter.setPullRequestDraft({ pr_number, draft: false });
  await adapter.commentPullRequest({ pr_number, body: 'Good.' });
  const read = { pr_number, include_comments: true };
  expect((await adapter.getPullRequest(read)).data).toMatchObject({
    pull_request: { title: 'Keep notes', metadata: { mergeable: 'mergeable' } },
    comments: [{ body: 'Good.', author: 'ada' }],
  });
  expect((await adapter.readFiles(pr_number)).items).toMatchObject([{ filename: 'notes.txt' }]);
  expect(await adapter.getPullRequestChanges({ pr_number, format: 'patch' })).toMatchObject({
    data: { patch: expect.stringContaining('+notes') },
    truncated: false,
  });

  // The check is optional, so it shows up in the overall CI state without being a condition for
  // the merge.
  github.checks.push({ name: 'test', conclusion: 'SUCCESS', isRequired: false });
  const { data } = await merge();
  github.checks.length = 0;
  expect(data).toMatchObject({ state: 'merged', ci: { overall: { state: 'passed' } } });
  // Compares with the branch in the simulated repository itself, so the reported merge commit must
  // really be the tip of main.
  expect(await github.read(REPOSITORY, 'rev-parse', 'main')).toBe(data.merge_commit_sha);
  await expect(merge()).rejects.toMatchObject({ detail: { reason: 'closed' } });
});

it("the GitHub adapter merges into a branch whose classic protection doesn't require reviews", async () => {
  const repository = github.repositories.get(REPOSITORY) as Repository;
  Object.assign(repository, { visibility: 'public' });
  github.protectedBranches.set('main', ['test']);
  // Marked as required to agree with the protection rule above. A name that the branch requires,
  // but that no required check reports, would count as missing and keep the state pending.
  github.checks.push({ name: 'test', conclusion: 'SUCCESS', isRequired: true });
  // Registered before the first assertion, so the shared settings are restored even if the test
  // fails.
  onTestFinished(() => {
    Object.assign(repository, { visibility: 'private' });
    github.protectedBranches.clear();
    github.checks.length = 0;
  });
  const { pr_number, commit } = await propose('checked');
  const { data } = await adapter.mergePullRequest({ pr_number, expected_head: commit });
  expect(data).toMatchObject({ state: 'merged' });
});

it('if the response to a change is lost, the GitHub adapter checks whether the change has taken effect', async () => {
  loseAnswer(/^POST .*\/pulls$/);
  const { pr_number, disposition, commit } = await propose('lost');
  // The pull request was created although the answer was lost. The adapter finds it by its
  // branches and therefore reports it as reused, not as created.
  expect(disposition).toBe('reused');
  loseAnswer(/^PATCH/);
  expect((await adapter.updatePullRequest({ pr_number, title: 'New' })).data.title).toBe('New');
  loseAnswer(/comments$/);
  const comment = adapter.commentPullRequest({ pr_number, body: 'Good.' });
  // The new comment's id was in the lost answer, so the adapter can't look the comment up and has
  // to report that the outcome is unknown.
  await expect(comment).rejects.toMatchObject({ code: 'OUTCOME_UNKNOWN' });
  loseAnswer(/merge$/);
  const merged = await adapter.mergePullRequest({ pr_number, expected_head: commit });
  expect(merged.data.state).toBe('merged');
  // The merge was confirmed by reading the pull request, not by sending the request a second time.
  expect(countOf(`PUT /repos/${REPOSITORY}/pulls/${pr_number}/merge`)).toBe(1);
});

it('mergePullRequest throws an error if the head has changed or if GitHub refuses the merge', async () => {
  const { pr_number, commit } = await propose('moving');
  // The new commit replaces the one that the pull request was opened with, so `commit` is no
  // longer its head.
  const moved = await pushBranch('moving', 'moved');
  const merge = (expected_head: string) => adapter.mergePullRequest({ pr_number, expected_head });
  await expect(merge(commit)).rejects.toMatchObject({
    code: 'HEAD_CHANGED',
    detail: { observed_head: moved },
  });
  // Simulates a new commit that arrives just before the merge, after the pull request was checked.
  github.onRequest = async (request) => {
    if (!request.startsWith('PUT')) return undefined;
    // Disarmed at once, so that a further PUT wouldn't push another commit.
    github.onRequest = () => undefined;
    await pushBranch('moving', 'again');
    return undefined;
  };
  await expect(merge(moved)).rejects.toMatchObject({
    code: 'HEAD_CHANGED',
    detail: { outcome: 'not_started' },
  });
  // A 405 is a definite refusal, so the error can say that the merge hasn't started instead of
  // calling the outcome unknown.
  github.onRequest = (request) =>
    request.startsWith('PUT') ? Response.json({ message: 'No' }, { status: 405 }) : undefined;
  // The hook above left the working folder on its new commit, so HEAD is the current head of the
  // pull request and the head comparison passes.
  await expect(merge(await git('rev-parse', 'HEAD'))).rejects.toMatchObject({
    code: 'MERGE_BLOCKED',
    detail: { reason: 'provider_rejected', outcome: 'not_started' },
  });
  // beforeEach resets only `afterRequest`, so without this line the PUT requests of later tests
  // would be refused too.
  github.onRequest = () => undefined;
});

it.each<[sentence: string, hinder: () => unknown]>([
  ['branch is behind the base branch', () => Object.assign(github.policy, { state: 'BEHIND' })],
  ['does not allow squash merges', () => Object.assign(github.policy, { allowsSquash: false })],
  [
    'Required checks have failed',
    () => {
      github.policy.state = 'BLOCKED';
      github.checks.push({ name: 'test', conclusion: 'FAILURE', isRequired: true });
    },
  ],
])('mergePullRequest explains why a pull request can’t be merged: %s', async (sentence, hinder) => {
  const { pr_number, commit } = await propose('blocked');
  // A copy, because the obstacles change the policy object in place. They are set up after the
  // pull request is opened, so they affect the merge alone.
  const usual = { ...github.policy };
  hinder();
  const merging = adapter.mergePullRequest({ pr_number, expected_head: commit });
  await expect(merging).rejects.toThrow(sentence);
  Object.assign(github.policy, usual);
  github.checks.length = 0;
});

it('the GitHub adapter refuses to edit a pull request after the repository was renamed on GitHub', async () => {
  const { pr_number } = await propose('renamed');
  const repository = github.repositories.get(REPOSITORY);
  // The repository keeps its id, so the rename shows only in its name.
  if (repository) repository.full_name = 'ada/store';
  const before = github.requests.length;
  const edit = adapter.updatePullRequest({ pr_number, title: 'New' });
  await expect(edit).rejects.toMatchObject({ code: 'REMOTE_MISMATCH' });
  // The identity lookup is the one request sent, so the edit never reached GitHub.
  expect(github.requests.slice(before)).toEqual([`GET /repos/${REPOSITORY}`]);
  if (repository) repository.full_name = REPOSITORY;
});

it("writeFindings creates or updates the comment with the code review's findings, but no other comment", async () => {
  const { pr_number } = await propose('findings');
  await expect(adapter.writeFindings(pr_number, 'Other')).rejects.toThrow('system findings');
  const written = (await adapter.writeFindings(pr_number, FINDINGS)) as { id: number };
  // The Cyrillic letter takes two bytes in UTF-8, so this text has about 110,000 bytes and must be
  // shortened. Passing the id replaces the first comment, which is why one comment remains.
  await adapter.writeFindings(pr_number, `${FINDINGS}\n${'ж'.repeat(55_000)}`, written.id);
  const { comments } = github.pullRequests.at(-1) ?? {};
  expect(comments).toHaveLength(1);
  const length = Buffer.byteLength(JSON.stringify({ body: comments?.[0]?.body }));
  // The lower bound makes sure that the text is cut close to the limit and not far below it.
  expect(length).toBeGreaterThan(65_500);
  expect(length).toBeLessThanOrEqual(65_536);
  const { data } = await adapter.commentPullRequest({ pr_number, body: 'Mine' });
  // This comment has the right author but doesn't contain findings, so it's the text that rules
  // out replacing it.
  const foreign = adapter.writeFindings(pr_number, FINDINGS, data.comment.comment_id);
  await expect(foreign).rejects.toMatchObject({ code: 'ACCESS_DENIED' });
});
