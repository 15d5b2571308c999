/*
 * Removes members, lists members and invitations, and records answers to invitations. Changes are
 * written to the store first and reported through access.project afterwards, so that a window that
 * reloads finds the new state. The functions share no state of their own and read the stores on
 * each call.
 */
import { CloudError } from '../service-module';
import type { ProjectInvitationRow } from './project-store';
import type { ProjectServices } from './projects';

export const createInvitationNotFoundError = () =>
  new CloudError(404, 'invitation_not_found', 'This invitation is no longer available.');

/** Manages the members of projects and their invitations. */
export function createProjectMemberManager({ accounts, projects, access, chats }: ProjectServices) {
  function removeMember(projectId: string, memberId: string): void {
    // Read before the removal, so the list still contains the person who leaves. The loop below
    // skips that person, who gets 'revoked' instead.
    const others = projects.members(projectId).map((member) => member.account_id);
    // The deletion is passed as a callback, so that handing over the member's chats and ending the
    // membership happen as one operation.
    chats.handOver(projectId, memberId, () => projects.removeMember(projectId, memberId));
    access.project(memberId, projectId, 'revoked');
    for (const userId of others) {
      if (userId !== memberId) access.project(userId, projectId, 'granted');
    }
  }

  /**
   * Returns whether the invitation reaches its recipient. The service sends no emails, so only people who already have
   * an account see it.
   */
  const emailStatus = (invitation: ProjectInvitationRow) =>
    accounts.byEmail(invitation.email) ? 'sent' : 'failed';

  const membershipsOf = (projectId: string) => ({
    members: projects.members(projectId).flatMap(({ account_id, role }) => {
      const account = accounts.byId(account_id);
      // A membership whose account can't be found is left out of the list.
      if (!account) return [];
      const { primary_email, display_name } = account;
      return [{ user_id: account_id, email: primary_email, display_name, role }];
    }),
    invitations: projects.pendingInvitationsOf(projectId).map((invitation) => ({
      invitation_id: invitation.id,
      email: invitation.email,
      email_status: emailStatus(invitation),
    })),
  });

  // Returns answered invitations as well as pending ones, so the receiver has to look at the
  // status.
  function invitationsFor(userId: string) {
    const account = accounts.byId(userId);
    return projects.invitationsFor(account?.primary_email ?? '').map((invitation) => {
      const inviter = accounts.byId(invitation.invited_by);
      return {
        invitation_id: invitation.id,
        project_name: invitation.project_name,
        invited_by: inviter?.display_name ?? '',
        invited_by_email: inviter?.primary_email ?? null,
        invited_email: invitation.email,
        status: invitation.status,
        created_at: invitation.created_at,
        responded_at: invitation.responded_at,
      };
    });
  }

  /** Accepts or declines an invitation, and returns the project's ID. */
  function answerInvitation(
    userId: string,
    invitationId: string,
    status: 'accepted' | 'declined',
  ): string {
    const invitation = projects.invitation(invitationId);
    // If neither the invitation nor the account exists, this compares undefined with undefined and
    // is true. That is why the invitation is also checked on its own.
    const addressed = invitation?.email === accounts.byId(userId)?.primary_email;
    // The answer is written last, after the address has matched. A missing invitation, one for
    // somebody else and one already answered give the same error, so the caller can't tell them
    // apart.
    if (!invitation || !addressed || !projects.respond(invitation, userId, status)) {
      throw createInvitationNotFoundError();
    }
    const projectId = invitation.project_id;
    // Read after the answer, so a person who has just accepted is included. After a refusal, the
    // existing members are still told, because their list of pending invitations has changed.
    for (const member of projects.members(projectId)) {
      access.project(member.account_id, projectId, 'granted');
    }
    return projectId;
  }

  return { removeMember, membershipsOf, invitationsFor, answerInvitation };
}
