/*
 * Checks how the git state of a chat's checkout is located, read, retried and refreshed, how git
 * actions ask for consent and report their outcome, and how git errors are worded. Some cases
 * drive the store directly with a hand-made change source. Others mount the real provider and
 * hooks, and replace single functions of the platform service or of the host client; which of the
 * two gets called shows where the chat works. Cases that fake the time register the return to real
 * timers themselves, so that it happens even if an expectation fails.
 */
import { act, cleanup, render, renderHook, waitFor } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { toast } from '../../kit';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { hostOperationClient } from '../../services/cloud/host-operations/host-operation-client';
import { PlatformProvider } from '../../services/platform/platform-provider';
import { platformService } from '../../services/platform/platform-service';
import type { ActionViewUpdate, ChangeSource } from '../source/change-source';
import { useWorkingTreeDiff } from '../working-tree/use-working-tree-diff';
import type { WorkingTreeDiffFile } from '../working-tree/working-tree-diff';
import { createAvailableGitActionsStore } from './git-action-view-store';
import {
  GitContextRefreshProvider,
  getCheckoutLocation,
  useGitContext,
} from './git-context-provider';
import { rewordGitError } from './reword-git-error';
import { useGitActions } from './use-git-actions';

/**
 * Without an access role or a host runtime, a chat counts as working on this computer. Cases turn
 * it into a remote one by passing one of these facts.
 */
const chat = (facts: Partial<Conversation> = {}): Conversation => ({
  id: 'chat',
  title: 'A chat',
  project_id: 'p',
  status: 'active',
  ...facts,
});
const git = {
  mode: 'local' as const,
  branch: 'main',
  base_branch: null,
  updated_at: '',
  resolved_project_path: '/p',
  repo_root: '/p',
  worktree_path: null,
};
/**
 * Even with an empty list this isn't null, so a view that holds it can be told apart from one
 * whose publish state is still unknown.
 */
const publishState = { changedFiles: [] };

it('reads the git state of the local project folder only if the chat works on this computer', () => {
  const open = { conversation: chat(), projectPath: '/p', remoteConversationId: null };
  const here = { projectPath: '/p', remoteConversationId: null, conversationId: 'chat' };
  // A cloud chat takes its remote ID from the conversation, so the null in `open` doesn't matter.
  // The local path stays in the result, which is why only the ID is compared below.
  const cloud = chat({ host_runtime: { location: 'cloud' } });
  const shared = chat({ access_role: 'collaborator' });
  expect(getCheckoutLocation(open)).toEqual(here);
  expect(getCheckoutLocation({ ...open, conversation: cloud })).toMatchObject({
    remoteConversationId: 'chat',
  });
  // The shared chat works on another computer, but `open` names no remote conversation, so nothing
  // can be read. Returning '/p' instead would show this computer's folder as the state of a chat
  // that works elsewhere.
  const nowhere = { projectPath: null, remoteConversationId: null };
  expect(getCheckoutLocation({ ...open, conversation: shared })).toEqual(nowhere);
  expect(getCheckoutLocation({ ...open, enabled: false })).toEqual(nowhere);
});

// Unmounting ends the provider's retry interval and its subscription, which could otherwise add
// calls to the next case.
afterEach(cleanup);

describe('the git state of a checkout', () => {
  // Lets a case supply just the members that the store uses on its path. Calling one that is left
  // out would throw.
  const sourceOf = (source: Partial<ChangeSource>) => source as ChangeSource;

  it('is requested repeatedly while the computer with the checkout is offline, until the chat is closed', async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const answers = [
      { success: false, code: 'HOST_OFFLINE', error: 'Away' },
      { success: false, code: 'HOST_OFFLINE', error: 'Away' },
      { success: true, snapshot: { git } },
    ];
    // Once the list is used up, further reads get a plain failure instead of hanging, so a surplus
    // read shows up in the call count.
    const readActionView = vi.fn(async () => answers.shift() ?? { success: false });
    const onConversation = vi.fn();
    const source = sourceOf({ isRemote: true, readActionView });
    const owner = createAvailableGitActionsStore(source, onConversation);
    const end = owner.begin();
    // The first retry must not come before 750 ms. After 2250 ms in total, both offline answers
    // and the successful one must have been used, which makes three reads.
    await vi.advanceTimersByTimeAsync(749);
    expect(readActionView).toHaveBeenCalledTimes(1);
    await vi.advanceTimersByTimeAsync(1501);
    expect(owner.getSnapshot()).toMatchObject({ view: { git }, isReading: false });

    answers.push({ success: false, code: 'FORBIDDEN', error: 'No access' });
    await owner.refresh();
    // The error text of a refused reading becomes the reason why committing is disabled, so the
    // user can see it.
    expect(owner.getSnapshot().view).toMatchObject({
      errorCode: 'FORBIDDEN',
      commitDisabledReason: 'No access',
    });

    answers.push({ success: false, code: 'HOST_OFFLINE', error: 'Away' });
    // Not awaited yet, because the promise stays pending while the store waits to ask the offline
    // computer again. The single millisecond lets the offline answer arrive before the end.
    const refreshed = owner.refresh();
    await vi.advanceTimersByTimeAsync(1);
    end();
    // Ending must settle the pending refresh with null. Otherwise its caller would wait forever.
    expect(await refreshed).toBeNull();
    await vi.advanceTimersByTimeAsync(10_000);
    // Three reads after the start, one that was refused and one that was offline make five. A
    // sixth would mean that a retry had survived the end.
    expect(readActionView).toHaveBeenCalledTimes(5);
    expect(onConversation).not.toHaveBeenCalled();
  });

  it('keeps the known changes while git reads them again', async () => {
    let tell = (_news: ActionViewUpdate) => {};
    const unsubscribe = vi.fn();
    const owner = createAvailableGitActionsStore(
      sourceOf({
        // An async function runs synchronously up to its first await, so `tell` is replaced as
        // soon as the store calls this. The case relies on `begin` doing so before it returns,
        // because news is sent right after it.
        async followActionView(onNews) {
          tell = onNews;
          return unsubscribe;
        },
      }),
      () => {},
    );
    const end = owner.begin();
    tell({ snapshot: { git, isReadingPublishState: true } as never });
    expect(owner.getSnapshot().view?.publishState).toBeNull();
    tell({ snapshot: { git, publishState } as never });
    // This news has no publish state of its own. The store has to carry over the previous one and
    // mark the view as refreshing, or the list of changes would vanish during each reading.
    tell({ snapshot: { git, isReadingPublishState: true, freshness: 'cached' } as never });
    expect(owner.getSnapshot().view).toMatchObject({
      publishState,
      isRefreshing: true,
      isReadingPublishState: true,
      freshness: 'cached',
    });
    end();
    // The unsubscribe function arrives through a promise, so it may not be known yet when the end
    // is requested. The store must still call it later.
    await vi.waitFor(() => expect(unsubscribe).toHaveBeenCalled());
    // The view stays valid while the subscription is renewed, so that “Retry” doesn't disappear for a moment.
    owner.begin();
    expect(owner.getSnapshot().isReading).toBe(false);
  });
});

it('reads the git state again when a chat on another computer was updated', async () => {
  const read = vi
    .spyOn(hostOperationClient, 'readGitActionView')
    .mockResolvedValue({ success: true, snapshot: { git }, conversation: null } as never);
  // Builds a new object for each render, so a provider that compared conversations by identity
  // would read too often.
  const conversation = (updated_at: string) => chat({ access_role: 'collaborator', updated_at });
  const shown = (updated_at: string) => (
    <PlatformProvider service={platformService}>
      <GitContextRefreshProvider
        conversation={conversation(updated_at)}
        projectPath={null}
        remoteConversationId="chat"
        onConversationUpdated={() => {}}
      >
        {null}
      </GitContextRefreshProvider>
    </PlatformProvider>
  );
  const { rerender } = render(shown('1'));
  await waitFor(() => expect(read).toHaveBeenCalledTimes(1));
  // The same time must not cause a reading; the next render with '2' must. The provider depends on
  // the time only because the source for this chat offers no way to follow changes.
  rerender(shown('1'));
  rerender(shown('2'));
  await waitFor(() => expect(read).toHaveBeenCalledTimes(2));
});

// The first case has no view to report, so subscribing fails. The second reports a view that does
// contain git state, but with an error code that makes the provider treat this state as unknown
// and keep asking.
it.each([
  ['the application knows the folder', null],
  ['the missing folder has been restored', { git, errorCode: 'WORKTREE_MISSING' }],
])('keeps requesting the git state of an unavailable folder until %s', async (_when, first) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let isThere = false;
  const subscribeGitActionView = vi.fn<typeof platformService.subscribeGitActionView>(
    async (_request, onChange) => {
      if (!isThere && !first) throw new Error('Project path is not registered');
      onChange((isThere ? { git, publishState } : first) as never);
      return () => {};
    },
  );
  const { result } = renderHook(useGitContext, {
    wrapper: ({ children }) => (
      <PlatformProvider service={{ ...platformService, subscribeGitActionView }}>
        <GitContextRefreshProvider
          conversation={chat()}
          projectPath="/p"
          remoteConversationId={null}
          onConversationUpdated={() => {}}
        >
          {children}
        </GitContextRefreshProvider>
      </PlatformProvider>
    ),
  });
  await act(() => vi.advanceTimersByTimeAsync(100));
  // Accepts both a missing view and a view without publish state, because the two cases differ in
  // this.
  expect(result.current.actionView?.publishState ?? null).toBeNull();
  isThere = true;
  // The provider tries again every 5 seconds, so 10 seconds contain at least one attempt after the
  // folder has become available.
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  expect(result.current).toMatchObject({ git, errorCode: null, actionView: { publishState } });
  // The number of attempts so far isn't the point. From here on the state is known, so a minute,
  // which would hold twelve intervals, must pass without a new subscription.
  subscribeGitActionView.mockClear();
  await act(() => vi.advanceTimersByTimeAsync(60_000));
  expect(subscribeGitActionView).not.toHaveBeenCalled();
});

it('reads the git state again when another user has opened or merged the pull request', async () => {
  const scopedPrInfo = { number: 1, url: '', state: 'OPEN' };
  const refreshGitActionView = vi.fn(
    async () => ({ success: true, snapshot: { git, publishState, scopedPrInfo } }) as never,
  );
  const service: typeof platformService = {
    ...platformService,
    refreshGitActionView,
    // Reports once that there is no pull request and then stays silent, as a folder does in which
    // nothing changes. A new reading can therefore only come from the conversation's metadata.
    async subscribeGitActionView(_request, onChange) {
      onChange({ git, publishState, scopedPrInfo: null } as never);
      return () => {};
    },
  };
  const shown = (pull_request: object | null) => (
    <PlatformProvider service={service}>
      <GitContextRefreshProvider
        conversation={chat({ metadata: { pull_request } })}
        projectPath="/p"
        remoteConversationId={null}
        onConversationUpdated={() => {}}
      >
        {null}
      </GitContextRefreshProvider>
    </PlatformProvider>
  );
  const { rerender } = render(shown(null));
  const looks: number[] = [];
  for (const state of ['OPEN', 'OPEN', 'MERGED']) {
    // Waiting for `act` lets the refreshed view arrive before the next round, which compares the
    // metadata with it.
    await act(async () => rerender(shown({ number: 1, state })));
    looks.push(refreshGitActionView.mock.calls.length);
  }
  // The first OPEN differs from the view without a pull request, so it refreshes. The second
  // changes neither number nor state. MERGED differs from the OPEN in the view and refreshes once
  // more. The answer still says OPEN after that, but this doesn't loop, because the effect runs
  // only when the metadata changes.
  expect(looks).toEqual([1, 1, 2]);
});

describe('a git action', () => {
  const runGitAction = vi.fn();
  const onAskAgent = vi.fn();
  const isAgentBusy = vi.fn(() => false);
  const relist = vi.fn();
  // Besides the calls, this drops queued answers that a case didn't use, so they can't answer the
  // next case's action.
  beforeEach(() => {
    runGitAction.mockReset();
    relist.mockReset();
  });

  const wrapper = ({ children }: { children: ReactNode }) => (
    <PlatformProvider
      service={{
        ...platformService,
        runGitAction,
        // A successful action refreshes the git context, so this needs an answer too.
        refreshGitActionView: async () => ({ success: true, snapshot: { git } }) as never,
        async subscribeGitActionView(_request, onChange) {
          onChange({ git, publishState } as never);
          return () => {};
        },
      }}
    >
      <GitContextRefreshProvider
        conversation={chat()}
        projectPath="/p"
        remoteConversationId={null}
        onConversationUpdated={() => {}}
      >
        {children}
      </GitContextRefreshProvider>
    </PlatformProvider>
  );
  // The conversation passed here decides where actions run. The provider in `wrapper` keeps its
  // own local chat, so the git state is available even when the action goes to another computer.
  const renderActions = async (conversation: Conversation, latestUserText = '') => {
    const inputs = {
      conversation,
      projectPath: '/p',
      latestUserText: () => latestUserText,
      relist,
      onAskAgent,
      isAgentBusy,
    };
    const { result } = renderHook(
      () => ({
        context: useGitContext(),
        actions: useGitActions(inputs),
      }),
      { wrapper },
    );
    // Before the first reading, the hook works with a default view. Starting an action that early
    // could send a request without the expected branch.
    await waitFor(() => expect(result.current.context.git).toEqual(git));
    return result;
  };

  it('runs only once after a double click, and only on the branch that the user saw', async () => {
    // The text has a leading space and 9000 letters. It is trimmed before it is cut, so 8000
    // letters arrive; the other order would leave 7999.
    const result = await renderActions(chat(), ` ${'x'.repeat(9000)}`);
    runGitAction.mockResolvedValue({ success: true, message: 'Committed.' });
    // Both calls come from the same render, so the `activeAction` state can't stop the second one.
    // The ref in the hook is set synchronously and does, which gives null as the second outcome.
    const outcomes = await act(() =>
      Promise.all([
        result.current.actions.runGitAction('commit'),
        result.current.actions.runGitAction('commit'),
      ]),
    );
    expect(outcomes).toEqual([{ ok: true, message: 'Committed.' }, null]);
    expect(runGitAction).toHaveBeenCalledOnce();
    expect(runGitAction.mock.lastCall?.[0]).toMatchObject({
      operation: 'commit',
      conversationId: 'chat',
      projectPath: '/p',
      expectedBranch: 'main',
      latestUserText: 'x'.repeat(8000),
    });
  });

  it('asks for confirmation before it commits files that were changed by the user, not by the agent', async () => {
    const result = await renderActions(chat());
    runGitAction.mockResolvedValueOnce({ success: false, error: 'Ask.', ownFiles: ['mine.md'] });
    runGitAction.mockResolvedValueOnce({ success: true, message: 'Committed.' });
    let ending: ReturnType<typeof result.current.actions.runGitAction> | undefined;
    // The promise is stored instead of awaited, because it can't settle before the dialog has been
    // answered. Awaiting it here would block the case.
    await act(async () => {
      ending = result.current.actions.runGitAction('commit', { commitMessage: 'Mine' });
    });
    await waitFor(() => expect(result.current.actions.dialog).not.toBeNull());
    const { getByRole } = render(result.current.actions.dialog);
    await act(async () => getByRole('button', { name: 'Leave out' }).click());
    expect(await ending).toEqual({ ok: true, message: 'Committed.' });
    // “Leave out” is an answer, not a cancellation: the commit runs again with the same message
    // and the decision about the named files.
    expect(runGitAction.mock.lastCall?.[0]).toMatchObject({
      commitMessage: 'Mine',
      ownFiles: { names: ['mine.md'], takesAlong: false },
    });
  });

  it('asks whether to include files that were left out when only the staged changes were committed', async () => {
    const result = await renderActions(chat());
    const refusal = { success: false, error: 'Ask.' };
    // The two refusals lead to two questions in a row. The answers add up, so the last request
    // must carry both of them.
    runGitAction.mockResolvedValueOnce({ ...refusal, uncommittedFiles: ['rest.txt', 'mine.md'] });
    runGitAction.mockResolvedValueOnce({ ...refusal, ownFiles: ['mine.md'] });
    runGitAction.mockResolvedValueOnce({ success: true, message: 'Created.' });
    let ending: ReturnType<typeof result.current.actions.runGitAction> | undefined;
    await act(async () => {
      ending = result.current.actions.runGitAction('create-pr');
    });
    const { getByRole, getByText, rerender } = render(result.current.actions.dialog);
    getByText(/^These files aren’t committed yet: rest\.txt, mine\.md\./);
    await act(async () => getByRole('button', { name: 'Include' }).click());
    // The dialog is rendered in a tree of its own, apart from the hook, so the second question
    // appears only after the new element is passed in.
    rerender(result.current.actions.dialog);
    getByText(/that you have changed, but the agent has not: mine\.md\./);
    await act(async () => getByRole('button', { name: 'Include' }).click());
    // Only the decision about uncommitted files is handed on to a following action. The answer
    // about the user's own files applies to the named files and is removed from the outcome.
    const consent = { includesUncommittedFiles: true };
    expect(await ending).toEqual({ ok: true, message: 'Created.', consent });
    expect(runGitAction.mock.lastCall?.[0]).toMatchObject({
      ...consent,
      ownFiles: { names: ['mine.md'], takesAlong: true },
    });
  });

  it("asks for the user's consent before it pushes the user's own commits", async () => {
    const result = await renderActions(chat());
    const refusal = { success: false, error: 'Your main has a commit.', code: 'OWN_COMMITS' };
    runGitAction.mockResolvedValueOnce(refusal);
    const { actions } = result.current;
    // No dialog opens for this refusal. The outcome instead describes a step that the user can
    // choose, and choosing it means running the same operation with the consent included.
    const nextStep = { label: 'Push anyway', operation: 'push', sendsOwnCommits: true };
    const waiting = { ok: false, message: refusal.error, nextStep };
    expect(await act(() => actions.runGitAction('push'))).toEqual(waiting);
    runGitAction.mockResolvedValueOnce({ success: true, message: 'Pushed.' });
    await act(() => result.current.actions.runGitAction('push', { sendsOwnCommits: true }));
    expect(runGitAction.mock.lastCall?.[0]).toMatchObject({ sendsOwnCommits: true });
  });

  it("if the user has undone commits on the main branch, asks the user before removing these commits from the chat's branch", async () => {
    const result = await renderActions(chat());
    // Reads `result.current` on each call, so every run uses the functions of the latest render.
    const run = (wish = {}) => act(() => result.current.actions.runGitAction('push', wish));
    runGitAction.mockResolvedValueOnce({ success: false, error: 'Still.', code: 'TAKEN_BACK' });
    const asked = await run();
    // What remains after label and operation are removed is the consent itself, in the form in
    // which the next run expects it.
    const { label, operation, ...consent } = asked?.nextStep ?? {};
    expect([label, operation]).toEqual(['Continue without these commits', 'push']);
    // While the agent is working, commits must not be removed from under it. The action ends
    // before any request, so the count stays at one, and the same step is offered again.
    isAgentBusy.mockReturnValueOnce(true);
    expect(await run(consent)).toMatchObject({ ok: false, nextStep: asked?.nextStep });
    expect(runGitAction).toHaveBeenCalledOnce();

    runGitAction.mockResolvedValue({ success: true, message: 'Pushed.' });
    expect(await run(consent)).toEqual({ ok: true, message: 'Pushed.' });
    const operations = runGitAction.mock.calls.map(([request]) => request.operation);
    // The first push was refused. The run with consent then sends two requests: the removal, and
    // after its success the push.
    expect(operations).toEqual(['push', 'leave-taken-back', 'push']);
    const conflict = {
      success: false,
      error: 'Continue without these commits.',
      code: 'TAKEN_BACK_CONFLICTS',
    };
    // Answers the removal only. The push after it would succeed, so the failed outcome shows that
    // the action stops at the conflict and leaves it to the agent.
    runGitAction.mockResolvedValueOnce(conflict);
    expect(await run(consent)).toMatchObject({ ok: false });
    expect(onAskAgent).toHaveBeenCalledWith(conflict.error);
  });

  it('runs on the computer where the chat works, and reloads the changed files from there after a failure', async () => {
    const onHost = vi
      .spyOn(hostOperationClient, 'runGitAction')
      .mockResolvedValue({ success: false, error: 'fatal: index.lock exists' });
    const result = await renderActions(chat({ access_role: 'collaborator' }));
    expect(await act(() => result.current.actions.runGitAction('commit'))).toEqual({
      ok: false,
      message: 'index.lock exists',
    });
    expect(onHost.mock.lastCall?.[0]).toBe('chat');
    // No event reports changes on the other computer, so the lists are reloaded even after a
    // failure.
    expect(relist).toHaveBeenCalledOnce();
    expect(runGitAction).not.toHaveBeenCalled();
  });
});

it.each([
  ['a collaborator', 'collaborator', 2],
  ['the host on another computer', 'host', 0],
] as const)(
  "while two slow git actions are running, %s (role: %s) sees %i messages about waiting for the host's permission",
  async (_, access_role, notices) => {
    const told = vi.spyOn(toast, 'loading').mockClear();
    // Exposes the resolver, so that the case decides when both actions end. They share one promise
    // and thus stay slow together.
    let end = (_answer: { success: true }) => {};
    const ending = new Promise<{ success: true }>((resolve) => {
      end = resolve;
    });
    // Spies can keep their calls from the previous row or case, so those that are counted are
    // cleared first.
    const run = vi.spyOn(hostOperationClient, 'runGitAction').mockClear().mockReturnValue(ending);
    const revert = vi
      .spyOn(hostOperationClient, 'revertFile')
      .mockReturnValue(ending.then(() => ({ success: false, error: undefined })));
    const readAgain = vi
      .spyOn(hostOperationClient, 'readGitDiff')
      .mockClear()
      .mockResolvedValue({ success: true, diff: '', untrackedPaths: [] });
    const conversation = chat({ access_role, host_runtime: { device_id: 'other' } });
    const inputs = { conversation, projectPath: null, latestUserText: () => null };
    const wrapper = ({ children }: { children: ReactNode }) => (
      <PlatformProvider service={platformService}>
        <GitContextRefreshProvider
          {...inputs}
          remoteConversationId={null}
          onConversationUpdated={() => {}}
        >
          {children}
        </GitContextRefreshProvider>
      </PlatformProvider>
    );
    const place = { conversation, projectPath: null, remoteConversationId: 'chat' };
    const { result } = renderHook(
      () => ({
        ...useGitActions(inputs),
        ...useWorkingTreeDiff({ ...place, isPanelActive: false }),
      }),
      { wrapper },
    );
    // Must come before the actions start, because a delay that was started with real timers
    // wouldn't react to the advanced time.
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    await act(async () => {
      const { runGitAction, runFileAction } = result.current;
      const file = { status: 'modified', newPath: 'a.txt' } as WorkingTreeDiffFile;
      const actions = [runGitAction('create-pr'), runFileAction(file, 'revert')];
      await vi.advanceTimersByTimeAsync(5000);
      // Without this check, the host's row could pass with zero messages simply because nothing
      // had been started.
      for (const asked of [run, revert]) expect(asked).toHaveBeenCalled();
      end({ success: true });
      await Promise.all(actions);
    });
    expect(told).toHaveBeenCalledTimes(notices);
    // Even a failed revert may have changed the file, so the app must read the diff again.
    expect(readAgain).toHaveBeenCalledOnce();
  },
);

// An empty text gives the fallback. The row with the capital “Fatal” names neither branch nor
// path, so it takes the looser worktree check, and the last row matches no pattern and just loses
// its prefix.
it.each([
  ['', 'Failed.'],
  [
    "fatal: 'a' is already used by worktree at '/w'",
    "Failed.: branch 'a' is already used by worktree at '/w'.",
  ],
  ['Fatal: already used by worktree', 'Failed.: already used by worktree'],
  [
    'Please commit your changes or stash them',
    'Git cannot switch branches because local changes would be overwritten. Commit or stash them, then try again.',
  ],
  [
    "fatal: 'x..' is not a valid branch name",
    'That branch name is not valid. Use a normal Git branch name and try again.',
  ],
  ['fatal: broken', 'broken'],
])('turns the git error %j into %j', (text, said) =>
  expect(rewordGitError(text, 'Failed.')).toBe(said),
);
