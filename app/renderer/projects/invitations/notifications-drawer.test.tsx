/*
 * Accepts an invitation in an open drawer and checks where the focus ends up. The cloud calls are
 * spies that work together: accepting changes what the list returns from then on, so the drawer
 * shows the invitation as accepted once the list is loaded again.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, render, screen } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { ThemeRoot } from '../../kit';
import { cloudApi } from '../../services/cloud/cloud-api';
import { NotificationsDrawer } from './notifications-drawer';
import { ProjectInvitationsProvider } from './project-invitations-provider';

const createInvitations = (status: string) =>
  [{ invitation_id: 'i', project_name: 'Shop', status }] as never;

it('keeps the focus in the drawer after an invitation was accepted, so that Escape still closes it', async () => {
  const list = vi.spyOn(cloudApi, 'listProjectInvitationNotifications');
  list.mockResolvedValue(createInvitations('pending'));
  vi.spyOn(cloudApi, 'acceptProjectInvitation').mockImplementation(async () => {
    list.mockResolvedValue(createInvitations('accepted'));
    return {};
  });
  render(
    <ThemeRoot>
      <QueryClientProvider client={new QueryClient()}>
        <ProjectInvitationsProvider onAccepted={() => {}}>
          <NotificationsDrawer accountEmail={null} open onOpenChange={() => {}} />
        </ProjectInvitationsProvider>
      </QueryClientProvider>
    </ThemeRoot>,
  );
  const accept = await screen.findByRole('button', { name: 'Accept' });
  // Calling `click()` doesn't move the focus, so the test first puts it on the button that is
  // about to disappear.
  accept.focus();
  act(() => accept.click());
  // The focus can only get lost once the button is gone, so the check has to wait for the new
  // text.
  await screen.findByText(/^Accepted/);
  expect(document.activeElement).toBe(screen.getByRole('complementary'));
});
