/*
 * Invites people to a chat through the invitation manager and keeps one row per chat and address
 * with the latest outcome. Sending and resending both go through `runOnce`, which answers a
 * repeated key from the stored response, and then through `notify`, which invites, saves and reads
 * the row back. An undelivered email is an ordinary result with an error code, not an exception.
 */
import { randomUUID } from 'node:crypto';
import { type CloudContext, CloudError } from '../service-module';
import { createPreparedStatementFactory } from '../statements';
import type { ChatInvitationManager } from './chat-invitations';
import type { ConversationRow } from './conversation-store';

/**
 * Both durations are in milliseconds, like `now()`: one minute here, and 86,400,000 (one day)
 * below.
 */
const RESEND_AFTER = 60_000;
const REQUESTS_KEPT_FOR = 24 * 60 * 60_000;

interface EmailRow {
  id: string;
  email: string;
  message: string | null;
  delivered: number;
  resend_available_at: string;
}

const emailRecord = (row: EmailRow) => ({
  notification_id: row.id,
  recipient_email_normalized: row.email,
  status: row.delivered ? 'sent' : 'failed',
  delivery_status: row.delivered ? 'delivered' : 'failed',
  error_code: row.delivered ? null : 'email_not_sent',
  error_message: row.delivered
    ? null
    : 'Vostrel can’t send emails from this computer. Copy the link and send it yourself.',
  resend_available_at: row.resend_available_at,
});

export interface InvitationRequest {
  userId: string;
  /** The idempotency key of the request. */
  key: string | undefined;
}

/** Invites people to a chat, and stores whether each invitation was delivered. */
export function createInvitationSender(
  { database, now }: Pick<CloudContext, 'database' | 'now'>,
  invitations: ChatInvitationManager,
) {
  const { one, all, run } = createPreparedStatementFactory(database);
  // A second invitation to the same address in a chat updates the row but keeps its original `id`,
  // so IDs that clients already hold still work for resending. The row also keeps its place in the
  // `rowid` order of the list.
  const save = run(
    `INSERT INTO invitation_emails (id, conversation_id, email, message, delivered, resend_available_at)
     VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT (conversation_id, email) DO UPDATE SET
       message = excluded.message, delivered = excluded.delivered, resend_available_at = excluded.resend_available_at`,
  );
  const emailsOf = all<EmailRow>(
    'SELECT id, email, message, delivered, resend_available_at FROM invitation_emails WHERE conversation_id = ? ORDER BY rowid',
  );
  const readResponse = one<{ answer: string }>(
    'SELECT answer FROM invitation_requests WHERE account_id = ? AND idempotency_key = ?',
  );
  const saveResponse = run(
    'INSERT INTO invitation_requests (account_id, idempotency_key, answer, asked_at) VALUES (?, ?, ?, ?)',
  );
  const deleteOldResponses = run('DELETE FROM invitation_requests WHERE asked_at < ?');

  function notify(row: ConversationRow, address: string, message: string | null) {
    const delivered = invitations.invite(row, address);
    // For example, an email sent at 12:00:00 can be sent again from 12:01:00. The time is set even
    // if delivery failed.
    const again = new Date(now() + RESEND_AFTER).toISOString();
    save(`mail_${randomUUID()}`, row.id, address, message, delivered ? 1 : 0, again);
    // The row is read back because the random ID passed to `save` is dropped when the address
    // already has a row.
    const saved = emailsOf(row.id).find((mail) => mail.email === address);
    if (!saved) throw new Error('The invitation could not be saved.');
    return emailRecord(saved);
  }

  /**
   * Runs `send`, and stores its response. If the user repeats a request with the same key, returns the stored response
   * instead.
   */
  function runOnce(
    { userId, key }: InvitationRequest,
    row: ConversationRow,
    send: () => Record<string, unknown>,
  ): Record<string, unknown> {
    // Without a key nothing is looked up or stored, so each call runs `send`.
    const storedResponse = key && readResponse(userId, key);
    if (storedResponse) return JSON.parse(storedResponse.answer);
    return invitations.changeAccess(row, () => {
      // If `send` throws, no response is stored, and a retry with the same key runs it again.
      const sent = send();
      if (key) {
        deleteOldResponses(now() - REQUESTS_KEPT_FOR);
        saveResponse(userId, key, JSON.stringify(sent), now());
      }
      return sent;
    });
  }

  return {
    listOf: (conversationId: string) => emailsOf(conversationId).map(emailRecord),

    // Repeated addresses are dropped first: the list A, A, B gives two results, in the order A, B.
    send: (
      request: InvitationRequest,
      row: ConversationRow,
      { emails, message }: { emails: string[]; message: string | null },
    ) =>
      runOnce(request, row, () => ({
        results: [...new Set(emails)].map((address) => notify(row, address, message)),
      })),

    resend: (request: InvitationRequest, row: ConversationRow, emailId: string) =>
      runOnce(request, row, () => {
        // Searches only this chat's emails, so an ID from another chat ends in the same 404 as an
        // unknown one.
        const mail = emailsOf(row.id).find(({ id }) => id === emailId);
        if (!mail)
          throw new CloudError(404, 'email_not_found', 'This invitation no longer exists.');
        // At exactly the stored time, resending is already allowed.
        if (Date.parse(mail.resend_available_at) > now()) {
          throw new CloudError(
            429,
            'resend_too_early',
            'Wait a minute before you send this invitation again.',
          );
        }
        return notify(row, mail.email, mail.message);
      }),
  };
}
