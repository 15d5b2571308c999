/*
 * Tests useGitContextBar: repairing a missing worktree, the notices, and the "Retry" buttons of
 * the bar. The helper open replaces three methods of the platform service and keeps the current
 * git view in one variable, which both the subscription and a refresh read. Tests pass the first
 * view to open and can push later ones through changeView. Most of them check the hook's result
 * directly, and those about "Retry" also render the bar it returns.
 */
import { act, cleanup, render, renderHook, screen, waitFor } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { IDLE_HANDOFF_VIEW } from '../../handoff/runtime-handoff-view';
import { toast } from '../../kit';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { hostOperationClient } from '../../services/cloud/host-operations/host-operation-client';
import { PlatformProvider } from '../../services/platform/platform-provider';
import { platformService } from '../../services/platform/platform-service';
import { GitContextRefreshProvider } from '../git-context/git-context-provider';
import { type GitContextBarInputs, useGitContextBar } from './use-git-context-bar';

afterEach(cleanup);

/**
 * The worktree "/w" and the repository "/p" have different paths, so the tests can tell which of
 * them a repair request uses.
 */
const git = {
  mode: 'worktree',
  branch: 'work',
  base_branch: 'main',
  repo_root: '/p',
  resolved_project_path: '/w',
  worktree_path: '/w',
  updated_at: '',
};
/**
 * The worktree is gone, but its branch and repository are still known, which is what a repair
 * needs.
 */
const missing = { git, errorCode: 'WORKTREE_MISSING' };
const conversation = { id: 'chat', title: null, project_id: 'p', status: 'active' } as Conversation;

/**
 * Assigned when the hook subscribes, so it can be called only after open has been called and the
 * subscription has started.
 */
let changeView: (next: object) => void;

/**
 * Mounts the hook for a chat on this device. The defaults allow a repair, and facts overrides
 * single inputs.
 */
function open(facts: Partial<GitContextBarInputs> = {}, first: object = missing) {
  let view = first;
  const moveConversationToWorktree = vi.fn();
  const refreshGitActionView = vi.fn(async () => ({ success: true, snapshot: view }) as never);
  const onConversationUpdated = vi.fn();
  const inputs: GitContextBarInputs = {
    conversation,
    projectPath: '/w',
    remoteConversationId: null,
    runtimeHandoff: IDLE_HANDOFF_VIEW,
    openPage: async () => true,
    isProjectResolving: false,
    areGitActionsDisabled: false,
    isAgentBusy: false,
    onConversationUpdated,
    onMessagesChanged: async () => {},
    ...facts,
  };
  const wrapper = ({ children }: { children: ReactNode }) => (
    <PlatformProvider
      service={{
        ...platformService,
        moveConversationToWorktree,
        refreshGitActionView,
        async subscribeGitActionView(_request, onChange) {
          // Stores the view before passing it on, so that a later refresh returns the same one.
          changeView = (next) => {
            view = next;
            onChange(next as never);
          };
          // Delivers the first view on subscribing, so the hook doesn't need a refresh to learn
          // about the missing worktree.
          changeView(view);
          return () => {};
        },
      }}
    >
      <GitContextRefreshProvider {...inputs}>{children}</GitContextRefreshProvider>
    </PlatformProvider>
  );
  const { result } = renderHook(() => useGitContextBar(inputs), { wrapper });
  return { result, moveConversationToWorktree, refreshGitActionView, onConversationUpdated };
}

it('restores a missing worktree, or shows why that failed', async () => {
  const { result, moveConversationToWorktree, onConversationUpdated } = open();
  // The repair is available only after the first view has arrived.
  await waitFor(() => expect(result.current.worktreeRepair?.disabled).toBe(false));
  moveConversationToWorktree.mockResolvedValueOnce({ success: false, error: 'fatal: no space' });
  await act(async () => result.current.worktreeRepair?.onClick());
  // The notice leaves out the "fatal: " prefix of git's message.
  expect(result.current.notice).toBe('no space');

  const context = { resolvedProjectPath: '/w' };
  moveConversationToWorktree.mockResolvedValueOnce({ success: true, conversation, context });
  await act(async () => result.current.worktreeRepair?.onClick());
  // The request names the repository "/p" as the project path, although the chat's inputs contain
  // the missing worktree "/w".
  expect(moveConversationToWorktree).toHaveBeenLastCalledWith({
    conversationId: 'chat',
    projectPath: '/p',
    branch: 'work',
    baseBranch: 'main',
    repair: true,
  });
  expect(onConversationUpdated).toHaveBeenCalledWith(conversation);
  // The stub still holds the view with the missing worktree, so the successful repair itself must
  // clear the notice and the button.
  expect(result.current).toMatchObject({ notice: null, worktreeRepair: null });
});

// The chat was on the branch "work" in "/w" and ends up in "/v" in both cases. If the branch is
// the same, the message mentions the old folder, otherwise the lost branch.
it.each([
  ['work', 'The chat’s previous folder was not deleted.'],
  ['other', 'The chat’s previous branch no longer exists.'],
])(
  'after repairing a worktree on the branch “%s”, shows the new folder and the message “%s”',
  async (branch, rest) => {
    const told = vi.spyOn(toast, 'info');
    const { result, moveConversationToWorktree } = open();
    await waitFor(() => expect(result.current.worktreeRepair?.disabled).toBe(false));
    const context = { resolvedProjectPath: '/v', branch };
    moveConversationToWorktree.mockResolvedValueOnce({ success: true, conversation, context });
    await act(async () => result.current.worktreeRepair?.onClick());
    expect(told).toHaveBeenLastCalledWith(`This chat now works in /v. ${rest}`);
  },
);

it('asks the user to link the project folder if both the folder and the worktree are missing', async () => {
  const { result, moveConversationToWorktree } = open();
  await waitFor(() => expect(result.current.worktreeRepair?.disabled).toBe(false));
  // The error names "/p", the repository itself. No worktree can be restored from it, so the
  // notice points to linking a folder instead of showing this error.
  const answer = {
    success: false,
    code: 'WORKTREE_MISSING',
    error: 'Directory does not exist: /p',
  };
  moveConversationToWorktree.mockResolvedValueOnce(answer);
  await act(async () => result.current.worktreeRepair?.onClick());
  expect(result.current.notice).toContain('Link existing folder');
  // A view without an error means that the folder is back, so the notice and the repair button
  // must disappear by themselves.
  await act(async () => changeView({ git, errorCode: null }));
  expect(result.current).toMatchObject({ notice: null, worktreeRepair: null });
});

/**
 * Reports the same missing worktree for a chat on another computer, so that the collaborator's
 * button isn't absent merely because no problem was found.
 */
const onHost = async () => ({ success: true, snapshot: missing }) as never;

// In the last column, true means that the button is shown but disabled, and undefined that no
// repair is offered at all.
it.each<[string, Partial<GitContextBarInputs>, boolean | undefined]>([
  ['while the agent is working', { isAgentBusy: true }, true],
  ['while the project is being located', { isProjectResolving: true }, true],
  [
    'to a collaborator',
    { conversation: { ...conversation, access_role: 'collaborator' }, remoteConversationId: 'c' },
    undefined,
  ],
])('disables or hides the repair button %s', async (_, facts, disabled) => {
  vi.spyOn(hostOperationClient, 'readGitActionView').mockImplementation(onHost);
  const { result } = open(facts);
  await act(async () => {});
  expect(result.current.worktreeRepair?.disabled).toBe(disabled);
});

// With the code "INVALID_PATH", the notice says that the project is being resolved, even though
// the view also contains a reason why commits are disabled. Without a code, that reason is shown.
it.each([
  ['INVALID_PATH', 'Resolving project…'],
  [null, 'Git bisect is at work here.'],
])(
  'reads the checkout again when the user clicks “Retry” (error code: %s)',
  async (errorCode, notice) => {
    const commitDisabledReason = 'Git bisect is at work here.';
    const unread = { git: null, errorCode, commitDisabledReason };
    const { result, refreshGitActionView } = open({}, unread);
    await act(async () => {});
    // This draws the bar once and doesn't follow the hook, so the notice is read from the hook's
    // result below.
    render(result.current.bar);
    screen.getByText('Running on this device');
    // The refresh returns the same unread view, so the notice is expected to remain after the
    // click.
    await act(async () => screen.getByRole('button', { name: 'Retry' }).click());
    expect(refreshGitActionView).toHaveBeenCalledOnce();
    expect(result.current.notice).toBe(notice);
  },
);

// Unlike in the first test, there is no git data here, so neither the branch nor the repository
// for a repair is known.
it("asks the user to link the project's folder again if the folder was moved", async () => {
  const { result } = open({}, { git: null, errorCode: 'WORKTREE_MISSING' });
  await waitFor(() => expect(result.current.notice).toContain('Link existing folder'));
});

it('says that the project is unavailable, and tries to load it again when the user clicks “Retry”', async () => {
  const onProjectRetry = vi.fn();
  // Git actions are disabled as well, but that must not disable "Retry" for loading the project.
  const noProject = { projectPath: null, areGitActionsDisabled: true };
  const { result } = open({ ...noProject, onProjectRetry });
  render(result.current.bar);
  screen.getByText('Project unavailable');
  // Expects exactly one "Retry" button, as the one for the repository is hidden while the project
  // has no place.
  screen.getByRole('button', { name: 'Retry' }).click();
  expect(onProjectRetry).toHaveBeenCalledOnce();
});
