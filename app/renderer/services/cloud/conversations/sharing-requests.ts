/*
 * Builds and sends the requests for sharing a chat: reading its participants and access, inviting
 * people by link or email, and withdrawing access. Each method passes a path, a maker of the error
 * for a failed request and, unless it only reads, the request options to `read`. Methods for the
 * host's side start from a chat ID, while an invited user has only a token and learns the chat's
 * ID from the answer to `joinInvite`. The two methods that send email also add an idempotency
 * header, each with its own label.
 */
import { jsonRequest } from '../../session/api-fetch';
import { createIdempotencyHeader } from '../idempotency-key';
import { apiPath, errorWithDetails, errorWithMessage, read } from '../request';

type Answer = Record<string, unknown>;

/**
 * `share_link` can be null, so check it before using `invite_url`. `createOrGetShareLink` is typed
 * to answer with a link.
 */
export interface CollaborationState {
  collaborators: { id: string; user_id: string; email_normalized: string; status: string }[];
  allowlist: { id: string; email_normalized: string; status: string }[];
  share_link: { invite_url: string } | null;
}

/** The delivery status of an invitation that was sent by email. */
export interface InvitationEmail {
  recipient_email_normalized: string;
  status: 'sent' | 'failed' | 'pending' | 'retrying';
  delivery_status: string | null;
  error_code: string | null;
  error_message: string | null;
  resend_available_at: string | null;
  [field: string]: unknown;
}

export interface ConversationParticipant {
  user_id: string;
  email: string;
  display_name: string | null;
  role: string;
  [field: string]: unknown;
}

export interface InvitePreview {
  title: string;
  host_display_name: string | null;
  /** The email address of the person who shares the chat. Only set if the signed-in user was invited to the chat. */
  host_email?: string | null;
  /** The status of the invitation link: `active`, or any other value if the link no longer works. */
  status: string;
}

/**
 * The result is already a path with slashes, so the methods below append to it in a plain template
 * and use `apiPath` only for the part that holds another ID.
 */
const getPath = (id: string) => apiPath`/chat/conversations/${id}`;

export const sharingRequests = {
  getConversationParticipants: (id: string) =>
    read<ConversationParticipant[]>(
      `${getPath(id)}/participants`,
      errorWithMessage('Failed to load participants'),
    ),

  getCollaborationState: (id: string) =>
    read<CollaborationState>(
      `${getPath(id)}/collaboration`,
      errorWithMessage('Failed to load collaborators'),
    ),

  createOrGetShareLink: (id: string) =>
    read<{ invite_url: string }>(
      `${getPath(id)}/share-link`,
      errorWithMessage('Failed to create invite link'),
      { method: 'POST' },
    ),

  previewInvite: (token: string) =>
    read<InvitePreview>(
      apiPath`/chat/invite/${token}/preview`,
      errorWithMessage('Failed to load invite'),
    ),

  joinInvite: (token: string) =>
    read<{ conversation_id: string }>(
      apiPath`/chat/invite/${token}/join`,
      errorWithMessage('You are not invited to this conversation.'),
      { method: 'POST' },
    ),

  // A message of only spaces counts as none: `'  Hi '` is sent as `'Hi'`, while `'   '` becomes an
  // empty string, whose spread adds no `message` field to the body.
  sendInvitationNotifications(id: string, emails: readonly string[], message = '') {
    const text = message.trim();
    const request = jsonRequest('POST', { emails, ...(text && { message: text }) });
    // `headers` replaces the headers that come with `...request`, so they are spread in again
    // beside the idempotency header. Without that, the ones set by `jsonRequest` would be lost.
    return read<{ results: InvitationEmail[] }>(
      `${getPath(id)}/invitation-notifications`,
      errorWithDetails('Failed to send invite email'),
      { ...request, headers: { ...request.headers, ...createIdempotencyHeader('invite-email') } },
    );
  },

  listInvitationNotifications: (id: string) =>
    read<InvitationEmail[]>(
      `${getPath(id)}/invitation-notifications`,
      errorWithMessage('Failed to load invite email status'),
    ),

  resendInvitationNotification: (id: string, notificationId: string) =>
    read<InvitationEmail>(
      `${getPath(id)}${apiPath`/invitation-notifications/${notificationId}/resend`}`,
      errorWithDetails('Failed to resend invite email'),
      { method: 'POST', headers: createIdempotencyHeader('resend-invite-email') },
    ),

  revokeAllowedEmail: (id: string, entryId: string) =>
    read<Answer>(
      `${getPath(id)}${apiPath`/invite-allowlist/${entryId}`}`,
      errorWithMessage('Failed to remove allowed email'),
      { method: 'DELETE' },
    ),

  // Takes the user's ID, whereas `revokeAllowedEmail` takes the ID of an allowlist entry.
  revokeCollaborator: (id: string, userId: string) =>
    read<Answer>(
      `${getPath(id)}${apiPath`/collaborators/${userId}`}`,
      errorWithMessage('Failed to revoke collaborator'),
      { method: 'DELETE' },
    ),
};
