import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, renderHook, waitFor } from '@testing-library/react';
import type { ReactNode } from 'react';
import { expect, it, vi } from 'vitest';
import { toast } from '../../kit';
import { cloudApi } from '../../services/cloud/cloud-api';
import { useProjectInvitations } from './use-project-invitations';

const invitation = { invitation_id: 'i', project_name: 'Shop', status: 'pending' } as never;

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

  act(() => void window.dispatchEvent(new Event('focus')));
  await waitFor(() => expect(lists).toHaveLength(2));
  act(() => void result.current.act('i', 'accept'));
  await waitFor(() => expect(statuses()).toEqual(['accepted']));
  act(() => lists[1]?.([invitation]));
  expect(statuses()).toEqual(['accepted']);
  expect(onAccepted).toHaveBeenCalledTimes(1);

  accept.mockRejectedValue(new Error('This invitation is no longer available.'));
  act(() => void result.current.act('i', 'accept'));
  await waitFor(() => expect(result.current.error).toMatch(/no longer available/));
  expect(onAccepted).toHaveBeenCalledTimes(2);

  // The list no longer contains the invitation, so the error can't be shown next to the invitation. It must
  // be shown as a notification.
  const told = vi.spyOn(toast, 'error');
  act(() => lists.at(-1)?.([]));
  await waitFor(() => expect(told).toHaveBeenCalledWith('This invitation is no longer available.'));
  expect(result.current.error).toBeNull();
});
