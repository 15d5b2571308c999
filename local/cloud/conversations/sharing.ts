import { createHash, createHmac, randomBytes, randomUUID } from 'node:crypto';
import type { Context } from 'hono';
import { z } from 'zod';
import type { AccessChanges } from '../access-changes';
import { type CloudArea, type CloudContext, type CloudEnvironment, CloudError } from '../area';
import { requireParticipant } from '../caller-checks';
import type { ConversationActors } from '../conversation-actor';
import { readBody } from '../request-body';
import { emailAddress } from '../request-fields';
import type { Accounts } from '../sign-in/accounts';
import { createStatements } from '../statements';
import type { ConversationRecords } from './conversation-records';
import type { ConversationRow, ConversationStore } from './conversation-store';

const RESEND_AFTER = 60_000;
const REQUESTS_KEPT_FOR = 24 * 60 * 60_000;

const emailsBody = z.object({ emails: z.array(emailAddress).min(1).max(100) });
const notifyBody = emailsBody.extend({ message: z.string().max(5000).nullish() });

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
    : 'No e-mail leaves this computer. Copy the link and pass it on yourself.',
  resend_available_at: row.resend_available_at,
});

export interface SharingServices {
  context: CloudContext;
  accounts: Accounts;
  conversations: ConversationStore;
  records: ConversationRecords;
  access: AccessChanges;
  actors: Pick<ConversationActors, 'withdraw'>;
}

/** Invitations to one chat that belongs to no project: by address, or by a link that still asks for one. */
export function createSharing(services: SharingServices): CloudArea {
  const { context, accounts, conversations, records, access, actors } = services;
  const { database } = context;
  const linkKey = context.keyFor('share-links');
  const { one, all, run } = createStatements(database);
  const insertLink = run(
    'INSERT INTO share_links (conversation_id, seed, token_digest) VALUES (?, ?, ?)',
  );
  const readLink = one<{ seed: string }>('SELECT seed FROM share_links WHERE conversation_id = ?');
  const linkOf = one<{ conversation_id: string }>(
    'SELECT conversation_id FROM share_links WHERE token_digest = ?',
  );
  const allow = run(
    'INSERT INTO invite_allowlist (id, conversation_id, email) VALUES (?, ?, ?) ON CONFLICT DO NOTHING',
  );
  const allowedOn = all<{ id: string; email: string }>(
    'SELECT id, email FROM invite_allowlist WHERE conversation_id = ? ORDER BY rowid',
  );
  const disallow = run('DELETE FROM invite_allowlist WHERE conversation_id = ? AND email = ?');
  const saveEmail = run(
    `INSERT INTO invitation_emails (id, conversation_id, email, message, delivered, resend_available_at)
     VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT (conversation_id, email) DO UPDATE SET
       message = excluded.message, delivered = excluded.delivered, resend_available_at = excluded.resend_available_at`,
  );
  const emailsOf = all<EmailRow>(
    'SELECT id, email, message, delivered, resend_available_at FROM invitation_emails WHERE conversation_id = ? ORDER BY rowid',
  );
  const knownAnswer = one<{ answer: string }>(
    'SELECT answer FROM invitation_requests WHERE account_id = ? AND idempotency_key = ?',
  );
  const keepAnswer = run(
    'INSERT INTO invitation_requests (account_id, idempotency_key, answer, asked_at) VALUES (?, ?, ?, ?)',
  );
  const forgetAnswers = run('DELETE FROM invitation_requests WHERE asked_at < ?');

  /** The link's secret can be made again from its seed, so only its digest is kept. */
  const tokenFor = (id: string, seed: string) =>
    createHmac('sha256', linkKey).update(`${id}:${seed}`).digest('base64url');
  const digestOf = (token: string) => createHash('sha256').update(token).digest('base64url');

  function inviteUrl(id: string): string | null {
    const link = readLink(id);
    return link ? `${context.address()}/invite/${tokenFor(id, link.seed)}` : null;
  }

  function createOrReadUrl(id: string): string {
    const known = inviteUrl(id);
    if (known) return known;
    const seed = randomBytes(16).toString('base64url');
    const token = tokenFor(id, seed);
    insertLink(id, seed, digestOf(token));
    return `${context.address()}/invite/${token}`;
  }

  function hosted(c: Context<CloudEnvironment>): ConversationRow {
    const { id, role } = requireParticipant(context, c);
    const row = conversations.conversation(id);
    if (!row || role !== 'host') {
      throw new CloudError(403, 'host_only', 'Only the host can share this conversation.');
    }
    return row;
  }

  function shareable(c: Context<CloudEnvironment>): ConversationRow {
    const row = hosted(c);
    if (row.project_id) {
      throw new CloudError(
        409,
        'shared_with_project',
        'This conversation is shared with everyone in its project. Share the project instead.',
      );
    }
    return row;
  }

  /** Stores who takes part from now on in one step, and then tells everyone whom it concerns. */
  function changeAccess<Answer>(row: ConversationRow, write: () => Answer): Answer {
    const before = records.participants(row);
    const answer: Answer = database.transaction(write)();
    const after = records.participants(row);
    const gone = before.filter((userId) => !after.includes(userId));
    if (gone.length === 0 && after.length === before.length) return answer;
    for (const userId of gone) access.conversation(userId, row.id, 'revoked');
    for (const userId of after) access.conversation(userId, row.id, 'granted');
    return answer;
  }

  function addPerson(row: ConversationRow, accountId: string) {
    if (accountId !== row.host_id) conversations.addCollaborator(row.id, accountId);
  }

  function invite(row: ConversationRow, address: string): boolean {
    allow(`allowed_${randomUUID()}`, row.id, address);
    const account = accounts.byEmail(address);
    if (account) addPerson(row, account.id);
    return account !== null;
  }

  /** Takes the address back too: otherwise the link would let the person in again. */
  function exclude(row: ConversationRow, address: string) {
    const accountId = accounts.byEmail(address)?.id;
    const collaborators = conversations.collaborators(row.id);
    const person = collaborators.find((entry) => entry.account_id === accountId)?.account_id;
    if (person) actors.withdraw([row.id], person);
    changeAccess(row, () => {
      disallow(row.id, address);
      if (person) conversations.removeCollaborator(row.id, person);
    });
  }

  function notify(row: ConversationRow, address: string, message: string | null): EmailRow {
    const delivered = invite(row, address);
    const again = new Date(context.now() + RESEND_AFTER).toISOString();
    saveEmail(`mail_${randomUUID()}`, row.id, address, message, delivered ? 1 : 0, again);
    const saved = emailsOf(row.id).find((mail) => mail.email === address);
    if (!saved) throw new Error('An invitation was not stored.');
    return saved;
  }

  /** Sends invitations; a request that is repeated with its key gets the first answer again. */
  function sendOnce(
    c: Context<CloudEnvironment>,
    row: ConversationRow,
    send: () => Record<string, unknown>,
  ): Response {
    const key = c.req.header('Idempotency-Key');
    const { userId } = c.get('caller');
    const known = key && knownAnswer(userId, key);
    if (known) return c.json(JSON.parse(known.answer));
    const answer = changeAccess(row, () => {
      const sent = send();
      if (key) {
        forgetAnswers(context.now() - REQUESTS_KEPT_FOR);
        keepAnswer(userId, key, JSON.stringify(sent), context.now());
      }
      return sent;
    });
    return c.json(answer);
  }

  const collaborationOf = (row: ConversationRow) => ({
    collaborators: (row.project_id ? [] : conversations.collaborators(row.id)).map((entry) => ({
      id: entry.id,
      user_id: entry.account_id,
      email_normalized: accounts.byId(entry.account_id)?.primary_email ?? '',
      status: 'active',
    })),
    allowlist: allowedOn(row.id).map((entry) => ({
      id: entry.id,
      email_normalized: entry.email,
      status: 'active',
    })),
    share_link: readLink(row.id) ? { invite_url: inviteUrl(row.id) } : null,
  });

  const invited = (token: string) => {
    const link = linkOf(digestOf(token));
    return link ? conversations.conversation(link.conversation_id) : null;
  };

  return {
    name: 'sharing',
    routes(app) {
      app.get('/chat/conversations/:id/collaboration', (c) => c.json(collaborationOf(hosted(c))));

      app.post('/chat/conversations/:id/share-link', (c) =>
        c.json({ invite_url: createOrReadUrl(shareable(c).id) }),
      );

      app.post('/chat/conversations/:id/invite-allowlist', (c) => {
        const row = shareable(c);
        const { emails } = readBody(c, emailsBody);
        changeAccess(row, () => {
          for (const address of emails) invite(row, address);
        });
        return c.json(collaborationOf(row));
      });

      app.delete('/chat/conversations/:id/invite-allowlist/:entry', (c) => {
        const row = hosted(c);
        const entry = allowedOn(row.id).find(({ id }) => id === c.req.param('entry'));
        if (!entry) throw new CloudError(404, 'entry_not_found', 'This address is not invited.');
        exclude(row, entry.email);
        return c.json(collaborationOf(row));
      });

      app.delete('/chat/conversations/:id/collaborators/:user', (c) => {
        const row = hosted(c);
        const userId = c.req.param('user');
        const collaborators = conversations.collaborators(row.id);
        const account = accounts.byId(userId);
        if (!account || !collaborators.some((entry) => entry.account_id === userId)) {
          throw new CloudError(404, 'collaborator_not_found', 'This person has no access.');
        }
        exclude(row, account.primary_email);
        return c.json(collaborationOf(row));
      });

      app.get('/chat/conversations/:id/invitation-notifications', (c) =>
        c.json(emailsOf(hosted(c).id).map(emailRecord)),
      );

      app.post('/chat/conversations/:id/invitation-notifications', (c) => {
        const row = shareable(c);
        const body = readBody(c, notifyBody);
        return sendOnce(c, row, () => ({
          results: [...new Set(body.emails)].map((address) =>
            emailRecord(notify(row, address, body.message ?? null)),
          ),
        }));
      });

      app.post('/chat/conversations/:id/invitation-notifications/:mail/resend', (c) => {
        const row = shareable(c);
        return sendOnce(c, row, () => {
          const mail = emailsOf(row.id).find(({ id }) => id === c.req.param('mail'));
          if (!mail) throw new CloudError(404, 'email_not_found', 'This invitation is gone.');
          if (Date.parse(mail.resend_available_at) > context.now()) {
            throw new CloudError(429, 'resend_too_early', 'Wait a minute before sending it again.');
          }
          return emailRecord(notify(row, mail.email, mail.message));
        });
      });

      app.get('/chat/invite/:token/preview', (c) => {
        const row = invited(c.req.param('token'));
        if (!row) throw new CloudError(404, 'invite_not_found', 'This share link is unavailable.');
        return c.json({
          title: row.title ?? 'Shared conversation',
          host_display_name: accounts.byId(row.host_id)?.display_name ?? null,
          status: 'active',
        });
      });

      app.post('/chat/invite/:token/join', (c) => {
        const row = invited(c.req.param('token'));
        if (!row) throw new CloudError(404, 'invite_not_found', 'This share link is unavailable.');
        const account = accounts.byId(c.get('caller').userId);
        const known = account && context.conversationRole(account.id, row.id) !== null;
        const allowed = allowedOn(row.id).some((entry) => entry.email === account?.primary_email);
        if (!account || (!known && !allowed)) {
          throw new CloudError(403, 'not_invited', 'You are not invited to this conversation.');
        }
        if (!known) changeAccess(row, () => addPerson(row, account.id));
        return c.json({ conversation_id: row.id });
      });
    },
  };
}
