/*
 * Connects the share dialog to the cloud API for a single chat. Reading combines the share link,
 * the people with access and the emails sent to them into a roster, whose entries carry their own
 * `remove` and, while pending, `resend` actions. These actions hold ids from that read, so the
 * roster has to be read again after a change. A failed email is returned as text by `invite`, but
 * thrown by `resend`.
 */
import { parseServiceTimestamp } from '../../identity/format-age';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type {
  CollaborationState,
  InvitationEmail,
} from '../../services/cloud/conversations/sharing-requests';
import { joinRecipientList } from './recipients';
import {
  AGENTS_RUN_ON_YOUR_COMPUTER,
  type InviteRosterEntry,
  type ShareTarget,
} from './share-target';

/**
 * An error code outweighs the status: an email marked `sent` that has one still counts as failed.
 */
const isFailed = ({ error_code, status }: InvitationEmail) =>
  Boolean(error_code) || status !== 'sent';

/** Returns a label that says whether a person with access to the chat was informed by email. */
export function allowlistDeliveryLabel(email: InvitationEmail | undefined): string {
  if (!email) return 'Shared · not emailed';
  // Either field can report the failure, so an email whose `status` is not `failed` is still
  // labelled so if its delivery failed. The roster detects failures by the ending “failed”, which
  // a new wording must keep.
  if (email.status === 'failed' || email.delivery_status === 'failed') {
    return 'Shared · email failed';
  }
  return ['pending', 'retrying'].includes(email.status) ? 'Shared · sending...' : 'Shared';
}

export function inviteSendFailureText(failed: readonly InvitationEmail[]): string {
  const recipients = joinRecipientList(failed.map((email) => email.recipient_email_normalized));
  // Takes the first message that isn't empty. If only the second of two emails has one, that
  // reason stands for both; if neither has, the sentence about the recipients stands alone.
  const reason = failed.find(({ error_message }) => error_message)?.error_message;
  return [`Email was not sent to ${recipients}.`, reason].filter(Boolean).join(' ');
}

/** Sends an invitation by email. If an email was sent before, sends the same email again. */
async function sendEmail(conversationId: string, email: string, previousEmail?: InvitationEmail) {
  const id = previousEmail?.notification_id;
  let emails: readonly InvitationEmail[];
  // Without a notification id there is nothing to repeat, so a new invitation is sent.
  if (typeof id === 'string') {
    emails = [await cloudApi.resendInvitationNotification(conversationId, id)];
  } else {
    const answer = await cloudApi.sendInvitationNotifications(conversationId, [email]);
    emails = answer.results;
  }
  // The service can report a failure in a normal answer; throwing turns it into a rejection that
  // the caller of `resend` can show.
  const failedEmail = emails.find(isFailed);
  if (!failedEmail) return;
  const fallback = id ? 'Email could not be resent.' : 'Email could not be sent.';
  throw new Error(failedEmail.error_message || fallback);
}

function conversationRoster(
  conversationId: string,
  { collaborators, allowlist }: CollaborationState,
  emails: readonly InvitationEmail[],
): InviteRosterEntry[] {
  const isActive = ({ status }: { status: string }) => status === 'active';
  // Both lists are reduced to active entries first, so an inactive collaborator doesn't hide an
  // active invitation for the same address.
  const allowed = allowlist.filter(isActive);
  const withAccess = collaborators.filter(isActive);
  const revoke = async (entryId: string) => {
    await cloudApi.revokeAllowedEmail(conversationId, entryId);
  };
  // Someone on both lists appears once, as a collaborator. The key prefixes keep collaborator `1`
  // and allowlist entry `1` distinct.
  return [
    ...withAccess.map(({ id, user_id, email_normalized: email }) => ({
      key: `collaborator:${id}`,
      email,
      isPending: false,
      status: 'Access granted',
      async remove() {
        // Revokes the allowed address if there is one, and otherwise the collaborator by user id;
        // one call is made, not both.
        const entry = allowed.find(({ email_normalized }) => email_normalized === email);
        if (entry) return revoke(entry.id);
        await cloudApi.revokeCollaborator(conversationId, user_id);
      },
    })),
    ...allowed
      .filter((entry) =>
        withAccess.every(({ email_normalized }) => email_normalized !== entry.email_normalized),
      )
      .map(({ id, email_normalized: email }) => {
        // Undefined if no email went to this address. The label then says “not emailed”, and
        // `resend` sends a first invitation.
        const sentEmail = emails.find(({ recipient_email_normalized: to }) => to === email);
        const status = allowlistDeliveryLabel(sentEmail);
        return {
          key: `allowlist:${id}`,
          email,
          isPending: true,
          status,
          isFailed: status.endsWith('failed'),
          resend: () => sendEmail(conversationId, email, sentEmail),
          resendAvailableAt: parseServiceTimestamp(sentEmail?.resend_available_at),
          remove: () => revoke(id),
        };
      }),
  ];
}

/** Creates the content of the share dialog for a chat that belongs to no project. */
export const createChatShareTarget = ({ id }: Conversation): ShareTarget => ({
  heading: 'Share conversation',
  hint: `Existing Vostrel accounts with a matching verified email get access immediately. Others can open the link after signing in with that email. ${AGENTS_RUN_ON_YOUR_COMPUTER}`,
  linkHint: 'Or share this link manually — it still requires sign-in with a shared email.',
  emptyHint: 'Share by email above, or copy the link below.',
  async read() {
    // If one of the three requests fails, the whole read fails.
    const [link, state, emails] = await Promise.all([
      cloudApi.createOrGetShareLink(id),
      cloudApi.getCollaborationState(id),
      cloudApi.listInvitationNotifications(id),
    ]);
    // The state is requested in parallel and may lack a link that was only just created, hence the
    // fallback.
    const { invite_url } = state.share_link ?? link;
    return { roster: conversationRoster(id, state, emails), link: invite_url };
  },
  async invite(emails) {
    const { results } = await cloudApi.sendInvitationNotifications(id, emails);
    const failed = results.filter(isFailed);
    // Null means that no email failed.
    return failed.length > 0 ? inviteSendFailureText(failed) : null;
  },
});
