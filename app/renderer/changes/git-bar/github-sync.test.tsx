/*
 * Tests the sync button, the notices and the registry of running syncs together. Most tests render
 * the real control through open(), which replaces the desktop bridge with a mock, and then check
 * what was sent to it and which notices came back. Answers are either fixed, taken from a list, or
 * held back until the test settles them, which makes it possible to act while a sync is running.
 * Tests of plain functions call createGitHubSyncNotice or the registry directly.
 */
import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { GitHubSyncAnswer } from '../../../features/project-source/contract/github';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { Project } from '../../services/cloud/projects/project';
import * as checkouts from '../../services/placement/refresh-project-checkout';
import { platformService } from '../../services/platform/platform-service';
import type { GitNotice } from './git-notice';
import { GitHubSyncControl } from './github-sync-control';
import { createGitHubSyncNotice } from './github-sync-outcome';
import { isGitHubSyncInFlight, markGitHubSyncInFlight } from './github-sync-registry';

// The age in the label depends on the clock, so the tests move time forward themselves.
beforeEach(() => void vi.useFakeTimers());
// Unmounts first, while the timers are still fake, so that intervals are cleared by the same clock
// that created them.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

const project = { id: 'proj_1', path: '/p', repository_full_name: 'ann/p' } as Project;
/**
 * Matches only the text and tone, so a notice may also carry an action.
 */
const notice = (message: string, tone: GitNotice['tone']) =>
  expect.objectContaining({ message, tone });

/**
 * Renders the control with a bridge that gives the supplied answer. The optional facts override
 * fields of the project, such as a repository that isn't linked yet.
 */
function open(answer: () => Promise<GitHubSyncAnswer>, facts: Partial<Project> = {}) {
  const syncGitHubRepo = vi.fn(answer);
  vi.stubGlobal('DesktopBridge', { syncGitHubRepo });
  const onNotice = vi.fn();
  const onProjectUpdated = vi.fn();
  const onAskAgent = vi.fn();
  const draw = (projectPath: string) => (
    <GitHubSyncControl
      {...{ projectPath, onNotice, onProjectUpdated, onAskAgent }}
      project={{ ...project, ...facts }}
      disabled={false}
      describeChat={() => ({ conversationTitle: 'Keep drafts' })}
    />
  );
  const { rerender } = render(draw('/p'));
  // Finds the button without a name, so it works only while there is exactly one on the page.
  // Tests with an open dialog look up buttons by name instead. The async act lets promises that
  // have already settled take effect.
  const click = () => act(async () => screen.getByRole('button').click());
  return {
    syncGitHubRepo,
    onNotice,
    onProjectUpdated,
    onAskAgent,
    click,
    // Stands for switching to another chat: the path changes, but the component stays mounted and
    // keeps the same callbacks.
    goTo: (path: string) => rerender(draw(path)),
  };
}

it('pushes to GitHub only once after two clicks, and shows the result for a while', async () => {
  // Each request replaces this function with the one that settles its own promise, so finish()
  // belongs to the latest request.
  let finish = (_: GitHubSyncAnswer) => {};
  const { syncGitHubRepo, onNotice, click } = open(() => new Promise((done) => (finish = done)));
  await click();
  // The first request is still pending here, so this click must not reach the bridge.
  await click();
  expect(syncGitHubRepo).toHaveBeenCalledExactlyOnceWith({
    projectId: 'proj_1',
    projectPath: '/p',
    conversationTitle: 'Keep drafts',
  });
  screen.getByText('Syncing GitHub…');
  expect(isGitHubSyncInFlight('proj_1')).toBe(true);
  await act(async () => finish({ success: true, branch: 'work' }));
  expect(isGitHubSyncInFlight('proj_1')).toBe(false);
  expect(onNotice).toHaveBeenLastCalledWith(notice('Synced to GitHub on work.', 'info'));
  screen.getByText('Synced · just now');
  // The success notice is cleared after a while, but the time in the button stays.
  await act(() => vi.advanceTimersByTimeAsync(5500));
  expect(onNotice).toHaveBeenLastCalledWith(null);
  // Now 125.5 seconds have passed since the sync. The label was last redrawn by the 30-second tick
  // at 120 seconds, which gives 2 minutes.
  await act(() => vi.advanceTimersByTimeAsync(120_000));
  screen.getByText('Synced · 2 min ago');
  await click();
  // A failed sync also removes the earlier sync time, so the button returns to its first label.
  await act(async () => finish({ success: false, error: 'GitHub has newer commits.' }));
  screen.getByText('Sync GitHub');
});

it('updates the project after its GitHub repository was created, or shows a warning if updating fails', async () => {
  // Differs from the answer's 'ann/p' only in upper and lower case, and must still count as the
  // same repository.
  const linked = { ...project, repository_full_name: 'Ann/P' };
  vi.spyOn(checkouts, 'refreshProjectCheckout').mockResolvedValue('checkout');
  const getProject = vi.spyOn(cloudApi, 'getProject').mockResolvedValue(linked);
  const answer = async () => ({ success: true as const, repositoryFullName: 'ann/p' });
  const { onNotice, onProjectUpdated, click } = open(answer, { repository_full_name: null });
  await click();
  expect(onProjectUpdated).toHaveBeenCalledExactlyOnceWith(linked);
  // The control still has the project without a repository, because the test doesn't pass the
  // updated one back. The second click therefore tries to refresh the link again, and this time
  // that fails.
  getProject.mockRejectedValue(new Error('offline'));
  await click();
  expect(onNotice).toHaveBeenLastCalledWith(
    notice(
      'The code was pushed to GitHub, but the project link could not be refreshed yet.',
      'warning',
    ),
  );
});

it('ignores the result of a sync if the user has switched to another chat, and allows the next sync', async () => {
  // Holds the reject function of the latest request, so that the test can let it fail after the
  // switch.
  let fail = (_: Error) => {};
  const { onNotice, click, goTo } = open(() => new Promise((_, refuse) => (fail = refuse)));
  await click();
  goTo('/q');
  // Forgets the notices up to the switch, so that the next check covers only the late failure.
  onNotice.mockClear();
  await act(async () => fail(new Error('gone')));
  expect(onNotice).not.toHaveBeenCalled();
  // The abandoned sync must not leave the control busy. Otherwise, this click would do nothing.
  await click();
  await act(async () => fail(new Error('gone')));
  expect(onNotice).toHaveBeenLastCalledWith(
    notice('Could not sync this project to GitHub. Your local files are safe.', 'error'),
  );
});

// The row with GITHUB_AUTH_REQUIRED is retryable, but still expects “Open Code Backup”, because a
// specific remedy goes before “Retry”. DETACHED_HEAD has no remedy and isn't retryable, so it gets
// no button.
it.each([
  ['REPOSITORY_UNAVAILABLE', false, 'Manage repository access'],
  ['GITHUB_AUTH_REQUIRED', true, 'Open Code Backup'],
  ['GITHUB_PUSH_NETWORK_FAILED', true, 'Retry'],
  ['DETACHED_HEAD', false, undefined],
  ['GITHUB_PUSH_REJECTED', false, 'Merge and sync'],
  ['OWN_COMMITS', false, 'Push anyway'],
  ['TAKEN_BACK', false, 'Continue without these commits'],
])('for the error %s (retryable: %s), offers the action "%s"', (code, retryable, label) => {
  const remedies = {
    retry() {},
    syncWithoutRemovedCommits() {},
    manageRepositories() {},
    openSettings() {},
  };
  const answer = { success: false as const, error: 'No.', code, retryable };
  expect(createGitHubSyncNotice(answer, remedies).action?.label).toBe(label);
});

it('clicking “Continue without these commits” twice asks the agent only once to resolve the conflicts', async () => {
  const answer = { success: false as const, error: 'Taken back.', code: 'TAKEN_BACK' };
  const { onAskAgent, onNotice, click, goTo } = open(async () => answer);
  const conflict = { success: false as const, error: 'Go on.', code: 'TAKEN_BACK_CONFLICTS' };
  const run = vi.spyOn(platformService, 'runGitAction').mockResolvedValue(conflict);
  await click();
  // Keeps the action of the notice, as a user would still see it, to run it several times below.
  const action = (onNotice.mock.lastCall?.[0] as GitNotice | undefined)?.action;
  // Both clicks happen before the first git action can finish, so the second one must be ignored.
  await act(async () => {
    action?.onClick();
    action?.onClick();
  });
  expect(onAskAgent).toHaveBeenCalledExactlyOnceWith('Go on.');
  expect(run).toHaveBeenCalledOnce();
  // The user opens another chat while the action is running. The action's prompt must not be sent to that other chat.
  await act(async () => {
    action?.onClick();
    goTo('/q');
  });
  expect(onAskAgent).toHaveBeenCalledOnce();
});

// The answer has no code. The other name alone is enough to choose this action.
it('offers to create a repository with another name if the first name is taken', async () => {
  const answer = { success: false as const, error: 'Taken.', otherName: 'p-2' };
  const { syncGitHubRepo, onNotice, click } = open(async () => answer);
  await click();
  const action = (onNotice.mock.lastCall?.[0] as GitNotice | undefined)?.action;
  expect(action?.label).toBe('Create “p-2”');
  await act(async () => action?.onClick());
  expect(syncGitHubRepo).toHaveBeenLastCalledWith(
    expect.objectContaining({ projectId: 'proj_1', projectPath: '/p', repositoryName: 'p-2' }),
  );
});

// One click on “Commit and sync” answers both questions, so the second request must carry the
// consent for the files and for the commits.
it("pushes the user's own files and commits to GitHub only after the user has agreed", async () => {
  const ownFiles = ['todo.txt'];
  const answers = [
    {
      success: false as const,
      error: 'Ask first.',
      ownFiles,
      isProjectFolder: true,
      ownCommits: { branch: 'main', subjects: ['Mine'] },
    },
    { success: true as const, branch: 'work' },
  ];
  // Each request takes the next answer: first the question, then the success.
  const { syncGitHubRepo, onNotice, click } = open(async () => answers.shift() as GitHubSyncAnswer);
  await click();
  // While the dialog waits for the user, the project doesn't count as being synced.
  expect(isGitHubSyncInFlight('proj_1')).toBe(false);
  await act(async () => screen.getByRole('button', { name: 'Commit and sync' }).click());
  expect(syncGitHubRepo).toHaveBeenLastCalledWith(
    expect.objectContaining({
      ownFiles: { names: ownFiles, takesAlong: true },
      sendsOwnCommits: true,
    }),
  );
  expect(onNotice).toHaveBeenLastCalledWith(notice('Synced to GitHub on work.', 'info'));
});

it('leaves files uncommitted if the user wants to push only the commits', async () => {
  const answers = [
    { success: false as const, error: 'Ask first.', uncommittedFiles: ['rest.txt'] },
    { success: true as const, branch: 'work' },
  ];
  const { syncGitHubRepo, click } = open(async () => answers.shift() as GitHubSyncAnswer);
  await click();
  // The pattern is anchored only at the start, so the dialog may continue with more text after the
  // file names.
  screen.getByText(/^These files aren’t committed yet: rest\.txt\./);
  await act(async () => screen.getByRole('button', { name: 'Leave out' }).click());
  expect(syncGitHubRepo).toHaveBeenLastCalledWith(
    expect.objectContaining({ includesUncommittedFiles: false }),
  );
});

// The failure has neither a code nor another name, so remedyFor gets as far as the check for
// unmerged commits.
it('asks the agent to merge commits that git could not merge', () => {
  const askAgent = vi.fn();
  const answer = { success: false as const, error: 'No.', unmerged: 'origin/main' };
  createGitHubSyncNotice(answer, { retry() {}, askAgent }).action?.onClick();
  expect(askAgent).toHaveBeenCalledWith(expect.stringContaining('Merge origin/main'));
});

// The registry counts syncs instead of storing a flag. Two marks give 2, and the first end lowers
// that to 1.
it('treats a project as being synced until all of its syncs have ended', () => {
  const ends = [markGitHubSyncInFlight('proj_2'), markGitHubSyncInFlight('proj_2')];
  ends[0]?.();
  // Ending the same mark again must not lower the count to 0 while the other sync is still
  // running.
  ends[0]?.();
  expect(isGitHubSyncInFlight('proj_2')).toBe(true);
  ends[1]?.();
  expect(isGitHubSyncInFlight('proj_2')).toBe(false);
});
