/*
 * Tests which git actions a view offers and with what reasons, and how a view is compared, watched
 * and refreshed. The first tests derive views from hand-made checkout states, without running git.
 * Tests that need a rebase, a bisect or a linked worktree let real git create it in a temporary
 * folder. The subscription tests replace the source of the views, so that they can control or
 * count its reads.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { runGit } from '../../../../../../base/node/git/run-git-fixture';
import type { ConversationGitMetadata } from '../../../contract/git-context';
import type { PullRequestInfo, PullRequestMetadata } from '../../../contract/pull-requests';
import {
  commitFile,
  createTemporaryFolder,
  makeRepository,
  setGitIdentity,
} from '../../project-fixture';
import { parsePorcelainV2Status } from '../../publishing/publish-state';
import { GitContextService } from '../observation/git-context-service';
import {
  assertBranchStillMatches,
  emptyView,
  gitActionViewEventKey,
  type ObservedCheckout,
  readGitActionViewForProject,
  viewFromProgressSnapshot,
  viewFromSnapshot,
} from './git-action-view';
import type { GitActionViewAndConversation } from './git-action-view-storage';
import {
  prInfoToPullRequestMetadata,
  pullRequestMetadataEquals,
  shouldClearPersistedPullRequest,
  validPrNumber,
} from './pull-request-metadata';
import { ViewSubscription } from './view-subscription';
import { gitActionWatchTargets, shouldRefreshForWatchTarget } from './watch-targets';

/**
 * The base branch differs from the checked-out one, so that a test notices if the two are mixed
 * up.
 */
const git: ConversationGitMetadata = {
  mode: 'local',
  resolved_project_path: '/a',
  repo_root: '/a',
  branch: 'main',
  base_branch: 'trunk',
  worktree_path: null,
  updated_at: 'one',
};
const pr: PullRequestInfo = { number: 7, url: 'https://x/7', state: 'OPEN' };

/**
 * The status text holds just a commit id, which gives a branch with a first commit and no changes.
 * The cases override single fields of that state. The lookup says that a search took place and
 * found no pull request.
 */
const seen = (change: Partial<ObservedCheckout['publishState']> = {}): ObservedCheckout => ({
  git,
  publishState: { ...parsePorcelainV2Status('# branch.oid abc\0'), ...change, success: true },
  pr: null,
  prLookup: { success: true, observation: 'none' },
  mergeState: null,
  unpushedBase: null,
  hasCommitsToPush: false,
});
const view = (checkout: ObservedCheckout) => viewFromSnapshot(checkout);

const NEEDS_COMMIT = 'Create an initial commit before using this action.';

describe('git action view', () => {
  // The reasons are for committing, pushing and creating a pull request, in this order. With
  // `ahead: 2`, there is nothing to commit, but the other two are possible. Uncommitted changes
  // enable all three, although nothing is ahead yet. Without a first commit, only committing
  // remains.
  it.each([
    ['a clean branch', {}, ['No local changes to commit.', 'No changes to push.', undefined]],
    ['commits ahead', { ahead: 2 }, ['No local changes to commit.', undefined, undefined]],
    ['changes', { hasChanges: true }, [undefined, undefined, undefined]],
    [
      'changes without a first commit',
      { hasChanges: true, hasHead: false },
      [undefined, NEEDS_COMMIT, NEEDS_COMMIT],
    ],
  ])('disables impossible actions, and says why: %s', (_name, change, reasons) => {
    const built = view(seen(change));
    const { commitDisabledReason, pushDisabledReason, createPrDisabledReason } = built;
    expect([commitDisabledReason, pushDisabledReason, createPrDisabledReason]).toEqual(reasons);
    // An action must be disabled exactly if it has a reason: `Boolean` turns a text into true and
    // undefined into false.
    expect([built.commitDisabled, built.pushDisabled, built.createPrDisabled]).toEqual(
      reasons.map(Boolean),
    );
  });

  // A merged pull request gives the same reason as none at all. If the merge state couldn't be
  // read, its error text becomes the reason.
  it.each([
    [null, null, true, 'No open PR found for this branch.'],
    [{ ...pr, state: 'MERGED' }, null, true, 'No open PR found for this branch.'],
    [pr, { success: true, canMerge: true }, false, undefined],
    [pr, { success: true, canMerge: false }, true, 'This PR is not ready to merge.'],
    [pr, { success: false, error: 'offline' }, true, 'offline'],
  ])(
    'allows merging only an open and mergeable pull request (pull request: %j, merge state: %j)',
    (found, mergeState, mergePrDisabled, mergePrDisabledReason) => {
      const built = view({ ...seen(), pr: found, mergeState });
      expect(built).toMatchObject({ mergePrDisabled });
      expect(built.mergePrDisabledReason).toBe(mergePrDisabledReason);
    },
  );

  // A progress snapshot can know the branch already, but it has no publish state yet from which to
  // judge an action.
  it('disables all actions while the checkout is still being read', () => {
    const reading = viewFromProgressSnapshot({ key: '', projectPath: '/a', git });
    const names = [
      'commitDisabled',
      'pushDisabled',
      'createPrDisabled',
      'mergePrDisabled',
    ] as const;
    expect(names.map((name) => reading[name])).toEqual([true, true, true, true]);
  });

  // The last two values are `hasCommitsToPush` and the expected `needsPushForPr`. Changes call for
  // a push even without commits, unless the user has decided to keep them uncommitted.
  it.each([
    ['has commits to push', {}, true, true],
    ['has changes to commit and push', { hasChanges: true }, false, true],
    [
      'only has changes that the user has left out',
      { hasChanges: true, areChangesKeptUncommitted: true },
      false,
      false,
    ],
    ['has nothing to push', {}, false, false],
  ])(
    'tells the user to create a pull request on the code host’s website if the branch %s',
    (_name, state, hasCommitsToPush, needsPushForPr) => {
      const built = view({ ...seen(state), hasCommitsToPush, prLookup: null });
      expect(built).toMatchObject({ createPrDisabled: true, needsPushForPr });
      expect(built.createPrDisabledReason).toContain('on the website that hosts this repository.');
    },
  );
});

it('readGitActionViewForProject explains why nothing can be committed in a folder', async () => {
  // If a step trimmed this path in git's output, it would name a folder that doesn't exist.
  const folder = join(
    await createTemporaryFolder(onTestFinished),
    'named with a blank at its end ',
  );
  await mkdir(folder);
  await makeRepository(folder);
  await setGitIdentity(folder);
  const gitContextService = new GitContextService({ isProjectRootRegistered: () => true });
  // Forces a new read, because the repository changes between the calls and an earlier result
  // would hide that.
  const reason = async () => {
    const read = { gitContextService, forceRefresh: true };
    const { snapshot } = await readGitActionViewForProject(folder, read);
    return snapshot.commitDisabledReason;
  };
  expect(await reason()).toBe('No local changes to commit.');
  await runGit(['switch', '-q', '--detach'], folder);
  expect(await reason()).toMatch(/^No branch is checked out\. /);
  await runGit(['switch', '-q', 'main'], folder);
  // `false` fails after the first replayed commit, so git stops in the middle of the rebase. That
  // is why the command is expected to reject.
  await expect(runGit(['rebase', '--root', '--exec', 'false'], folder)).rejects.toThrow();
  expect(await reason()).toMatch(/^A rebase is in progress/);
  await runGit(['rebase', '--abort'], folder);
  // Adds a commit so that `HEAD~` exists and `main` is ahead of it, which gives the merge and the
  // bisect below something to work on.
  await commitFile(folder, 'a', 'a');
  await runGit(['switch', '-q', '--detach', 'HEAD~'], folder);
  // Without `--no-ff`, git would just fast-forward, and no merge would be in progress. HEAD is
  // detached here, too, so this also shows that the merge takes precedence over the missing
  // branch.
  await runGit(['merge', '--no-ff', '--no-commit', 'main'], folder);
  expect(await reason()).toMatch(/^A merge is in progress/);
  await runGit(['merge', '--abort'], folder);
  await runGit(['bisect', 'start', 'main', 'HEAD'], folder);
  expect(await reason()).toMatch(/git bisect reset/);
  // Ends on `main`, so that a detached HEAD can't be the reason in the last check.
  await runGit(['bisect', 'reset', 'main'], folder);
  await runGit(['config', 'filter.large.clean', 'git-large'], folder);
  // Git carries on without a filter that fails, unless the filter is required. Changing `a` below
  // makes git run it.
  await runGit(['config', 'filter.large.required', 'true'], folder);
  await writeFile(join(folder, '.gitattributes'), 'a filter=large');
  await writeFile(join(folder, 'a'), 'b');
  expect(await reason()).toMatch(/^Git needs “git-large”/);
});

it('gitActionViewEventKey is equal for views that differ only in their time or property order', () => {
  const key = (change: object) => gitActionViewEventKey({ ...view(seen()), ...change });
  expect(key({ git: { ...git, updated_at: 'two' } })).toBe(key({}));
  // Reverses the property order but keeps the values, which would change a key made by plain
  // serialization.
  expect(key({ git: Object.fromEntries(Object.entries(git).reverse()) })).toBe(key({}));
  expect(key({ git: { ...git, branch: 'b' } })).not.toBe(key({}));
  expect(key({ git: null })).not.toBe(key({}));
});

it('assertBranchStillMatches throws if another branch is checked out', () => {
  // An empty name and null both mean that no branch is checked out, so they match.
  assertBranchStillMatches({ branch: '' }, { branch: null });
  expect(() => assertBranchStillMatches({ branch: 'main' }, {})).toThrow(
    'changed from main to detached HEAD. Git action stopped',
  );
});

describe('pull request metadata of a conversation', () => {
  // The cast drops null, which the function returns for a pull request with a blank URL, as tested
  // below.
  const stored = prInfoToPullRequestMetadata(pr, git) as PullRequestMetadata;

  it('contains the pull request’s details, and counts as unchanged if only its update time differs', () => {
    expect(stored).toMatchObject({ number: 7, branch: 'main', base_branch: 'trunk' });
    expect(prInfoToPullRequestMetadata({ ...pr, url: ' ' }, git)).toBeNull();
    expect(['12', 0, 1.5, ' ', null].map(validPrNumber)).toEqual([12, null, null, null, null]);
    // An empty `head_sha` counts as equal, too, because `pr` has no such value.
    const later = { ...stored, updated_at: 'later', head_sha: '' };
    expect(pullRequestMetadataEquals(stored, later)).toBe(true);
    expect(pullRequestMetadataEquals(stored, { ...stored, state: 'CLOSED' })).toBe(false);
    // Two missing values don't count as equal metadata.
    expect(pullRequestMetadataEquals(null, undefined)).toBe(false);
  });

  // Finding nothing is enough only if the look succeeded, is recent and has finished. A different
  // branch is enough by itself, even without a lookup.
  it.each<[string, object, boolean]>([
    ['none was found', {}, true],
    ['the look is old', { stale: true }, false],
    ['a look is under way', { refreshInProgress: true }, false],
    ['several were found', { prLookup: { success: true, observation: 'multiple' } }, false],
    ['nobody could look', { prLookup: { success: false } }, false],
    [
      'the branch is another one',
      { prLookup: null, snapshot: emptyView({ git: { ...git, branch: 'b' } }) },
      true,
    ],
  ])(
    'is cleared only if the pull request certainly no longer belongs to the branch: %s',
    (_name, change, expected) => {
      const read = {
        snapshot: view(seen()),
        prLookup: { success: true, observation: 'none' as const },
        stale: false,
        refreshInProgress: false,
        ...change,
      };
      expect(shouldClearPersistedPullRequest(stored, read)).toBe(expected);
      expect(shouldClearPersistedPullRequest(null, read)).toBe(false);
    },
  );
});

it('gitActionWatchTargets lists the folders in which git writes, including refs that worktrees share', async () => {
  const folder = await createTemporaryFolder(onTestFinished);
  const project = join(folder, 'shop');
  await mkdir(project);
  expect(gitActionWatchTargets(project)).toEqual([]);
  await makeRepository(project);
  const worktree = join(folder, 'worktree');
  await runGit(['worktree', 'add', '-q', worktree], project);
  const targets = gitActionWatchTargets(worktree);
  // A linked worktree needs four targets: its `.git` file, its own git folder, the shared folder
  // and the shared refs. In the main checkout, the first three are one folder, which leaves two.
  expect(targets).toMatchObject([
    { directoryPath: worktree, filenames: ['.git'] },
    { directoryPath: join(project, '.git/worktrees/worktree') },
    { directoryPath: join(project, '.git'), filenames: ['packed-refs', 'refs'] },
    { directoryPath: join(project, '.git/refs'), recursive: true },
  ]);
  expect(gitActionWatchTargets(project)).toHaveLength(2);
  // Null means that the watcher couldn't name the changed file, so it has to count as a change.
  const counts = ['.git', null, 'readme.md'].map(
    (name) => targets[0] && shouldRefreshForWatchTarget(targets[0], name),
  );
  expect(counts).toEqual([true, true, false]);
  // The `.git` file stays watched even if it names no git folder, so its next change is still
  // noticed.
  await writeFile(join(worktree, '.git'), 'nonsense');
  expect(gitActionWatchTargets(worktree)).toHaveLength(1);
});

it('ViewSubscription refreshes a view a second time if a git action finishes during the first refresh', async () => {
  // Collects the resolve function of each read, so that the test decides when a read finishes.
  const looks: ((built: GitActionViewAndConversation) => void)[] = [];
  const shown: (string | null)[] = [];
  const subscription = new ViewSubscription(
    {},
    {
      build: () => new Promise((resolve) => looks.push(resolve)),
      send: ({ view: { errorCode } }) => shown.push(errorCode),
      onFocus: () => () => {},
    },
  );
  const built = (errorCode: string) => ({ view: emptyView({ errorCode }), conversation: null });
  // The first read, started by the constructor, is still pending. `show` sends its view at once
  // and marks another read as due.
  subscription.show(built('after'));
  // This result may predate the action. It is still sent, and the second read then replaces it.
  looks[0]?.(built('before'));
  await vi.waitFor(() => expect(looks).toHaveLength(2));
  looks[1]?.(built('after'));
  await vi.waitFor(() => expect(shown).toEqual(['after', 'before', 'after']));
});

it('ViewSubscription reads the files again when its watch has started, in case they changed before', async () => {
  const folder = await createTemporaryFolder(onTestFinished);
  await makeRepository(folder);
  const build = vi.fn(async () => ({ view: emptyView({}), conversation: null }));
  const subscription = new ViewSubscription(
    { projectPath: folder },
    { build, send: () => {}, onFocus: () => () => {} },
  );
  onTestFinished(subscription.close);
  // The first read comes from the constructor, the second from the start of the watch, after the
  // debounce delay.
  await vi.waitFor(() => expect(build).toHaveBeenCalledTimes(2));
  expect(build).toHaveBeenLastCalledWith(expect.objectContaining({ filesOnly: true }));
});
