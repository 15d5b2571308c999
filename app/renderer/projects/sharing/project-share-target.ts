/*
 * Turns a project into the texts and functions that the share dialog works with. The hints are
 * fixed when createProjectShareTarget runs, whereas read fetches members and invitations anew on
 * each call and derives the link from the page's address at that moment. Roster entries carry
 * their own remove and resend functions, already bound to the project's id, so the dialog can act
 * on a person without knowing the cloud calls behind it.
 */
import { isLoopbackUrl } from '../../../shared/loopback-url';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { ProjectMembershipState } from '../../services/cloud/projects/membership-requests';
import type { Project } from '../../services/cloud/projects/project';
import { API_BASE_URL } from '../../services/session/window-settings';
import { inviteErrorText } from './invite-error-text';
import {
  AGENTS_RUN_ON_YOUR_COMPUTER,
  type InviteRosterEntry,
  type ShareTarget,
} from './share-target';

/**
 * A status without an entry here is shown as “Invited · sending email” by projectRoster.
 */
const invitationStatus: Record<string, string> = {
  failed: 'Invited · email failed',
  sent: 'Invited · awaiting acceptance',
};

/** Returns a link that opens the project on any computer, or null if there is none. */
export function projectLink(projectId: string, address: string = location.href): string | null {
  const link = new URL(address);
  // A page opened from a file fails the protocol test, and one served over http from this computer
  // fails the loopback test. Either way there is no link.
  if (!/^https?:$/.test(link.protocol) || isLoopbackUrl(address)) return null;
  // Replaces a project parameter that is already there and keeps the others, so “?x=1” becomes
  // “?x=1&project=p”.
  link.searchParams.set('project', projectId);
  return link.href;
}

function projectRoster(
  projectId: string,
  { members, invitations }: ProjectMembershipState,
): InviteRosterEntry[] {
  // The key prefixes keep a member and an invitation apart even if their ids are equal.
  return [
    ...members.map(({ user_id, email, display_name, role }) => ({
      key: `project-member:${user_id}`,
      email: email || display_name || user_id,
      isPending: false,
      status: role === 'owner' ? 'Host' : 'Project member',
      ...(role !== 'owner' && {
        // The owner's entry lacks this function altogether, because spreading false adds no
        // property.
        remove: () => cloudApi.revokeProjectMember(projectId, user_id),
      }),
    })),
    ...invitations.map(({ invitation_id, email, email_status }) => ({
      key: `project-invitation:${invitation_id}`,
      email,
      isPending: true,
      status: invitationStatus[email_status] ?? 'Invited · sending email',
      isFailed: email_status === 'failed',
      // Resending repeats the call that made the invitation, with the same email address.
      async resend() {
        await cloudApi.addProjectMember(projectId, email);
      },
      remove: () => cloudApi.revokeProjectInvitation(projectId, invitation_id),
    })),
  ];
}

/**
 * Returns the explanations in the share dialog. They depend on the service's address, because other people can't reach
 * a service that runs on this computer.
 */
export const getShareDialogHints = (
  cloudServiceUrl: string,
): Pick<ShareTarget, 'hint' | 'linkHint' | 'emptyHint'> =>
  isLoopbackUrl(cloudServiceUrl)
    ? {
        hint: `Only people with a Vostrel account on this computer can join. ${AGENTS_RUN_ON_YOUR_COMPUTER} People on other computers can clone the project from GitHub and import it into Vostrel there.`,
        linkHint: null,
        emptyHint: 'Share by email above.',
      }
    : {
        hint: `Invitees receive an email and must accept the invitation in Vostrel after verifying that email. Members can access all existing and future conversations in this project. ${AGENTS_RUN_ON_YOUR_COMPUTER}`,
        linkHint:
          'Or share this project link manually — it still requires sign-in with a shared email.',
        emptyHint: 'Share by email above, or copy the project link below.',
      };

export const createProjectShareTarget = ({ id }: Project): ShareTarget => ({
  heading: 'Share project',
  ...getShareDialogHints(API_BASE_URL),
  async read() {
    const state = await cloudApi.getProjectMembershipState(id);
    return { roster: projectRoster(id, state), link: projectLink(id) };
  },
  async invite(emails) {
    // Each request turns its own rejection into a message, so one failure neither stops the others
    // nor hides their results. Successes become null and are filtered out: if only the second of
    // two addresses fails, the result is that address with its error text.
    const failures = await Promise.all(
      emails.map((email) =>
        cloudApi.addProjectMember(id, email).then(
          () => null,
          (error) => `${email}: ${inviteErrorText(error, 'Failed to send invite')}`,
        ),
      ),
    );
    return failures.filter(Boolean).join(' ') || null;
  },
});
