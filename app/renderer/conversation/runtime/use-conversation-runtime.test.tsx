/*
 * Tests how useConversationRuntime keeps a chat on another person's computer up to date. The
 * hook's callbacks write to one list, conversations as pairs of ID and host status and errors as
 * plain messages, so the tests compare both the content and the order of what the hook reports.
 * Changes reach the hook in three ways: a reload from the service, a window event about a lost
 * host, and a request to prepare the workspace.
 */
import { QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, renderHook } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { authChannels } from '../../../shared/channels/auth';
import { createAccountQueryClient } from '../../services/cloud/account-query-client';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { hostOperationClient } from '../../services/cloud/host-operations/host-operation-client';
import { HOST_UNAVAILABLE_EVENT } from '../../services/cloud/host-operations/run-host-operation';
import { createServiceResponse, stubCloudService } from '../../services/cloud/service-fixture';
import { AuthProvider } from '../../services/session/auth-provider';
import { createSessionSnapshot } from '../../services/session/session-fixture';
import { useConversationRuntime } from './use-conversation-runtime';

/**
 * Prompts are accepted only if the status is "connected", so the two facts can't contradict each
 * other.
 */
const shared = (id: string, status: string): Conversation => ({
  id,
  title: null,
  project_id: null,
  status: 'active',
  access_role: 'collaborator',
  host_runtime: { location: 'local', status },
  runtime_access: { placement: 'device', can_submit: status === 'connected' },
});

// The real timers have to be restored because one test switches to fake ones, which would stall
// the tests after it.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

/**
 * Takes a function instead of a value, so a test can change the answer between requests or return
 * a promise that never settles.
 */
async function openChat(answer: () => unknown) {
  const { bridge } = stubCloudService(answer);
  bridge.answer(authChannels.bootstrapSession, () => createSessionSnapshot());
  const client = createAccountQueryClient('ada');
  // The ID of the open chat. Tests change it without rendering again, as the hook receives the
  // reference itself.
  const active: { current: string | null } = { current: 'c' };
  const reported: unknown[] = [];
  const inputs = {
    conversation: shared('c', 'offline'),
    viewerId: 'ada',
    sessionId: null,
    projectPath: null,
    activeConversationIdRef: active,
    setConversation: () => {},
    onConversationUpdated: ({ id, host_runtime }: Conversation) =>
      reported.push([id, host_runtime?.status]),
    // Null is recorded too, since it is how the hook clears an earlier message.
    onError: (message: string | null) => reported.push(message),
    reloadProjection: async () => {},
  };
  const { result } = renderHook(() => useConversationRuntime(inputs), {
    wrapper: ({ children }: { children: ReactNode }) => (
      <AuthProvider>
        <QueryClientProvider client={client}>{children}</QueryClientProvider>
      </AuthProvider>
    ),
  });
  // Lets the session and the first requests settle before a test begins.
  await act(async () => {});
  return { result, heard: reported, active };
}

it("a change of the host computer's status is reported only for the open chat", async () => {
  let answer: unknown = shared('c', 'connected');
  const { result, heard, active } = await openChat(() => answer);
  await act(() => result.current.reloadRuntimeContext());
  // A failed reload adds one message to the list and no conversation, so the last known status
  // stays in place.
  answer = createServiceResponse({ detail: 'No' }, 500);
  await act(() => result.current.reloadRuntimeContext());
  expect(heard).toEqual([['c', 'connected'], expect.any(String)]);
  expect(result.current.isRefreshingHostRuntime).toBe(false);

  const lose = (conversation: Conversation) =>
    act(async () =>
      window.dispatchEvent(new CustomEvent(HOST_UNAVAILABLE_EVENT, { detail: { conversation } })),
    );
  // Empties the list in place. The callbacks hold on to this same array, so a new one would stay
  // empty.
  heard.length = 0;
  // This event is about a chat that isn't open, so only the next one is reported.
  await lose(shared('other', 'offline'));
  await lose(shared('c', 'offline'));
  expect(heard).toEqual([['c', 'offline']]);
  // The hook was rendered for "c", but the reference now names another chat, so an event about "c"
  // no longer counts.
  active.current = 'other';
  await lose(shared('c', 'offline'));
  expect(heard).toHaveLength(1);
});

it("shows no error if the service takes too long to report the status of the host's computer", async () => {
  // The service never answers, so only the hook's own time limit can end the reload.
  const { result, heard } = await openChat(() => new Promise(() => {}));
  // Switched on before the reload starts, so that its time limit runs on the fake clock.
  vi.useFakeTimers();
  // Not awaited yet, because the promise can't settle until the clock has been moved forward
  // below.
  const refreshed = result.current.reloadRuntimeContext();
  await act(() => vi.advanceTimersByTimeAsync(5000));
  await act(() => refreshed);
  expect(heard).toEqual([]);
  expect(result.current.isRefreshingHostRuntime).toBe(false);
});

it('asks the host to prepare the workspace again, and shows the result', async () => {
  const { result, heard } = await openChat(() => createServiceResponse({}, 500));
  const provision = vi.spyOn(hostOperationClient, 'provisionOwnerHostedWorkspace');
  const conversation = shared('c', 'connected');
  // The empty error text makes the hook report its default message. The conversation is reported
  // even though the preparation has failed.
  provision.mockResolvedValueOnce({ success: false, error: '', conversation });
  await act(async () => result.current.access.retryWorkspaceProvisioning());
  provision.mockResolvedValueOnce({ success: true, conversation });
  await act(async () => result.current.access.retryWorkspaceProvisioning());
  // In both attempts the conversation comes before the outcome. The final null removes the
  // progress message after the success.
  expect(heard).toEqual([
    'Preparing workspace...',
    ['c', 'connected'],
    'The host could not prepare the workspace.',
    'Preparing workspace...',
    ['c', 'connected'],
    null,
  ]);
  expect(result.current.access.isProvisioningWorkspace).toBe(false);
});
