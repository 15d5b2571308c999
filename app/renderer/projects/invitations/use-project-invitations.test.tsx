/*
 * Tests the invitations hook against a mocked cloud API whose list requests stay open until the
 * test answers them. That control over timing lets the tests report changes during a request, or
 * deliver an old list after an answer. Window focus events stand for reported changes.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, renderHook, waitFor } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { toast } from '../../kit';
import { cloudApi } from '../../services/cloud/cloud-api';
import { useProjectInvitations } from './use-project-invitations';

/**
 * Holds only the fields that these tests use; the cast to `never` lets it pass as a full
 * invitation.
 */
const invitation = { invitation_id: 'i', project_name: 'Shop', status: 'pending' } as never;

afterEach(() => {
  // Unmounts the hook, which also removes its focus listener; otherwise the next test's events
  // would reach it too.
  cleanup();
  vi.restoreAllMocks();
});

interface ListRequest {
  resolve(list: never[]): void;
  reject(error: Error): void;
}

/** Renders the hook. The test answers each request for the list. */
function openInvitations() {
  const requests: ListRequest[] = [];
  vi.spyOn(cloudApi, 'listProjectInvitationNotifications').mockImplementation(
    () => new Promise((resolve, reject) => requests.push({ resolve, reject })),
  );
  // A new client for each call keeps one test's cached list out of the next.
  const client = new QueryClient();
  const wrapper = ({ children }: { children: ReactNode }) => (
    <QueryClientProvider client={client}>{children}</QueryClientProvider>
  );
  const { result } = renderHook(() => useProjectInvitations(() => {}), { wrapper });
  return { requests, result };
}

const reportChange = () => act(() => void window.dispatchEvent(new Event('focus')));

it('loads the invitations exactly once more if several changes are reported during a request', async () => {
  const { requests, result } = openInvitations();
  const names = () => result.current.invitations.map(({ invitation_id }) => invitation_id);
  await waitFor(() => expect(requests).toHaveLength(1));
  // In the first round, two changes arrive while request 1 is open: the count stays 1, and
  // answering it starts request 2. The second round does the same with requests 2 and 3.
  for (const expectedCount of [2, 3]) {
    reportChange();
    reportChange();
    expect(requests).toHaveLength(expectedCount - 1);
    await act(async () => requests.at(-1)?.resolve([invitation]));
    await waitFor(() => expect(names()).toEqual(['i']));
    await waitFor(() => expect(requests).toHaveLength(expectedCount));
  }
  await act(async () => requests.at(-1)?.resolve([]));
  await waitFor(() => expect(names()).toEqual([]));
  // No change was reported during the third request, so no fourth one follows.
  expect(requests).toHaveLength(3);
});

it('shows the error until the invitations could be loaded', async () => {
  const { requests, result } = openInvitations();
  await waitFor(() => expect(requests).toHaveLength(1));
  expect(result.current).toMatchObject({ loading: true, error: null });
  await act(async () => requests[0]?.reject(new Error('Away')));
  await waitFor(() => expect(result.current.error).toMatch(/Could not refresh/));
  reportChange();
  await waitFor(() => expect(requests).toHaveLength(2));
  // The second request is still open here: the old error stays visible, and the hook doesn't go
  // back to its first loading state.
  expect(result.current).toMatchObject({ loading: false, error: expect.any(String) });
  await act(async () => requests[1]?.resolve([]));
  await waitFor(() => expect(result.current).toMatchObject({ loading: false, error: null }));
});

it('keeps the answer to an invitation even if an older list arrives afterwards', async () => {
  const lists: ((list: never[]) => void)[] = [];
  vi.spyOn(cloudApi, 'listProjectInvitationNotifications').mockImplementation(
    () => new Promise((resolve) => lists.push(resolve)),
  );
  const accept = vi.spyOn(cloudApi, 'acceptProjectInvitation').mockResolvedValue({});
  const onAccepted = vi.fn();
  const client = new QueryClient();
  const wrapper = ({ children }: { children: ReactNode }) => (
    <QueryClientProvider client={client}>{children}</QueryClientProvider>
  );
  const { result } = renderHook(() => useProjectInvitations(onAccepted), { wrapper });
  const statuses = () => result.current.invitations.map(({ status }) => status);
  await waitFor(() => expect(lists).toHaveLength(1));
  act(() => lists[0]?.([invitation]));
  await waitFor(() => expect(statuses()).toEqual(['pending']));

  // Opens a second list request before the answer, so that its list will still say "pending".
  act(() => void window.dispatchEvent(new Event('focus')));
  await waitFor(() => expect(lists).toHaveLength(2));
  act(() => void result.current.act('i', 'accept'));
  await waitFor(() => expect(statuses()).toEqual(['accepted']));
  // Delivers the older list only now. Accepting has cancelled that request, so its result must not
  // replace the accepted status.
  act(() => lists[1]?.([invitation]));
  expect(statuses()).toEqual(['accepted']);
  expect(onAccepted).toHaveBeenCalledTimes(1);

  accept.mockRejectedValue(new Error('This invitation is no longer available.'));
  act(() => void result.current.act('i', 'accept'));
  await waitFor(() => expect(result.current.error).toMatch(/no longer available/));
  // The failed second attempt is reported as well, hence two calls.
  expect(onAccepted).toHaveBeenCalledTimes(2);

  // The list no longer contains the invitation, so the error can't be shown next to the invitation. It must
  // be shown as a notification.
  const told = vi.spyOn(toast, 'error');
  // Answers the reload that the failed attempt started, which is the newest request.
  act(() => lists.at(-1)?.([]));
  await waitFor(() => expect(told).toHaveBeenCalledWith('This invitation is no longer available.'));
  expect(result.current.error).toBeNull();
});
