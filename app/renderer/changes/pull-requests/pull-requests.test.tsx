/*
 * Checks how pull requests are matched, searched and compared with the checkout, and then how
 * `PullRequestDetail` reacts to answers from the host. The tests of plain functions pass in
 * objects built by `view`, while the panel tests render through `open` and replace
 * `getRepositoryPullRequestDetails` with a spy whose answer changes between steps. The spy must be
 * set up before `open`, because the panel requests details as soon as it is mounted. The fixtures
 * agree with each other by default: `linked` and `view` describe pull request 7 at the same URL,
 * and the local head equals the head in `details`.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import type {
  GitActionView,
  GitOperation,
} from '../../../features/project-source/contract/git-actions';
import type { RepositoryPullRequestSummary } from '../../../features/project-source/contract/pull-requests';
import { hostPullRequests } from '../../pull-requests/host-pull-requests';
import { PlatformProvider } from '../../services/platform/platform-provider';
import { platformService } from '../../services/platform/platform-service';
import { defaultGitActionView } from '../git-context/default-git-action-view';
import { GitContextRefreshProvider } from '../git-context/git-context-provider';
import type { useGitActions } from '../git-context/use-git-actions';
import {
  addPullRequestSummaries,
  createLinkedPullRequest,
  searchPullRequests,
} from './linked-pull-requests';
import { canCreatePullRequest, findChangesMissingFromPullRequest } from './pull-request-actions';
import { PullRequestDetail } from './pull-request-detail';

// Unmounts the panel first, while a fake clock that may have created its timers is still
// installed, so that they are cleared by the matching functions. Restoring the mocks then puts the
// real host method back.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * Hides the global `URL` constructor in this module. The tests derive other addresses by replacing
 * `git.`, `.example` and `proj_0`, so these parts must stay in the string. Otherwise `replace`
 * changes nothing and the cases silently compare equal URLs.
 */
const URL = 'https://git.example/01/proj_0123456789ab/pulls/7';
/**
 * Isn't tied to a worktree, so it matches the checkout both with the active worktree 'w' and with
 * null.
 */
const linked = createLinkedPullRequest(URL, { title: 'Mine', state: 'OPEN' });

it('adds details from the git host only to the pull request to which they belong', () => {
  // The number is 7 in each summary, so only the URL or its aliases can decide whether a summary
  // belongs to an entry.
  const summary = (url: string, urlAliases: string[] = []): RepositoryPullRequestSummary => ({
    number: 7,
    url,
    urlAliases,
    title: 'Theirs',
    state: 'merged',
    updatedAt: '2026-01-01',
    author: 'Ada',
    authorEmail: null,
    avatarUrl: null,
  });
  const github = 'https://github.com/ada/shop/pull/7';
  const cases: [string, RepositoryPullRequestSummary, boolean][] = [
    [URL, summary(URL), true],
    [URL, summary(URL.replace('git.', 'new.'), [URL]), true],
    // Both URLs belong to the same pull request, because the local git host may use another port after a restart.
    [URL, summary(URL.replace('.example', '.example:4430')), true],
    [URL, summary(URL.replace('proj_0', 'proj_1')), false],
    [github, summary('https://github.com/ada/other/pull/7'), false],
    [github, summary(github), true],
  ];
  for (const [url, found, isConfirmed] of cases) {
    // The entry is created without a title, so it shows 'Pull request' until a matching summary
    // supplies 'Theirs'. A rejected summary must leave that placeholder untouched.
    const [entry] = addPullRequestSummaries([createLinkedPullRequest(url)], [found]);
    expect(entry).toMatchObject({
      isConfirmed,
      title: isConfirmed ? 'Theirs' : 'Pull request',
    });
  }
  const merged = createLinkedPullRequest(github, { state: 'merged', updatedAt: '2026-02' });
  // An empty search keeps both entries but moves the open one ahead of the merged one, although
  // the input has them the other way round. The next search shows that surrounding spaces and
  // letter case don't matter.
  expect(searchPullRequests([merged, linked], '')).toEqual([linked, merged]);
  expect(searchPullRequests([merged, linked], ' mIne')).toEqual([linked]);
});

/**
 * Passing null for `own` means that the checkout has no pull request, while `{}` gives it an open
 * one whose head SHA is unknown. The cast is needed because only the fields that these tests read
 * are filled in.
 */
const view = (
  own: Partial<GitActionView['scopedPrInfo']> | null,
  state: Partial<GitActionView['publishState']> = {},
) =>
  ({
    ...defaultGitActionView(),
    mergePrDisabled: false,
    git: { branch: 'work', base_branch: 'main' },
    publishState: { hasChanges: false, hasUpstream: true, ahead: 0, localHeadSha: 'b', ...state },
    scopedPrInfo: own && { number: 7, url: URL, state: 'OPEN', ...own },
  }) as GitActionView;

it("detects whether the branch has changes that aren't in a pull request yet", () => {
  const missing = (shown: GitActionView, hasUncommittedChanges = false) =>
    findChangesMissingFromPullRequest(linked, {
      view: shown,
      activeWorktreeId: 'w',
      hasUncommittedChanges,
    });
  expect(missing(view({}), true)).toEqual({ belongsToCheckout: true, missing: 'changes' });
  // Changes that the user keeps uncommitted don't count as missing. The check moves on to the
  // commits: with `ahead` 0 nothing is missing, and with `ahead` 1 the result is 'commits'.
  const leftOut = { hasChanges: true, areChangesKeptUncommitted: true };
  expect(missing(view({}, leftOut), true)).toEqual({ belongsToCheckout: true, missing: null });
  expect(missing(view({}, { ...leftOut, ahead: 1 }), true)).toMatchObject({ missing: 'commits' });
  expect(missing(view({}, { ahead: 1 }))).toEqual({ belongsToCheckout: true, missing: 'commits' });
  expect(missing(view({}))).toEqual({ belongsToCheckout: true, missing: null });
  // The pull request's head 'b' equals the local head 'b', so the function returns before it reads
  // `ahead`. The count of 1 must not lead to an offer to push.
  const followsBase = view({ headSha: 'b' }, { ahead: 1 });
  expect(missing(followsBase)).toEqual({ belongsToCheckout: true, missing: null });
  // The number still matches here, so the different URL alone separates the pull request from the
  // checkout.
  expect(missing(view({ url: 'https://other/pull/7' }, { ahead: 1 }))).toEqual({
    belongsToCheckout: false,
    missing: null,
  });

  // Each case holds the view, the commit count and whether creation is offered. For a merged pull
  // request, the heads decide: 'b' equals the local head, so its commit is already merged, while
  // 'a' differs, so the branch has moved on. In the last case the chat works on the base branch
  // itself, which rules out a pull request despite the commit.
  const cases: [GitActionView, number, boolean][] = [
    [view(null), 0, false],
    [view(null), 1, true],
    [view(null, { hasChanges: true }), 0, true],
    [view({}), 1, false],
    [view({ state: 'MERGED', headSha: 'b' }), 1, false],
    [view({ state: 'MERGED', headSha: 'a' }), 1, true],
    [{ ...view(null), git: { branch: 'main', base_branch: 'main' } } as GitActionView, 1, false],
  ];
  for (const [shown, commits, isOffered] of cases) {
    expect(canCreatePullRequest(shown, commits)).toBe(isOffered);
  }
});

/**
 * Describes a pull request that can be merged at once. The state is in lower case as the host
 * sends it, whereas the panel compares with 'Open', so these tests also cover the conversion
 * during loading.
 */
const details = {
  title: 'Keep drafts',
  body: 'All of them.',
  state: 'open',
  author: 'Ada',
  authorEmail: null,
  avatarUrl: null,
  additions: 1,
  deletions: 0,
  fileCount: 1,
  mergeable: true,
  mergeableState: 'clean',
  baseBranch: 'main',
  headBranch: 'work',
  headSha: 'b',
};

/**
 * Renders the panel and returns the action mock with `show`, which renders the same tree again
 * with another chat, URL or state. The panel is updated rather than mounted anew, so state that it
 * holds can survive.
 */
function open(
  actionView = view({}),
  activeAction: GitOperation | null = null,
  { message = '', setMessage = vi.fn() } = {},
) {
  // A new client for each call keeps details cached by one test out of the next. Without retries,
  // a rejected query doesn't delay the test with further attempts.
  const client = new QueryClient({ defaultOptions: { queries: { retry: false } } });
  // A null result makes the panel stop after the first operation, so tests that expect a second
  // one must replace this implementation.
  const runGitAction = vi.fn<ReturnType<typeof useGitActions>['runGitAction']>(async () => null);
  const git = { actionView, activeAction, runGitAction };
  // Overrides `url` but leaves `linkedUrl` as it is in `linked`. The panel loads details by
  // `linkedUrl`, so a changed `url` still refers to the same place. `isConfirmed` must be true, or
  // the panel wouldn't load details.
  const shown = (conversationId: string, url = URL, state = 'OPEN') => (
    <QueryClientProvider client={client}>
      <PlatformProvider service={platformService}>
        <GitContextRefreshProvider
          {...{ conversation: null, projectPath: null, remoteConversationId: null }}
          onConversationUpdated={() => {}}
        >
          <PullRequestDetail
            {...{ conversationId, activityProjectId: null, isLoading: false, viewer: null }}
            {...{ activeWorktreeId: null, isPanelActive: true, message, setMessage }}
            hasUncommittedChanges={actionView.publishState?.hasChanges === true}
            pullRequest={{ ...linked, url, state, isConfirmed: true }}
            git={git as never}
            onRetry={() => {}}
            onPrefillPrompt={() => {}}
            onAddSelectedTextPill={() => {}}
          />
        </GitContextRefreshProvider>
      </PlatformProvider>
    </QueryClientProvider>
  );
  const { rerender } = render(shown('first'));
  return { runGitAction, show: (...place: Parameters<typeof shown>) => rerender(shown(...place)) };
}

it('keeps showing a pull request while its host is offline, but offers no merge until the host is back', async () => {
  // The fake clock keeps advancing with real time, so `findBy` queries can still poll, while the
  // test can skip 30 seconds at once.
  vi.useFakeTimers({ shouldAdvanceTime: true });
  const read = vi.spyOn(hostPullRequests, 'getRepositoryPullRequestDetails');
  read.mockResolvedValue({ success: true, pullRequest: details });
  const { runGitAction } = open();
  await screen.findByText('All of them.');
  screen.getByRole('button', { name: 'Squash and merge' });
  read.mockResolvedValue({ success: false, error: 'Your computer is away.' });
  // The changed answer has no effect until the panel reads again, which this event triggers.
  fireEvent(window, new Event('visibilitychange'));
  await screen.findByText('This pull request may be out of date');
  screen.getByText('Your computer is away.');
  screen.getByText('All of them.');
  expect(screen.queryByRole('button', { name: 'Squash and merge', hidden: false })).toBeNull();
  expect(runGitAction).not.toHaveBeenCalled();

  read.mockResolvedValue({ success: true, pullRequest: details });
  // No event is fired this time, so only the passing of time can lead to the next read.
  await vi.advanceTimersByTimeAsync(30_000);
  await screen.findByRole('button', { name: 'Squash and merge' });
  expect(screen.queryByText('This pull request may be out of date')).toBeNull();
});

it('reloads a pull request when the user returns from GitHub, even if the window was visible all the time', async () => {
  const read = vi.spyOn(hostPullRequests, 'getRepositoryPullRequestDetails');
  read.mockResolvedValue({ success: true, pullRequest: { ...details, mergeableState: 'draft' } });
  open();
  await screen.findByText(/This pull request is a draft/);
  read.mockResolvedValue({ success: true, pullRequest: details });
  // Only the focus event is fired, because the visibility doesn't change if the browser was next
  // to the window.
  fireEvent.focus(window);
  await screen.findByRole('button', { name: 'Squash and merge' });
});

it('offers no merge while GitHub blocks the merge, and checks regularly whether GitHub allows it', async () => {
  vi.useFakeTimers({ shouldAdvanceTime: true });
  const read = vi.spyOn(hostPullRequests, 'getRepositoryPullRequestDetails');
  read.mockResolvedValue({
    success: true,
    pullRequest: { ...details, mergeableState: 'blocked' },
  });
  open();
  await screen.findByText('Required checks or a review are missing.');
  expect(screen.queryByText(/You can squash and merge/)).toBeNull();
  expect(screen.queryByRole('button', { name: 'Squash and merge' })).toBeNull();
  read.mockResolvedValue({ success: true, pullRequest: details });
  await vi.advanceTimersByTimeAsync(30_000);
  await screen.findByRole('button', { name: 'Squash and merge' });
  // Forgets the recorded calls but keeps the answer. The following 60 seconds are twice the wait
  // that brought the last update, so continued polling would show up as a call.
  read.mockClear();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(read).not.toHaveBeenCalled();
});

it("a collapsed pull request comment stays collapsed if the git server's port changes", async () => {
  const read = vi.spyOn(hostPullRequests, 'getRepositoryPullRequestDetails');
  read.mockResolvedValue({ success: true, pullRequest: details });
  const { show } = open();
  fireEvent.click(await screen.findByRole('button', { name: /Ada/, expanded: true }));
  show('first', URL.replace('.example', '.example:4430'));
  // Queries without waiting, so the comment must still be collapsed directly after the new render.
  screen.getByRole('button', { name: /Ada/, expanded: false });
});

it('shows that another user has closed the pull request', async () => {
  const read = vi.spyOn(hostPullRequests, 'getRepositoryPullRequestDetails');
  read.mockResolvedValue({ success: true, pullRequest: details });
  const { show } = open();
  await screen.findByText(/You can squash and merge/);
  // Must precede `show`: the listed state 'CLOSED' then differs from the loaded one, which
  // triggers a single reload. That reload has to find the new answer.
  read.mockResolvedValue({ success: true, pullRequest: { ...details, state: 'closed' } });
  show('first', URL, 'CLOSED');
  await screen.findByText('Pull request closed without merging');
});

it('offers to push commits that resolve a merge conflict', async () => {
  const pullRequest = { ...details, mergeable: false, mergeableState: 'dirty' };
  const read = vi.spyOn(hostPullRequests, 'getRepositoryPullRequestDetails');
  read.mockResolvedValue({ success: true, pullRequest });
  // With an upstream branch and `ahead` 1, commits are missing from the pull request. The button
  // for them must appear even though the conflict rules out a merge.
  const { runGitAction } = open(view({}, { ahead: 1 }));
  fireEvent.click(await screen.findByRole('button', { name: 'Update pull request' }));
  expect(runGitAction).toHaveBeenCalledWith('create-pr', { prHeadSha: 'b' });
});

it("commits changes with the user's message, and then adds them to the pull request", async () => {
  const read = vi.spyOn(hostPullRequests, 'getRepositoryPullRequestDetails');
  read.mockResolvedValue({ success: true, pullRequest: details });
  const setMessage = vi.fn();
  // `hasChanges` also makes `open` report uncommitted changes, which brings up the commit form.
  // The form ignores Enter while committing is disabled, hence the override.
  const shown = { ...view({}, { hasChanges: true }), commitDisabled: false };
  const { runGitAction } = open(shown, null, { message: ' fix: keep drafts ', setMessage });
  const consent = { includesUncommittedFiles: false };
  // Returns the operation's name as the message, so the text on the screen reveals whose result
  // the panel shows.
  runGitAction.mockImplementation(async (message) => ({ ok: true, message, consent }));
  const pressEnter = async () =>
    fireEvent.keyDown(await screen.findByLabelText('Commit message'), { key: 'Enter' });
  await pressEnter();
  await vi.waitFor(() => expect(runGitAction).toHaveBeenCalledTimes(2));
  // The message is trimmed and goes only to the commit. The consent returned by the commit is
  // passed on to the push.
  expect(runGitAction.mock.calls).toEqual([
    ['commit', { prHeadSha: 'b', commitMessage: 'fix: keep drafts', isPushedNext: true }],
    ['create-pr', { prHeadSha: 'b', ...consent }],
  ]);
  // Nothing was committed, so the panel shows the result of the push, and keeps the message.
  await screen.findByText('create-pr');
  expect(setMessage).not.toHaveBeenCalled();

  // Without the consent, the push no longer counts as one of existing commits only. Its success
  // therefore doesn't replace the commit's result, and the message is cleared.
  runGitAction.mockImplementation(async (message) => ({ ok: true, message, hasCommitted: true }));
  await pressEnter();
  await screen.findByText('commit');
  expect(setMessage).toHaveBeenCalledExactlyOnceWith('');
});

it.each(['create-pr', 'commit'] as const)(
  'disables the merge button during the action %s',
  async (action) => {
    const read = vi.spyOn(hostPullRequests, 'getRepositoryPullRequestDetails');
    read.mockResolvedValue({ success: true, pullRequest: details });
    // Neither action is a merge, so the button is visible because the pull request can be merged,
    // and disabled because something is running.
    open(view({}), action);
    const merge = await screen.findByRole('button', { name: 'Squash and merge' });
    expect(merge).toHaveProperty('disabled', true);
  },
);

it('ignores the details of a pull request if the user has opened another chat in the meantime', async () => {
  let answer = (_title: string) => {};
  const read = vi.spyOn(hostPullRequests, 'getRepositoryPullRequestDetails');
  // Only the first read hangs until `answer` is called. Later reads get the second chat's details
  // immediately.
  read.mockImplementationOnce(
    () =>
      new Promise((resolve) => {
        answer = (title) => resolve({ success: true, pullRequest: { ...details, title } });
      }),
  );
  read.mockResolvedValue({ success: true, pullRequest: { ...details, title: 'Of the second' } });
  const { show } = open();
  // `answer` does nothing until the first read has replaced it, so the test waits for that read
  // before it switches chats.
  await vi.waitFor(() => expect(read).toHaveBeenCalledTimes(1));
  show('second');
  await screen.findByText('Of the second');
  answer('Of the first');
  // Lets the late answer pass through its promise callbacks. Without this pause, the check below
  // could succeed merely because the answer hadn't been processed yet.
  await new Promise((resolve) => setTimeout(resolve));
  expect(screen.queryByText('Of the first')).toBeNull();
});
