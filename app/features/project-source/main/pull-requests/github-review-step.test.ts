/*
 * Runs a code review against a simulated GitHub, from opening a pull request to merging it,
 * through the same named operations that a hosted chat sends. The tests share one project, one
 * chat worktree and one branch, and they build on each other: the first opens PR #1, the second
 * pushes more commits to its branch, and the third merges it. They must therefore run in this
 * order. A refused operation still gives an answer, so refusals are checked as values with an
 * `error` text.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it as test, vi } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { type GitHub, isGhInstalled } from '../../../../../tests/github/github';
import { type HostAnswer, startChatWithSimulatedCloud } from '../host-actions/hosted-chat-fixture';
import { commitFile } from '../project-fixture';
import { createGitHubProject } from './github/github-project-fixture';
import { createPullRequestService } from './pull-requests';

const it = test.runIf(isGhInstalled);

let github: GitHub;
let project: string;
/** The worktree of the chat. */
let folder: string;
let branch: string;
let run: (operationName: string, payload?: object) => Promise<HostAnswer>;
/**
 * Pushes with plain git, outside the app, so that a test decides when GitHub gets the commits.
 */
const push = () => runGit(['push', '-q', 'origin', branch], folder);
const head = () => runGit(['rev-parse', 'HEAD'], folder);

beforeAll(async () => {
  // Some users force colors in all programs. `gh` then adds color codes even to JSON.
  vi.stubEnv('CLICOLOR_FORCE', '1');
  afterAll(() => vi.unstubAllEnvs());
  const opened = await createGitHubProject(afterAll);
  ({ github, folder: project } = opened);
  const hosts = { vostrel: opened.pullRequests, github: opened.pullRequests };
  ({ run } = startChatWithSimulatedCloud(project, { stored: {} }, createPullRequestService(hosts)));
  const { git } = await run('project.ensure_coding_worktree');
  [folder, branch] = [git.resolved_project_path, git.branch];
  // The path of the worktree is known only after `project.ensure_coding_worktree` has created it,
  // so it can't be passed to the fixture earlier.
  opened.trusted.push(folder);
});

const bound = { sourceStorageProvider: 'github', authorizedRepository: 'ada/shop' };
/**
 * `payload` is spread last, so a test can override the defaults, for example `branch`.
 */
const step = (action: string, payload = {}) =>
  run('github.pr.post_code', { ...bound, action, branch, number: 1, ...payload });
const refusal = (text: string) => ({ error: expect.stringContaining(text) });

it('a code review keeps its findings in a single comment on GitHub', async () => {
  await commitFile(folder, 'work.txt', 'work');
  const first = await head();
  // The commit exists only in the worktree so far. The branch on `origin` has no matching head, so
  // the step refuses.
  expect(await step('open')).toMatchObject(refusal('Commit and push all branch changes'));
  await push();
  expect(await step('open')).toMatchObject({ number: 1, sha: first, reused: false });

  const record = (findings: string[], payload = {}) =>
    step('record_findings', { findings, reviewedSha: first, ...payload });
  // With no findings and no earlier comment, nothing is written to GitHub.
  expect(await record([])).toMatchObject({ skipped: true });
  expect(await record(['A name is wrong.'])).toMatchObject({ recorded: true, updated: false });
  // This text is too long for a comment on GitHub, so it must be shortened.
  expect(await record(['語'.repeat(60_000)])).toMatchObject({ recorded: true, updated: true });
  // `comments` is read again further down, after another update. This relies on the simulated
  // GitHub changing this same array.
  const [{ comments = [] } = {}] = github.pullRequests;
  expect(comments).toHaveLength(1);
  const [{ body = '' } = {}] = comments;
  // The finding has 60,000 characters of 3 bytes each, so 180,000 bytes in UTF-8. The upper limit
  // proves that it was cut, and the lower one that not much more was cut than necessary.
  expect(Buffer.byteLength(JSON.stringify({ body }))).toBeGreaterThan(65_000);
  expect(Buffer.byteLength(JSON.stringify({ body }))).toBeLessThanOrEqual(65_536);
  expect(await step('read_findings')).toMatchObject({ sha: first, findings: body });

  // An uncommitted file is enough for a refusal, although the local and the remote head are still
  // equal.
  await writeFile(join(folder, 'mended.txt'), '');
  expect(await step('sync')).toMatchObject(refusal('Commit and push all branch changes'));
  await commitFile(folder, 'mended.txt', 'mended');
  const second = await head();
  await push();
  expect(await step('sync', { previousSha: first })).toMatchObject({ number: 1, sha: second });
  // The previous commit is the current head here, so no new commit has arrived since then.
  expect(await step('sync', { previousSha: second })).toMatchObject(refusal('not been pushed'));
  // Without `previousSha`, the reviewed commit must still be the head of the pull request, but
  // that is now `second`.
  expect(await record(['Late.'])).toMatchObject(refusal('The PR head changed'));
  // Late recording needs at least one finding, so the empty list is refused even though the
  // commits fit.
  expect(await record([], { previousSha: first })).toMatchObject(refusal('earlier reviewed'));
  expect(await record(['Late.'], { previousSha: first })).toMatchObject({ updated: true });
  expect(comments[0]?.body).toContain(`Remote branch when recorded: ${second}`);

  expect(await step('read_findings', { baseBranch: 'next' })).toMatchObject(
    refusal('no longer matches'),
  );
  // The checkout is compared with the requested branch before the pull request is read, so this
  // error comes first.
  expect(await step('read_findings', { branch: 'other' })).toMatchObject(
    refusal('not the conversation feature branch'),
  );
});

it('pushes and code reviews use the sign-in of `gh` if git has no password', async () => {
  const helper = 'credential.https://github.com.helper';
  // Takes away the credential helper that git used until now. The steps below work only if the app
  // supplies the sign-in itself.
  await runGit(['config', '--global', '--unset-all', helper], folder);
  expect(await step('read_findings')).toMatchObject({ sha: await head() });
  await commitFile(folder, 'saved.txt', 'saved');
  const recovery = { ...bound, postCodeAction: true, expectedBranch: branch };
  expect(await run('git.push', recovery)).toMatchObject({ status: { localHeadSha: await head() } });
  expect(await github.read('ada/shop', 'rev-parse', branch)).toBe(await head());
  // Changes the same file again, so that there is a new commit for the second way to push.
  await commitFile(folder, 'saved.txt', 'again');
  expect(await run('git.action', { operation: 'push' })).toMatchObject({ success: true });
  expect(await github.read('ada/shop', 'rev-parse', branch)).toBe(await head());
});

it('merging a pull request on GitHub updates the project folder, and the chat continues from the merged state', async () => {
  const merge = { ...bound, number: 1, method: 'squash' };
  expect(await run('github.pr.merge', merge)).toMatchObject({ message: 'Merged PR #1.' });
  // This reads the project folder, not the worktree. The file was committed only in the worktree,
  // so it can get here only through the merge.
  expect(await readFile(join(project, 'work.txt'), 'utf8')).toBe('work');
  const { git } = await run('project.ensure_coding_worktree');
  expect(git).toMatchObject({ mode: 'worktree', base_branch: 'main' });
  expect(git.branch).not.toBe(branch);
  const start = await runGit(['rev-parse', 'HEAD'], git.resolved_project_path);
  // A squash merge creates a new commit that the old branch doesn't contain. Equal commits
  // therefore show that the new branch starts at the merged `main`.
  expect(start).toBe(await github.read('ada/shop', 'rev-parse', 'main'));
});
