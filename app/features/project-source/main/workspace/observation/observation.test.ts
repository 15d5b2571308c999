/*
 * Runs the git context cache against real repositories in temporary folders, while the pull
 * request lookup and the clock are replaced. The number of lookups shows how often a checkout was
 * read in full, because a read for changed files on an unchanged branch reuses the earlier lookup.
 * The clock stands still unless a test moves it, so a snapshot becomes stale exactly when a test
 * wants it to. The last group passes plain objects to the function that turns a lookup into prompt
 * context, without a repository.
 */
import { writeFileSync } from 'node:fs';
import { mkdir, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { runGit } from '../../../../../../base/node/git/run-git-fixture';
import type { ConversationGitMetadata } from '../../../contract/git-context';
import type { GitPublishState } from '../../../contract/publish-state';
import type { PullRequestInfo, PullRequestLookup } from '../../../contract/pull-requests';
import {
  commitFile,
  createTemporaryFolder,
  makeRepository,
  slowDownGitStatus,
} from '../../project-fixture';
import { GitContextService } from './git-context-service';
import { gitMetadataEquals, mergeLiveGitMetadata } from './git-metadata';
import { prPromptContext } from './prompt-git-context';
import type { PullRequestService } from './pull-requests';

const local = (project: string): ConversationGitMetadata => ({
  mode: 'local',
  resolved_project_path: project,
  repo_root: project,
  branch: 'main',
  base_branch: null,
  worktree_path: null,
  updated_at: 'before',
});

describe('GitContextService', () => {
  let folder: string;
  let project: string;
  let now: number;
  let service: GitContextService;
  const lookUp = vi.fn<PullRequestService['lookUp']>();
  // The cast hides that just `lookUp` exists. That is enough as long as no lookup here returns an
  // open pull request, which would make the snapshot code call `readMergeState` as well.
  const pullRequests = { lookUp } as unknown as PullRequestService;

  beforeEach(async () => {
    folder = await createTemporaryFolder(onTestFinished);
    project = join(folder, 'shop');
    await mkdir(project);
    await makeRepository(project);
    now = Date.parse('2026-01-01');
    // The mock is shared by the whole group, so its call count and any implementation set by the
    // previous test must be cleared here.
    lookUp.mockReset().mockResolvedValue({ success: true, observation: 'none' });
    service = new GitContextService({
      isProjectRootRegistered: (path) => path.startsWith(project),
      pullRequests,
      now: () => now,
    });
  });
  const looks = () => lookUp.mock.calls.length;

  it('reads a checkout once for simultaneous callers, and again when the snapshot is stale', async () => {
    // The second path differs by a trailing slash but must lead to the same cache key. The first
    // call registers its read before it awaits anything, so the second finds it and gets the
    // identical result object.
    const [first, second] = await Promise.all([service.get(project), service.get(`${project}/`)]);
    expect(first).toBe(second);
    expect(first.snapshot).toMatchObject({ git: { branch: 'main' }, publishState: { ahead: 0 } });
    // One millisecond before the limit of 30,000 the snapshot is still fresh. One more makes the
    // time equal to `staleAfter`, and since the comparison is a strict "less than", the checkout
    // is read again.
    now += 29_999;
    expect((await service.get(project)).snapshot).toBe(first.snapshot);
    expect(looks()).toBe(1);
    now += 1;
    await service.get(project);
    expect(looks()).toBe(2);
  });

  it('reads the checkout once more if a refresh is forced during a read', async () => {
    await service.get(project);
    const heard: string[] = [];
    const onProgress = () => heard.push('progress');
    const running = service.refresh(project);
    const cached = await service.get(project, { allowCachedFallback: true });
    expect(cached).toMatchObject({ stale: true, refreshInProgress: true });
    // Both forced calls set the same `again` field, so together they cause one extra read. With
    // the initial read and the running one, that makes three lookups.
    const forced = [1, 2].map(() => service.refresh(project, { forceRefresh: true, onProgress }));
    // Written synchronously, so the running read can't finish first. Whether or not that read
    // notices the file, the one that follows it must, and all three callers receive the result of
    // the last read.
    writeFileSync(join(project, 'new'), 'x');
    const results = await Promise.all([running, ...forced]);
    expect(looks()).toBe(3);
    // The listeners are a set, so the shared function is stored once. It hears from the running
    // read and from the one that follows, hence at least two calls.
    expect(heard.length).toBeGreaterThanOrEqual(2);
    for (const result of results) {
      expect(result.snapshot?.publishState.untracked).toBe(1);
    }
  });

  it('looks up the pull request again if the branch has changed, but not for changed files', async () => {
    await service.get(project);
    await writeFile(join(project, 'new'), 'x');
    // `forceRefresh` is needed because the clock hasn't moved, so the cached snapshot would
    // otherwise be returned.
    const onlyFiles = { forceRefresh: true, filesOnly: true };
    const { snapshot } = await service.get(project, onlyFiles);
    expect(snapshot).toMatchObject({ publishState: { untracked: 1 }, prLookup: { success: true } });
    expect(looks()).toBe(1);
    // A read for changed files still compares the branch with the previous snapshot. On a mismatch
    // it continues as a full read, which accounts for the second lookup.
    await runGit(['checkout', '-qb', 'other'], project);
    expect((await service.get(project, onlyFiles)).snapshot?.git.branch).toBe('other');
    expect(looks()).toBe(2);
  });

  it('reports no commits to push if the base branch or a branch on origin already contains all commits', async () => {
    const git = (...args: string[]) => runGit(args, project);
    await git('clone', '-q', '--bare', project, join(folder, 'origin.git'));
    await git('remote', 'add', 'origin', join(folder, 'origin.git'));
    await git('fetch', '-q');
    await git('checkout', '-qb', 'vostrel/chat');
    const hasCommitsToPush = async () =>
      (await service.get(project, { forceRefresh: true })).snapshot?.hasCommitsToPush;
    expect(await hasCommitsToPush()).toBe(false);
    await commitFile(project, 'work.txt', 'done');
    expect(await hasCommitsToPush()).toBe(true);
    // Pushes under another name and sets no upstream, so the commits must be recognized on origin
    // without a branch of the same name.
    await git('push', '-q', 'origin', 'vostrel/chat:review');
    expect(await hasCommitsToPush()).toBe(false);
    await commitFile(project, 'more.txt', 'done');
    expect(await hasCommitsToPush()).toBe(true);
    // The commit with `more.txt` is still missing on origin. Moving `main` to it is enough,
    // because the checkout is then no longer ahead of its base branch.
    await git('branch', '-f', 'main', 'vostrel/chat');
    expect(await hasCommitsToPush()).toBe(false);
  });

  it('reads a checkout again after its cached snapshot was invalidated, even during a read', async () => {
    const running = service.get(project);
    // Removes the cache entry while its read is running. The waiting caller still gets the result,
    // but it isn't cached, so the next `get` needs a second lookup.
    service.invalidate(project);
    expect(await running).toMatchObject({ success: true });
    await service.get(project);
    expect(looks()).toBe(2);
    service.dispose();
    expect(await service.get(project)).toMatchObject({
      error: expect.stringContaining('disposed'),
    });
  });

  it('returns an error instead of a cached snapshot when the folder is gone', async () => {
    await service.get(project);
    // The snapshot is still fresh by the clock, so it is the check for an unusable folder that
    // must keep it from being returned, even with the fallback allowed.
    await rename(project, join(folder, 'moved'));
    expect(await service.get(project, { allowCachedFallback: true })).toEqual({
      success: false,
      error: `Directory does not exist: ${project}`,
    });
  });

  it('looks up the pull request for the base branch of the checkout', async () => {
    await runGit(['branch', '-m', 'main', 'master'], project);
    await runGit(['checkout', '-qb', 'change'], project);
    await service.get(project);
    const branch = { branch: 'change', baseBranch: 'master' };
    expect(lookUp).toHaveBeenCalledWith(project, branch);
  });

  it('returns the prompt context in time when the pull request lookup never ends', async () => {
    lookUp.mockReturnValue(new Promise(() => {}));
    const prompt = await service.promptContext(local(project), 100);
    expect(prompt).toMatchObject({ git: { branch: 'main' }, pullRequestContext: null });
  });

  it('returns the snapshot without a pull request when its lookup times out', async () => {
    // The fake clock also advances by itself, because the code that waits for git needs timers too.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
    onTestFinished(() => void vi.useRealTimers());
    // Resolves once the lookup has begun. Advancing the clock earlier would have no effect on the
    // time limit, which starts with the lookup.
    const isAsked = new Promise((resolve) => {
      lookUp.mockImplementation(() => {
        resolve(true);
        return new Promise(() => {});
      });
    });
    const look = service.get(project);
    await isAsked;
    vi.advanceTimersByTime(4000);
    expect((await look).snapshot).toMatchObject({
      git: { branch: 'main' },
      publishState: { hasChanges: false },
      pr: null,
      prLookup: { success: false },
    });
  });

  it('returns a prompt context without the git state when git takes too long', async () => {
    await slowDownGitStatus(project, 2);
    const prompt = await service.promptContext(local(project), 100);
    // `updated_at` is still "before", which shows that the caller's own metadata is returned when
    // there is no snapshot to take it from.
    expect(prompt).toMatchObject({
      git: { updated_at: 'before' },
      publishState: {
        freshness: 'unavailable',
        refreshInProgress: true,
        diagnostics: [{ code: 'git_prompt_context_refresh_timeout' }],
      },
    });
    // Joins the read that the prompt stopped waiting for, if it is still running, so that a
    // snapshot is cached for the next prompt.
    await service.refresh(project);
    const next = await service.promptContext(local(project));
    expect(next.publishState).toMatchObject({ freshness: 'fresh', workingTree: 'clean' });
    // Reaches the 30-second limit. The new read is too slow for the 100 ms wait, so the prompt
    // gets the old snapshot, with its pull request information marked as outdated.
    now += 30_000;
    const late = await service.promptContext(local(project), 100);
    expect(late).toMatchObject({
      publishState: { freshness: 'stale', refreshInProgress: true },
      pullRequestContext: {
        freshness: 'stale',
        observation: { current_for_known_local_identity: false },
      },
    });
    const nowhere = { ...local(''), repo_root: '' };
    expect((await service.promptContext(nowhere)).publishState).toMatchObject({
      cacheKey: null,
      diagnostics: [{ code: 'git_prompt_context_binding_incomplete' }],
    });
  });

  it("replaces the branch in a conversation's saved git metadata with the worktree's current branch", async () => {
    const stored = { ...local(project), mode: 'worktree' as const, worktree_path: project };
    await commitFile(project, 'a', 'a');
    await runGit(['checkout', '-qb', 'other'], project);
    const { snapshot } = await service.get(project, { git: stored });
    // Comparing the whole object also proves that the stored base branch stays null instead of
    // being replaced by one found in the repository.
    expect(snapshot?.git).toEqual({
      ...stored,
      branch: 'other',
      updated_at: expect.not.stringMatching('before'),
    });
    expect(mergeLiveGitMetadata(null, local('/a'))).toEqual(local('/a'));
    expect(gitMetadataEquals(stored, { ...stored, updated_at: 'later' })).toBe(true);
    expect(gitMetadataEquals(stored, snapshot?.git)).toBe(false);
    expect(gitMetadataEquals(null, undefined)).toBe(false);
  });
});

describe('prPromptContext', () => {
  const pr: PullRequestInfo = {
    number: 7,
    url: 'u',
    state: 'OPEN',
    headBranch: 'main',
    headSha: 'abc',
    repository: 'ada/shop',
    headOwner: 'ada',
  };
  const seen = {
    key: 'k',
    git: local('/a'),
    publishState: { localHeadSha: 'abc' } as GitPublishState,
    observedAt: 'now',
  };

  // The local head is "abc", so a pull request with head "x" isn't current. Without a head commit,
  // `in_sync` is enough to count as current. Of nine matches, eight are kept, and several matches
  // are never current.
  it.each<[string, PullRequestLookup, object]>([
    ['its own', { success: true, pr }, { kind: 'found', current: true, scope: 'ada/shop' }],
    [
      'one with another head',
      { success: true, pr: { ...pr, headSha: 'x' } },
      { kind: 'found', current: false, scope: 'ada/shop' },
    ],
    [
      'one whose head is only known to be the same',
      { success: true, pr: { ...pr, headSha: undefined, headSync: 'in_sync', headOwner: 'local' } },
      { kind: 'found', current: true, scope: undefined },
    ],
    [
      'too many',
      { success: true, prs: Array(9).fill(pr) },
      { kind: 'multiple', count: 8, current: false, scope: undefined },
    ],
    ['none', { success: true, observation: 'none' }, { kind: 'none', current: true }],
  ])('contains the result of looking up the pull request: %s', (_name, lookup, expected) => {
    const context = prPromptContext(lookup, seen);
    // The defaults before the spread make a case that names no count or scope require that they
    // are undefined.
    expect({
      kind: context?.observation?.result.kind,
      count: context?.observation?.result.prs?.length,
      current: context?.observation?.current_for_known_local_identity,
      scope: context?.scope?.repository,
    }).toEqual({ count: undefined, scope: undefined, ...expected });
  });

  it('returns a failure if the lookup failed, and null if no pull request was looked up', () => {
    expect(prPromptContext({ success: false, error: 'offline' }, seen)).toMatchObject({
      status: 'unavailable',
      failure: { code: 'pr_context_snapshot_failed', retryable: true },
    });
    // Null means that nothing was looked up, which must stay distinguishable from a failed lookup
    // that can be retried.
    expect(prPromptContext(null, seen)).toBeNull();
  });
});
