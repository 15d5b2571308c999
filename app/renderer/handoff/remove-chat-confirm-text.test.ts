/*
 * Checks the text that asks the user to confirm removing a chat, with the cloud service and the
 * desktop bridge stubbed. By default the chat has a worktree in /c on the branch idea, no handoff
 * status, and a failing request for actor statuses. Each test then replaces only the answers it is
 * about.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { toast } from '../kit';
import { cloudApi } from '../services/cloud/cloud-api';
import { describeUnmergedWork, removeChatConfirmText } from './remove-chat-confirm-text';
import { runtimeHandoffClient } from './runtime-handoff-client';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

beforeEach(() => {
  vi.spyOn(runtimeHandoffClient, 'getStatus').mockResolvedValue(null);
  const place = { branch: 'idea', base_branch: 'main', resolved_project_path: '/c' };
  const git = { mode: 'worktree', ...place };
  vi.spyOn(cloudApi, 'getActorStatuses').mockRejectedValue(new Error('Away'));
  vi.spyOn(cloudApi, 'getConversation').mockResolvedValue({ id: 'c', metadata: { git } } as never);
});

it.each([
  ['idea', 'unmerged changes will be kept: 1 commit in /c, on the branch idea.'],
  ['HEAD', 'unmerged changes will be kept: 1 commit in /c.'],
])(
  'the confirmation for removing a chat says where unmerged commits on the branch %s will be kept',
  async (branch, place) => {
    // The branch in the text comes from git's answer, not from the chat's metadata, which says
    // idea in both cases. For HEAD, the text names only the folder.
    const work = { success: true, branch, commitCount: 1, changedFileCount: 0 };
    vi.stubGlobal('DesktopBridge', { getUnmergedWork: async () => work });
    expect(await removeChatConfirmText('c', { hasUndo: false })).toContain(`${place}\n`);
  },
);

it('the confirmation for removing a chat that ran on another computer says that the other computer keeps any unmerged changes', async () => {
  const chat = await cloudApi.getConversation('c');
  const host_runtime = { device_id: 'desk', location: 'local' };
  const remote = { ...chat, host_runtime };
  vi.mocked(cloudApi.getConversation).mockResolvedValue(remote as never);
  expect(await removeChatConfirmText('c', { hasUndo: false })).toContain(
    'ran on another computer. If you remove it, any unmerged changes will be kept there, in /c, on the branch idea.',
  );
  // Clears the calls recorded so far, so that the last expectation covers only
  // describeUnmergedWork, which must not load a chat again if it already has metadata.
  vi.mocked(cloudApi.getConversation).mockReset();
  expect(await describeUnmergedWork([remote, remote] as never)).toMatch(/^2 chats ran on another/);
  const inCloud = { ...chat, host_runtime: { location: 'cloud' } };
  expect(await describeUnmergedWork([inCloud] as never)).toBe('');
  expect(cloudApi.getConversation).not.toHaveBeenCalled();
});

it('the confirmation for removing a chat doesn’t mention unmerged changes if git takes too long to find them', async () => {
  vi.useFakeTimers();
  vi.stubGlobal('DesktopBridge', { getUnmergedWork: () => new Promise(() => {}) });
  const loading = vi.spyOn(toast, 'loading');
  const dismiss = vi.spyOn(toast, 'dismiss');

  // Not awaited yet, because the stubbed git call never settles and the question is only answered
  // once the fake clock reaches the deadline.
  const question = removeChatConfirmText('c', { hasUndo: false });
  await vi.advanceTimersByTimeAsync(1000);
  expect(loading).toHaveBeenCalledWith('Checking for unmerged changes…');
  // 1000 + 4000 ms reaches the limit of 5000 ms for git. The timeout error is turned into null, so
  // the warning directly follows the question.
  await vi.advanceTimersByTimeAsync(4000);
  expect(await question).toMatch(/^Remove chat\?\nThis will permanently remove this chat\./);
  expect(dismiss).toHaveBeenCalledOnce();
});
