/*
 * Runs the pull request service against a running test server and a Git checkout that the tests
 * share. Before a test, a fresh branch is cut from the server's master; the test then changes
 * files, commits or pushes, calls the service and compares the answer with what Git and the server
 * report. A queue of faults is consumed by token requests, so a test can break one chosen request
 * of an operation. Server, checkout and Git config outlive a test, so hooks, stray files and
 * changed settings have to be undone by the test that made them.
 */
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import {
  createHostedTestProject,
  type HostedProject,
} from '../../../../../local/cloud/git-host/git-host-fixture';
import type { Fault } from '../../../../../local/cloud/injected-faults';
import {
  startTestService,
  type TestCaller,
  type TestService,
} from '../../../../../local/cloud/test-service';
import type { PullRequestInfo } from '../../contract/pull-requests';
import { connectCheckoutToVostrelGit } from '../custody/managed-checkout-fixture';
import { runGitActionForProject } from '../workspace/actions/run-git-action';
import { GitContextService } from '../workspace/observation/git-context-service';
import type {
  PullRequestService,
  PullRequestToCreate,
} from '../workspace/observation/pull-requests';
import type { PullRequestDraftServices } from './commit-for-pr';
import { createVostrelGitPullRequestService } from './managed-pull-requests';

let service: TestService;
let owner: TestCaller;
let project: HostedProject;
let git: HostedProject['git'];
/** The simulated faults, one for each of the next requests. Undefined for a request that succeeds. */
let faults: (Partial<Fault> | undefined)[] = [];
/**
 * The branch of the current test. Helpers read it when they are called, so a test that switches to
 * another branch must assign the new name here before it uses them.
 */
let branch: string;
/**
 * Makes branch names unique, because the server keeps the branches and pull requests of earlier
 * tests.
 */
let count = 0;

beforeAll(async () => {
  service = await startTestService();
  owner = await service.signIn('host');
  project = await createHostedTestProject(owner, 'shop');
  ({ git } = project);
  await connectCheckoutToVostrelGit(project);
  // Tests a default branch that isn't called main.
  await git('checkout', '--quiet', '-b', 'master');
  await project.commit('a.txt', 'first');
  await git('push', '--quiet', 'origin', 'master');
});
// Leaves the checkout on a new branch that starts at the server's current master, whatever the
// previous test had checked out or merged.
beforeEach(async () => {
  faults = [];
  count += 1;
  branch = `change-${count}`;
  await git('fetch', '--quiet');
  // Without --no-track, Git could set origin/master as the upstream of the new branch, and the
  // branch would no longer look like one that was never pushed.
  await git('checkout', '--quiet', '--no-track', '-b', branch, 'origin/master');
  // Discards commits that an earlier test left on the local master. This has to come after the
  // checkout above, because Git refuses to force-update a branch that is checked out.
  await git('branch', '--quiet', '--force', 'master', 'origin/master');
});
afterAll(async () => {
  await project.remove();
  await service.close();
});

const drafted = { title: 'A change', body: 'For the shop.' };
/**
 * Replaces the text generation with fixed answers. The pull request draft is a mock, so that a
 * test can swap in another text, or a side effect, for a single call.
 */
const writing: PullRequestDraftServices = {
  getAllowedProjectRoots: () => [project.work],
  generateCommitDraft: async () => ({ message: 'Drafted' }),
  generatePullRequestDraft: vi.fn(async () => drafted),
};

const optionsOf = ({ address }: TestService) => ({
  apiBaseUrl: address,
  writing,
  // The checkout is connected once in beforeAll, so an attempt to connect it again surfaces as an
  // error.
  async connect(): Promise<never> {
    throw new Error('The checkout is ready.');
  },
  // The service asks for a token before its requests, which makes this the place to arm a fault
  // for the request that follows. One queue entry is taken per token, and an empty queue means no
  // fault. The fault applies once, and to the pull request path unless the entry overrides these
  // defaults.
  async getAccessToken() {
    const fault = faults.shift();
    const place = { path: '/forge/pull-requests', times: 1 };
    if (fault) await owner.json('POST', '/test/faults', { ...place, ...fault });
    return owner.token;
  },
});

/**
 * Opens a pull request by asking the server directly, so that tests of lookup and merge don't
 * depend on the service's own create method. The default file is named after the branch, which
 * keeps pull requests of different tests from conflicting.
 */
async function propose(file = `${branch}.txt`, text = 'new'): Promise<number> {
  await project.commit(file, text);
  await git('push', '--quiet', 'origin', branch);
  const request = { action: 'create', head: branch, base: 'master', title: 'Change', body: '' };
  return (await project.ask(owner, request)).body.number;
}

/**
 * Asks the server for the commit of master instead of reading origin/master, which may be out of
 * date locally. The output is the commit id, a tab and the ref name, so the part before the tab is
 * the id.
 */
const trunk = async () => (await git('ls-remote', 'origin', 'refs/heads/master')).split('\t')[0];

describe('pull requests on Vostrel Git', () => {
  let pullRequests: PullRequestService;
  beforeAll(() => {
    pullRequests = createVostrelGitPullRequestService(optionsOf(service));
  });
  // Passes the current value of the shared branch variable, not the branch that is checked out.
  // The two can differ, which the first test uses to provoke an error.
  const lookUp = (baseBranch: string | null = 'master') =>
    pullRequests.lookUp(project.work, { branch, baseBranch });
  const merge = (number: number) => pullRequests.merge(project.work, { number, method: 'squash' });

  it('can be found by their branch, and are merged if the user has seen all their commits', async () => {
    expect(await lookUp()).toMatchObject({ success: true, pr: null, observation: 'none' });
    const number = await propose();
    expect(await lookUp()).toMatchObject({ pr: { number, state: 'OPEN', baseBranch: 'master' } });
    const request = { number, branch, baseBranch: 'master' };
    const state = await pullRequests.readMergeState(project.work, request);
    expect(state).toMatchObject({ canMerge: true, reason: null });
    // Forty times the letter a is a well-formed commit id that isn't the head of the pull request,
    // so the merge is refused as if commits had arrived after the user looked.
    const old = { number, method: 'squash' as const, expectedHead: 'a'.repeat(40) };
    expect(await pullRequests.merge(project.work, old)).toMatchObject({
      error: expect.stringContaining('has new commits. Review them'),
    });

    expect(await merge(number)).toMatchObject({ success: true, pr: { state: 'MERGED' } });
    await git('fetch', '--quiet');
    expect(await git('show', `origin/master:${branch}.txt`)).toBe('new');
    // Merging again is answered with a message, not with a failure, so a repeated click does no
    // harm.
    expect(await merge(number)).toMatchObject({ message: `PR #${number} was already merged.` });
    expect(await lookUp()).toMatchObject({ pr: { number, state: 'MERGED' } });
    // The variable still names the old branch while master is checked out, so the lookup must
    // reject instead of answering for the wrong branch.
    await git('checkout', '--quiet', 'master');
    await expect(lookUp()).rejects.toThrow('The checked-out branch changed.');
  });

  it('are reported as merged if the connection is lost right after the server has merged them', async () => {
    const number = await propose();
    // The two undefined entries let the first two requests pass, and the third one, the merge,
    // loses its response. The service has to find out by itself that the merge took place.
    faults = [undefined, undefined, { kind: 'drop-after' }];
    expect(await merge(number)).toMatchObject({ success: true, message: `Merged PR #${number}.` });
    // Here the connection is lost before the server acts. The result must be a failure, and the
    // unchanged trunk below proves that nothing was merged.
    faults = [undefined, undefined, { kind: 'drop-before' }];
    const other = await git('checkout', '-b', `${branch}-2`).then(() => {
      // Must be assigned before propose is called, because the default file name and the pushed
      // branch are both taken from this variable.
      branch = `${branch}-2`;
      return propose();
    });
    const before = await trunk();
    expect(await merge(other)).toMatchObject({ success: false });
    expect(await trunk()).toBe(before);
  });

  // Both sides change a.txt after the point where they parted, which gives a real conflict on the
  // server. The branch name in the other text makes that commit differ from whatever a.txt
  // contained before.
  it("can't be merged if they have conflicts, and the error says so", async () => {
    const number = await propose('a.txt', 'mine');
    await git('checkout', '--quiet', '-B', 'master', 'origin/master');
    await project.commit('a.txt', `theirs ${branch}`);
    await git('push', '--quiet', 'origin', 'master');
    const before = await trunk();
    // The same sentence must come from the check before a merge and from the merge itself. It
    // names master although the request below passes null as the base, because the base is read
    // from the pull request.
    const refusal = `This PR conflicts with master. Merge master into ${branch} first.`;
    const state = await pullRequests.readMergeState(project.work, {
      number,
      branch,
      baseBranch: null,
    });
    expect(state).toMatchObject({ canMerge: false, reason: refusal });
    expect(await merge(number)).toEqual({ success: false, error: refusal });
    expect(await trunk()).toBe(before);
  });

  it("are not found for a repository that Vostrel Git doesn't host", async () => {
    await git('config', 'vostrel.managed', 'false');
    expect(await lookUp()).toMatchObject({ success: true, observation: 'none' });
    expect(await merge(1)).toMatchObject({ success: false });
    await git('config', 'vostrel.managed', 'true');
    // The prefix ab doesn't fit the project id, whose first two characters after proj_ are cd.
    // Such a name has to raise an error, whereas an unmanaged repository above simply has no pull
    // requests.
    await git('config', 'vostrel.repository', 'ab/proj_cd0123456789');
    await expect(lookUp()).rejects.toThrow('identity is invalid');
    // Restores the valid name for the tests that follow. With the id proj_0123456789ab, slice(5,
    // 7) gives 01, and the name becomes 01/proj_0123456789ab.
    await git('config', 'vostrel.repository', `${project.id.slice(5, 7)}/${project.id}`);
  });
});

/**
 * Unwraps a successful result. If there is no pull request, the whole result goes into the error,
 * so the test output shows the reason that the service gave.
 */
const pr = (
  created: Awaited<ReturnType<PullRequestService['create']>> | undefined,
): PullRequestInfo => {
  if (created?.success && created.pr) return created.pr;
  throw new Error(`None was created: ${JSON.stringify(created)}`);
};

describe('creating a pull request on Vostrel Git', () => {
  // Builds a new service for each call, so a second call can't rely on anything that an earlier
  // service object remembered. The defaults describe a plain request, and a test passes just the
  // options that it is about.
  const open = (change: Partial<PullRequestToCreate> = {}) =>
    createVostrelGitPullRequestService(optionsOf(service)).create(project.work, {
      commitMessage: null,
      branch,
      baseBranch: 'master',
      projectId: null,
      allowCreateAfterClosed: false,
      conversationId: null,
      conversationTitle: null,
      latestUserText: null,
      model_selection: null,
      ...change,
    });

  it('fails if there are uncommitted changes and the caller requires that everything is already pushed', async () => {
    const before = await git('rev-parse', 'HEAD');
    await writeFile(join(project.work, `${branch}.txt`), 'new');
    expect(await open({ requireAlreadyPushed: true })).toMatchObject({
      error: 'Commit and push this branch before opening the PR.',
    });
    expect(await git('rev-parse', 'HEAD')).toBe(before);
    // Untracked files survive a checkout, so without this the file would turn up in the next test.
    await git('clean', '-fdq');
  });

  it('commits and pushes the changes, and updates an open pull request', async () => {
    await writeFile(join(project.work, `${branch}.txt`), 'new');
    const created = await open();
    expect(created).toMatchObject({ existing: false, pr: { title: 'A change', state: 'OPEN' } });
    // The subject comes from generateCommitDraft, which shows that the service made this commit
    // itself.
    expect(await git('log', '-1', '--format=%s')).toBe('Drafted');
    await writeFile(join(project.work, `${branch}.txt`), 'newer');
    vi.mocked(writing.generatePullRequestDraft).mockResolvedValueOnce({ title: 'B', body: 'C' });
    // The argument of toMatchObject is evaluated after open has finished, so HEAD is already the
    // commit that the second call created from the changed file.
    expect(await open()).toMatchObject({
      existing: true,
      metadataUpdated: true,
      pr: { title: 'B', headSha: await git('rev-parse', 'HEAD') },
    });
  });

  it('overwrites the pushed version of an amended commit, but never the commits of other people', async () => {
    await project.commit(`${branch}.txt`, 'new');
    const { number } = pr(await open());
    // Amending replaces the pushed commit, so the remote branch is no longer an ancestor of the
    // local one and a plain push would be refused. Overwriting is fine here because the replaced
    // commit is the user's own.
    await git('commit', '--quiet', '--amend', '--message', 'Better words');
    const amended = await git('rev-parse', 'HEAD');
    expect(pr(await open())).toMatchObject({ number, headSha: amended });

    // Creates a child of HEAD without moving the local branch, and then pushes it. To this
    // checkout, it looks like a commit that somebody else has added to the remote branch.
    const theirs = await git('commit-tree', 'HEAD^{tree}', '-p', 'HEAD', '-m', 'Theirs');
    await git('push', '--quiet', 'origin', `${theirs}:refs/heads/${branch}`);
    await git('commit', '--quiet', '--amend', '--message', 'Still better words');
    expect(await open()).toEqual({
      success: false,
      error: `The remote has newer commits on ${branch}. Ask the agent to pull them, then try again.`,
    });
    expect(await git('ls-remote', 'origin', `refs/heads/${branch}`)).toContain(theirs);

    // Once the local branch contains the foreign commit, a push just adds to the remote branch and
    // is allowed again.
    await git('reset', '--quiet', '--hard', theirs);
    await project.commit('own.txt', 'own');
    const ours = await git('rev-parse', 'HEAD');
    expect(pr(await open())).toMatchObject({ number, headSha: ours });
    // The remote tip is now a commit that was pushed from this checkout, but its history contains
    // the foreign one, which the local branch lacks again. Knowing the tip isn't enough:
    // overwriting it would still lose somebody else's work.
    await git('reset', '--quiet', '--hard', amended);
    await project.commit('other.txt', 'other');
    expect(await open()).toMatchObject({
      error: expect.stringContaining('The remote has newer commits on'),
    });
    expect(await git('ls-remote', 'origin', `refs/heads/${branch}`)).toContain(ours);
  });

  it('keeps a title and a description that the user has edited', async () => {
    await project.commit(`${branch}.txt`, 'new');
    const number = pr(await open()).number;
    // Edits the title on the server, past the service, as a user would do on the web page.
    const edit = { action: 'edit', number, title: 'My title' };
    await project.ask(owner, edit);
    vi.mocked(writing.generatePullRequestDraft).mockResolvedValueOnce({ title: 'B', body: 'C' });
    // The title was edited and stays, while the description is still the drafted one and may be
    // replaced. That is why metadataUpdated is true although the title B was not used.
    expect(await open()).toMatchObject({ metadataUpdated: true, pr: { title: 'My title' } });
    await project.ask(owner, { action: 'edit', number, body: 'My words' });
    // With both texts edited, nothing is left to update, and the request to the server below
    // confirms that both survived.
    expect(await open()).toMatchObject({ metadataUpdated: false });
    const { body } = await project.ask(owner, { action: 'get', number });
    expect(body).toMatchObject({ title: 'My title', body: 'My words' });
  });

  it('updates an open pull request even if the branch no longer differs from its base', async () => {
    await project.commit(`${branch}.txt`, 'new');
    const { number } = pr(await open());
    // After the revert, the files equal those of the base, although the branch has two commits
    // more. The new head must still reach the open pull request.
    await git('revert', '--no-edit', 'HEAD');
    const headSha = await git('rev-parse', 'HEAD');
    expect(await open()).toMatchObject({ metadataUpdated: false, pr: { number, headSha } });
  });

  it('fails if an agent changes files while the text is being written', async () => {
    await project.commit(`${branch}.txt`, 'new');
    // Changes the file in the middle of the operation, after the service has read the state of the
    // branch and before it creates the pull request.
    vi.mocked(writing.generatePullRequestDraft).mockImplementationOnce(async () => {
      await writeFile(join(project.work, `${branch}.txt`), 'newer');
      return drafted;
    });
    const error = expect.stringContaining('The branch moved while PR text was drafted.');
    expect(await open()).toMatchObject({ success: false, error });
    // The result existing: false shows that the failed attempt had not created a pull request.
    expect(await open()).toMatchObject({ success: true, existing: false });
  });

  it('pushes only existing commits if the user wants to leave out uncommitted files', async () => {
    await project.commit(`${branch}.txt`, 'new');
    await writeFile(join(project.work, 'rest.txt'), 'private');
    onTestFinished(() => rm(join(project.work, 'rest.txt')));
    const headSha = await git('rev-parse', 'HEAD');
    expect(await open({ keepsChangesUncommitted: true })).toMatchObject({ pr: { headSha } });
    expect(await git('status', '--porcelain')).toBe('?? rest.txt');
  });

  // Goes through the action that a button runs instead of calling the service, because the advice
  // to wait for the agent is expected from that whole path.
  it('asks the user to wait until the agent has finished if files keep changing', async () => {
    const isProjectRootRegistered = () => true;
    const pullRequests = createVostrelGitPullRequestService(optionsOf(service));
    const gitContextService = new GitContextService({ isProjectRootRegistered, pullRequests });
    const press = () =>
      runGitActionForProject(
        {
          operation: 'create-pr',
          projectPath: project.work,
          isSent: async () => false,
          expectedBranch: branch,
          conversationId: null,
          conversationTitle: null,
          latestUserText: null,
          modelSelection: null,
          baseBranch: 'master',
        },
        { ...writing, isProjectRootRegistered, gitContextService },
      );
    const file = join(project.work, `${branch}.txt`);
    await writeFile(file, 'new');
    const hook = join(project.work, '.git/hooks/post-commit');
    // The hook appends a line after every commit, so the working tree is dirty again however often
    // the changes are committed. Git runs a hook only if it is executable, hence the mode.
    await writeFile(hook, `#!/bin/sh\necho more >> ${file}\n`, { mode: 0o755 });
    const error = expect.stringMatching(/^Files changed while .* when the agent has finished/);
    // The hook is removed even if the action throws. The second press then finds files that hold
    // still, and succeeds.
    expect(await press().finally(() => rm(hook))).toMatchObject({ success: false, error });
    expect(await press()).toMatchObject({ success: true });
  });

  it('quotes the hook that refused the commit', async () => {
    const hook = join(project.work, '.git/hooks/pre-commit');
    await writeFile(hook, '#!/bin/sh\necho "Run the formatter first."\nexit 1\n', { mode: 0o755 });
    onTestFinished(() => rm(hook));
    await writeFile(join(project.work, `${branch}.txt`), 'new');
    expect(await open()).toMatchObject({
      error: 'Nothing was committed. Run the formatter first.',
    });
    // A hard reset also removes new files that are already staged, which git clean would leave in
    // place.
    await git('reset', '--quiet', '--hard');
  });

  // The reason is quoted whether the hook writes to the error output or to the standard output. A
  // hook that fails silently, like true followed by exit 1, leads to the advice to run the push in
  // a terminal.
  it.each([
    ['echo "3 tests failed." >&2', '3 tests failed.'],
    ['echo "2 tests failed."', '2 tests failed.'],
    ['true', 'Run git push in a terminal to see why.'],
    // The hook's error only looks like a rate-limit message. It must not be reported as an error of the git host.
    ['echo "FAIL: waits at an API rate limit" >&2', 'FAIL: waits at an API rate limit'],
  ])(
    "quotes the output of a hook that refuses the push with the command '%s'",
    async (command, reason) => {
      const hook = join(project.work, '.git/hooks/pre-push');
      await writeFile(hook, `#!/bin/sh\n${command}\nexit 1\n`, { mode: 0o755 });
      onTestFinished(() => rm(hook));
      await project.commit(`${branch}.txt`, 'new');
      expect(await open()).toEqual({
        success: false,
        error: `A Git hook of this project rejected the push. ${reason}`,
      });
    },
  );

  it("fails only if the new commits contain Git LFS files, which Vostrel Git doesn't support", async () => {
    const hook = join(project.work, '.git/hooks/pre-push');
    // Imitates the pre-push hook of Git LFS. Git passes the remote's name as $1 and its URL as $2.
    // The log lists the files of commits that no remote-tracking branch contains; without a psd
    // file among them the hook lets the push through, otherwise it prints an LFS error and fails.
    const lines = [
      '#!/bin/sh',
      'git log --format= --name-only HEAD --not --remotes="$1" | grep -q psd || exit 0',
      'echo "batch response: Repository or object not found: $2/info/lfs/objects/batch" >&2',
      'exit 2',
    ];
    await project.commit('known.psd', 'large');
    // Pushing known.psd under another branch name, before the hook exists, makes its commit known
    // to the remote. The first open therefore succeeds although the branch contains a psd file,
    // and the later new.psd is what fails.
    await git('push', '--quiet', 'origin', 'HEAD:known');
    await writeFile(hook, lines.join('\n'), { mode: 0o755 });
    onTestFinished(() => rm(hook));
    await project.commit(`${branch}.txt`, 'new');
    expect(await open()).toMatchObject({ success: true });
    await project.commit('new.psd', 'large');
    expect(await open()).toMatchObject({
      error: expect.stringContaining('which Vostrel Git does not support.'),
    });
  });

  it('names the submodule that has uncommitted changes', async () => {
    const inner = join(project.work, 'lib');
    onTestFinished(() => rm(inner, { recursive: true }));
    // Adding a directory that is itself a repository records it as a submodule entry, without a
    // .gitmodules file.
    await git('clone', '--quiet', '.', 'lib');
    await git('add', 'lib');
    await git('commit', '--quiet', '-m', 'Add lib');
    const before = await project.commit(`${branch}.txt`, 'new');
    await writeFile(join(inner, 'inner.txt'), 'new');
    // This file could be committed, but the changes inside the submodule can't be committed from
    // the outer repository. HEAD must stay where it was, so the service may not commit one part
    // and then fail.
    await writeFile(join(project.work, 'outer.txt'), 'new');
    expect(await open()).toMatchObject({
      error: 'The submodule lib has uncommitted changes. Commit them in the submodule first.',
    });
    expect(await git('rev-parse', 'HEAD')).toBe(before);
    await rm(join(inner, 'inner.txt'));
    expect(await open()).toMatchObject({ success: true });
  });

  it('creates only one for simultaneous requests', async () => {
    await project.commit(`${branch}.txt`, 'new');
    const made = await Promise.all([open(), open()]);
    // Both calls have to succeed, since pr throws otherwise, and both must report the same number.
    // The one that comes second has to accept the pull request of the other.
    expect(made.map((one) => pr(one).number)).toEqual([pr(made[0]).number, pr(made[0]).number]);
  });

  it("pushes the user's own commits on the base first, so that the pull request doesn't contain them", async () => {
    await git('checkout', '--quiet', '-B', 'master', 'origin/master');
    // This commit exists on the local master alone. The branch below starts from it, so without a
    // push of master the pull request would list own.txt as well.
    const own = await project.commit('own.txt', branch);
    await git('checkout', '--quiet', '-b', `${branch}-after`);
    branch = `${branch}-after`;
    await project.commit(`${branch}.txt`, 'new');
    const { number } = pr(await open());
    expect(await trunk()).toBe(own);
    const files = await createVostrelGitPullRequestService(optionsOf(service)).readFiles(
      project.work,
      number,
    );
    expect(files).toMatchObject({ files: [{ path: `${branch}.txt`, status: 'added' }] });

    // Goes back to the parent of the pushed commit and commits something else, so the local and
    // the remote master have parted. The replaced remote commit is the user's own.
    await git('checkout', '--quiet', '-B', 'master', 'origin/master~1');
    await project.commit('own.txt', `${branch} parted`);
    await git('checkout', '--quiet', branch);
    // The service doesn't overwrite the trunk but offers the command for it. The lease names the
    // first ten characters of the expected remote commit, so the push fails if master has moved
    // since.
    const lease = `git push --force-with-lease=master:${own.slice(0, 10)} `;
    expect(await open()).toMatchObject({ error: expect.stringContaining(lease) });
    expect(await trunk()).toBe(own);
    // Now the remote master also has a commit that isn't from this checkout, and the message has
    // to change, because forcing would discard it.
    const theirs = await git('commit-tree', `${own}^{tree}`, '-p', own, '-m', 'Theirs');
    await git('push', '--quiet', 'origin', `${theirs}:refs/heads/master`);
    expect(await open()).toMatchObject({ error: expect.stringContaining('both have new commits') });
    expect(await trunk()).toBe(theirs);
  });

  it('succeeds if the pull request was created, but the response was lost', async () => {
    await project.commit(`${branch}.txt`, 'new');
    // Three requests pass, and the fourth, which creates the pull request, loses its response. The
    // list below proves that the service didn't create a second one while recovering.
    faults = [undefined, undefined, undefined, { kind: 'drop-after' }];
    expect(await open()).toMatchObject({ success: true, existing: false });
    const found = { action: 'list', state: 'all', head: branch };
    expect((await project.ask(owner, found)).body.items).toHaveLength(1);
  });

  it('asks for confirmation if an earlier pull request of the branch was merged', async () => {
    const number = await propose();
    const { merge } = createVostrelGitPullRequestService(optionsOf(service));
    await merge(project.work, { number, method: 'squash' });
    // A squash merge puts a new commit on master, so the branch's own commit isn't part of its
    // history. The content is the same, though, and there is nothing to propose even with the
    // confirmation.
    expect(await open({ allowCreateAfterClosed: true })).toMatchObject({
      error: `No branch changes found to create a PR from ${branch} against master.`,
    });
    await project.commit('again.txt', branch);
    expect(await open()).toMatchObject({ error: expect.stringContaining('A previous PR') });
    expect(await open({ allowCreateAfterClosed: true })).toMatchObject({ success: true });
  });

  it("doesn't undo changes made to the base branch since the previous pull request was merged", async () => {
    const file = `${branch}.txt`;
    // The lines a, b and c keep a change of the first line apart from a change of the last one, so
    // that Git can merge the two without a conflict.
    const lines = (...changed: string[]) => [...changed, 'a', 'b', 'c', 'last', ''].join('\n');
    const number = await propose(file, lines('first'));
    await createVostrelGitPullRequestService(optionsOf(service)).merge(project.work, {
      number,
      method: 'squash',
    });
    await git('fetch', '--quiet');
    await git('checkout', '--quiet', '-B', 'master', 'origin/master');
    // Somebody changes the first line on master after the merge. The branch still has the old
    // line, and a new pull request mustn't bring it back.
    await project.commit(file, lines('taken back'));
    await git('push', '--quiet', 'origin', 'master');
    await git('checkout', '--quiet', branch);
    await writeFile(join(project.work, file), lines('first').replace('last', 'more'));

    const next = pr(await open({ allowCreateAfterClosed: true }));
    expect(next.number).not.toBe(number);
    // The commit of the merged pull request is not part of the new proposal, so the text is
    // drafted from the new commit alone.
    const told = { commits: ['Drafted'] };
    expect(writing.generatePullRequestDraft).toHaveBeenLastCalledWith(
      expect.objectContaining(told),
    );
    const shown = await createVostrelGitPullRequestService(optionsOf(service)).readMergeState(
      project.work,
      {
        number: next.number,
        branch,
        baseBranch: 'master',
      },
    );
    expect(shown).toMatchObject({ canMerge: true });
    // Both changes must be present: the file reads taken back, a, b, c, more. The expected text is
    // trimmed because the output is compared without its final line break.
    expect(await git('show', `HEAD:${file}`)).toBe(
      lines('taken back').replace('last', 'more').trim(),
    );
    expect(await git('status', '--porcelain')).toBe('');

    await createVostrelGitPullRequestService(optionsOf(service)).merge(project.work, {
      number: next.number,
      method: 'squash',
    });
    await git('fetch', '--quiet');
    await git('checkout', '--quiet', '-B', 'master', 'origin/master');
    // This time both sides rewrite the whole file, so the changes can't be combined. The service
    // then has to leave the branch as it is, and the pull request gets the user's own commit as
    // its head.
    await project.commit(file, 'theirs');
    await git('push', '--quiet', 'origin', 'master');
    await git('checkout', '--quiet', branch);
    const own = await project.commit(file, 'ours');
    expect(pr(await open({ allowCreateAfterClosed: true })).headSha).toBe(own);
  });

  it("works after the branch's previous pull request was merged, even if its commits are missing locally", async () => {
    const file = `${branch}.txt`;
    await project.commit(file, 'first');
    // Adds a commit to the remote branch that the local branch doesn't have, and the pull request
    // is merged with it as the head.
    const others = await git('commit-tree', 'HEAD^{tree}', '-p', 'HEAD', '-m', 'By somebody else');
    await git('push', '--quiet', 'origin', `${others}:refs/heads/${branch}`);
    const { merge } = createVostrelGitPullRequestService(optionsOf(service));
    const request = { action: 'create', head: branch, base: 'master', title: 'Change', body: '' };
    const { number } = (await project.ask(owner, request)).body;
    expect(await merge(project.work, { number, method: 'squash' })).toMatchObject({
      pr: { headSha: others },
    });
    await git('fetch', '--quiet');
    await git('checkout', '--quiet', '-B', 'master', 'origin/master');
    await project.commit(file, 'taken back');
    // The refspec with an empty source deletes the remote branch together with its local tracking
    // ref. Nothing refers to the foreign commit then, so prune can remove it, and the failing
    // cat-file confirms that it is gone.
    await git('push', '--quiet', 'origin', 'master', `:${branch}`);
    await git('prune', '--expire=now');
    await expect(git('cat-file', '-e', others)).rejects.toThrow();

    await git('checkout', '--quiet', branch);
    await project.commit('more.txt', branch);
    pr(await open({ allowCreateAfterClosed: true }));
    // If the old version of the first file had come back, its name would be listed here too.
    expect(await git('diff', '--name-only', 'origin/master', 'HEAD')).toBe('more.txt');
  });

  // BRANCH stands for the name of the current branch, which isn't known yet when the table is
  // built, because beforeEach assigns it later. The value --all would be taken for an option if it
  // reached a Git command.
  it.each<[string, Partial<PullRequestToCreate>, string]>([
    ['the trunk itself', { baseBranch: 'BRANCH' }, 'Create a feature branch'],
    ['an option', { baseBranch: '--all' }, 'A valid PR branch is required.'],
    ['another branch', { branch: 'other' }, 'The checked-out branch changed.'],
  ])('fails for %s before anything is changed', async (_name, change, error) => {
    await writeFile(join(project.work, 'unsaved.txt'), 'new');
    const base = change.baseBranch === 'BRANCH' ? { baseBranch: branch } : change;
    expect(await open(base)).toMatchObject({ error: expect.stringContaining(error) });
    // The question marks mean that the file is still untracked, so it was neither staged nor
    // committed before the request was refused.
    expect(await git('status', '--porcelain')).toBe('?? unsaved.txt');
    await git('clean', '-fdq');
  });
});
