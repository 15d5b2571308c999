/*
 * Sends the requests that list, add and remove a project's members, and those that list, answer
 * and cancel invitations. Most go through `read` or `send`, which throw the given error if the
 * response isn't OK; `read` also parses the JSON body. Accepting and declining share
 * `answerInvitation`, which calls `apiFetch` itself because its error depends on the status.
 * Nothing is kept between calls.
 */
import { apiFetch, jsonRequest } from '../../session/api-fetch';
import { apiPath, errorWithFixedMessage, errorWithMessage, read, send } from '../request';

type Answer = Record<string, unknown>;

export interface ProjectMember {
  user_id: string;
  email: string;
  display_name: string | null;
  role: 'owner' | 'member';
}

export interface ProjectMembershipState {
  members: ProjectMember[];
  invitations: { invitation_id: string; email: string; email_status: string }[];
}

/** A project invitation that the signed-in user has received. */
export interface ProjectInvitation {
  invitation_id: string;
  project_name: string;
  invited_by: string | null;
  invited_by_email?: string | null;
  invited_email: string;
  status: 'pending' | 'accepted' | 'declined';
  created_at: string;
  responded_at: string | null;
}

/** Accepts or declines an invitation. If it no longer exists, throws an error that says so. */
async function answerInvitation(
  id: string,
  answer: 'accept' | 'decline',
  texts: { gone: string; failed: string },
): Promise<Response> {
  // `apiPath` encodes the ID, so an ID of `a/b` with the answer `accept` gives
  // `/projects/invitations/a%2Fb/accept`.
  const path = `${apiPath`/projects/invitations/${id}`}/${answer}`;
  const response = await apiFetch(path, { method: 'POST' });
  if (response.ok) return response;
  // With status 404 the user sees `texts.gone`, whatever the service wrote. With any other status
  // the service's own message comes first, and `texts.failed` is only the fallback.
  const refusal =
    response.status === 404 ? errorWithFixedMessage(texts.gone) : errorWithMessage(texts.failed);
  // The promise from `refusal` can only reject, so callers get a `Response` only if the service
  // agreed.
  return refusal(response);
}

export const membershipRequests = {
  getProjectMembershipState: (projectId: string) =>
    read<ProjectMembershipState>(
      apiPath`/projects/${projectId}/memberships`,
      errorWithMessage('Failed to load project access'),
    ),

  addProjectMember: (projectId: string, email: string) =>
    read<Answer>(
      apiPath`/projects/${projectId}/members`,
      errorWithMessage('Failed to add project member'),
      jsonRequest('POST', { email }),
    ),

  listProjectInvitationNotifications: () =>
    read<ProjectInvitation[]>(
      '/projects/invitations/notifications',
      errorWithMessage('Failed to load notifications'),
    ),

  async acceptProjectInvitation(invitationId: string): Promise<Answer> {
    const response = await answerInvitation(invitationId, 'accept', {
      gone: 'This invitation is no longer available. Your project list has been refreshed.',
      failed: 'Could not accept invitation. Please retry.',
    });
    return response.json();
  },

  async declineProjectInvitation(invitationId: string): Promise<void> {
    await answerInvitation(invitationId, 'decline', {
      gone: 'This invitation is no longer available.',
      failed: 'Could not reject invitation. Please retry.',
    });
  },

  async revokeProjectInvitation(projectId: string, invitationId: string): Promise<void> {
    // Uses `send` instead of `read` because the body isn't needed: parsing an empty body as JSON
    // would throw an error after a successful deletion.
    await send(
      apiPath`/projects/${projectId}/invitations/${invitationId}`,
      { method: 'DELETE' },
      errorWithMessage('Failed to cancel invitation'),
    );
  },

  async revokeProjectMember(projectId: string, memberId: string): Promise<void> {
    await send(
      apiPath`/projects/${projectId}/members/${memberId}`,
      { method: 'DELETE' },
      errorWithMessage('Failed to revoke project member'),
    );
  },
};
