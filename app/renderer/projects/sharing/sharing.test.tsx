/*
 * Tests sharing from the parsing of addresses up to the rendered dialog. The cloud API is replaced
 * method by method with spies, while the share targets, the session and the checks run for real.
 * The dialog test is one long sequence in which each step builds on the state left by the one
 * before.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { cloudApi } from '../../services/cloud/cloud-api';
import { userRealtimeChannel } from '../../services/realtime/user-realtime-channel';
import {
  allowlistDeliveryLabel,
  createChatShareTarget,
  inviteSendFailureText,
} from './chat-share-target';
import { createProjectShareTarget, getShareDialogHints, projectLink } from './project-share-target';
import {
  addRecipients,
  joinRecipientList,
  splitEmailList,
  splitRecipientInput,
} from './recipients';
import { ShareDetails } from './share-details';
import { SharingChecks } from './sharing-checks';

/**
 * An owner's project with a path but without the shareable mark, which is the case where
 * SharingChecks has to ask the service. The cast lets this partial object stand in for a full
 * project.
 */
const project = {
  id: 'p',
  name: 'Shop',
  shareable: false,
  path: '/shop',
  access_role: 'owner',
} as never;

// Hides the errors that the session logs when a change fails. The void matters: Vitest would take
// a function returned from beforeEach, and a spy is one, as a cleanup step to call.
beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => {}));
afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
});

it('parses email addresses that are typed or pasted', () => {
  // Runs of separators count as one, and blanks at either end yield no empty addresses.
  expect(splitEmailList(' a@b.c, d@e.f;;\ng@h.i ')).toEqual(['a@b.c', 'd@e.f', 'g@h.i']);
  // Without a separator after it, the last address still counts as being typed. The trailing comma
  // in the next case completes it.
  expect(splitRecipientInput('a@b.c,d@e')).toEqual({ complete: ['a@b.c'], typed: 'd@e' });
  expect(splitRecipientInput('a@b.c,d@e.f,')).toEqual({ complete: ['a@b.c', 'd@e.f'], typed: '' });
  // The spelling that was in the list first wins.
  expect(addRecipients(['A@b.c'], ['a@B.c', 'd@e.f'])).toEqual(['A@b.c', 'd@e.f']);
  expect([['a'], ['a', 'b'], ['a', 'b', 'c']].map(joinRecipientList)).toEqual([
    'a',
    'a and b',
    '3 recipients',
  ]);
});

it('creates a project link only if other computers can open the page’s address', () => {
  // The existing query must survive next to the added parameter.
  expect(projectLink('p', 'https://app.example.com/chat/1?x=1')).toBe(
    'https://app.example.com/chat/1?x=1&project=p',
  );
  expect(projectLink('p', 'http://127.0.0.1:5174/')).toBeNull();
  expect(projectLink('p', 'file:///opt/index.html')).toBeNull();
});

// The last column tells whether the dialog offers a link to copy, which it doesn't for a service
// on this computer.
it.each([
  [
    'http://127.0.0.1:8000',
    /^Only people with a Vostrel account on this computer can join\./,
    false,
  ],
  ['https://api.example.com', /^Invitees receive an email/, true],
])('explains who can accept an invitation from the service at %s', (address, hint, hasLink) => {
  const hints = getShareDialogHints(address);
  expect(hints.hint).toMatch(hint);
  expect(hints.hint).toContain('run on your computer and use your AI accounts.');
  expect(hints.linkHint !== null).toBe(hasLink);
});

it('tells which recipients an email did not reach', () => {
  // Builds a failed notification, in which a case can override single fields.
  const email = (to: string, changes = {}) =>
    ({ recipient_email_normalized: to, status: 'failed', ...changes }) as never;
  expect(inviteSendFailureText([email('a'), email('b', { error_message: 'Full.' })])).toBe(
    'Email was not sent to a and b. Full.',
  );
  // Undefined stands for a person for whom there is no email notification.
  expect(allowlistDeliveryLabel(undefined)).toBe('Shared · not emailed');
  expect(allowlistDeliveryLabel(email('a', { status: 'retrying' }))).toBe('Shared · sending...');
  // A failed delivery has to show even though sending succeeded.
  expect(allowlistDeliveryLabel(email('a', { status: 'sent', delivery_status: 'failed' }))).toMatch(
    /failed/,
  );
});

it('checks only once whether a project can be shared, unless a new check is forced', async () => {
  // The checkout refresh itself is not mocked, so the API call and the desktop bridge it relies on
  // are. The number of register calls then shows how many checks really went out.
  const register = vi
    .spyOn(cloudApi, 'registerProjectCheckout')
    .mockResolvedValue({ id: 'b', project_id: 'p' } as never);
  // Fails the first read only, so the later results depend on whether this failure is remembered.
  vi.spyOn(cloudApi, 'getProject').mockRejectedValueOnce(new Error('Away.'));
  vi.stubGlobal('DesktopBridge', {
    getProjectCheckoutRegistration: async () => ({
      success: true,
      checkout: { origin_runtime_id: 'r' },
    }),
  });
  const checks = new SharingChecks();
  const failed = { status: 'check_failed', reason: 'Away.' };
  // Both checks start before any result exists, so the single register call proves that they
  // shared one request.
  expect(await Promise.all([checks.check(project), checks.check(project)])).toEqual([
    failed,
    failed,
  ]);
  // This one comes from the remembered failure, as the call count of 1 confirms.
  expect(await checks.check(project)).toEqual(failed);
  expect(register).toHaveBeenCalledTimes(1);

  const shareable = { id: 'p', shareable: true } as never;
  vi.mocked(cloudApi.getProject).mockResolvedValue(shareable);
  // Without force, the failure would still be returned here, although the service would now
  // answer.
  expect(await checks.check(project, { force: true })).toEqual({
    status: 'available',
    project: shareable,
  });
  // Blocked by the role alone, even though an available result for the same id was just stored.
  const member = { ...(project as object), access_role: 'member' } as never;
  expect(await checks.check(member)).toMatchObject({ status: 'blocked' });
});

it('shares by email, keeps invalid addresses in the field, and shows which invitations failed', async () => {
  const onMutated = vi.fn();
  const read = vi.spyOn(cloudApi, 'getProjectMembershipState').mockResolvedValue({
    members: [{ user_id: 'u', email: 'host@x.y', display_name: null, role: 'owner' }],
    invitations: [{ invitation_id: 'i', email: 'new@x.y', email_status: 'failed' }],
  });
  // Takes precedence over the default answer for one call, so the first load fails and the dialog
  // offers Retry.
  read.mockRejectedValueOnce(new Error('Away.'));
  // Only one address fails, which allows a partly successful invitation to be tested below.
  const add = vi.spyOn(cloudApi, 'addProjectMember').mockImplementation(async (_id, email) => {
    if (email === 'bad@x.y') throw new Error('Unknown.');
    return {};
  });
  render(
    <ShareDetails target={createProjectShareTarget(project)} headingId="h" onMutated={onMutated} />,
  );
  fireEvent.click(await screen.findByRole('button', { name: 'Retry' }));
  expect(await screen.findByText('Invited · email failed')).toBeTruthy();
  // The owner's entry can be neither removed nor resent, so its row must offer no actions.
  expect(screen.queryByRole('button', { name: 'Actions for host@x.y' })).toBeNull();

  const field = screen.getByLabelText<HTMLInputElement>('Email addresses');
  const share = () => fireEvent.click(screen.getByRole('button', { name: 'Share' }));
  // The comma completes the address, so it becomes a tag at once and has a button to remove it.
  fireEvent.change(field, { target: { value: 'wrong@x.y, ' } });
  fireEvent.click(screen.getByRole('button', { name: 'Remove wrong@x.y' }));
  expect(document.activeElement).toBe(field);
  // Has no separator and therefore stays typed text. Sharing must include it in the validation and
  // stop before any request.
  fireEvent.change(field, { target: { value: 'nonsense' } });
  share();
  expect(await screen.findByText(/Enter a valid email/)).toBeTruthy();
  expect(add).not.toHaveBeenCalled();

  // The first address becomes a tag and the second stays in the input, yet both must be sent.
  fireEvent.change(field, { target: { value: 'a@x.y, bad@x.y' } });
  share();
  expect(await screen.findByText('bad@x.y: Unknown.')).toBeTruthy();
  // A partial success counts as one change, and the refused attempt before it counts as none.
  expect(onMutated).toHaveBeenCalledTimes(1);
  // The field is cleared only after the session's promise has resolved, which can be later than
  // the error message appears, hence the wait.
  await waitFor(() => expect(field.value).toBe(''));
  expect(screen.queryByText('a@x.y')).toBeNull();

  const joined = { user_id: 'n', email: 'new@x.y', display_name: null, role: 'member' } as const;
  // Later reads report the invited person as a member. Nothing in the dialog is clicked after
  // this, so the new status can only appear through a reload.
  read.mockResolvedValue({ members: [joined], invitations: [] });
  userRealtimeChannel.emit('projectAccessChanged', { projectId: 'p', action: 'granted' });
  await screen.findByText('Project member');
});

it('a collaborator who was invited by email appears only once in the list of people with access to a chat', async () => {
  vi.spyOn(cloudApi, 'createOrGetShareLink').mockResolvedValue({ invite_url: 'https://x/i' });
  const active = { status: 'active' };
  // The first address is both a collaborator and on the allowlist, and the third is revoked. The
  // roster should therefore hold two people, not four.
  vi.spyOn(cloudApi, 'getCollaborationState').mockResolvedValue({
    collaborators: [{ id: 'c', user_id: 'u', email_normalized: 'a@x.y', ...active }],
    allowlist: [
      { id: 'l1', email_normalized: 'a@x.y', ...active },
      { id: 'l2', email_normalized: 'b@x.y', ...active },
      { id: 'l3', email_normalized: 'c@x.y', status: 'revoked' },
    ],
    share_link: null,
  });
  // With no notifications, the person who is only on the allowlist counts as not emailed.
  vi.spyOn(cloudApi, 'listInvitationNotifications').mockResolvedValue([]);
  const revoke = vi.spyOn(cloudApi, 'revokeAllowedEmail').mockResolvedValue({});
  const { roster, link } = await createChatShareTarget({ id: 'x' } as never).read();
  expect(link).toBe('https://x/i');
  expect(roster.map(({ email, status }) => `${email} ${status}`)).toEqual([
    'a@x.y Access granted',
    'b@x.y Shared · not emailed',
  ]);
  // Removing the merged entry must revoke the allowlist entry l1, which shows that it kept that id
  // and not just the collaborator's.
  await roster[0]?.remove?.();
  expect(revoke).toHaveBeenCalledWith('x', 'l1');
});
