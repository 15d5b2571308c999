/*
 * Lets the host of a chat invite people by email and lets those people join through the chat's
 * link. The host's routes first pass `requireHostedChat` or `requireShareableChat`, while the
 * invite routes find the chat by its token and then ask `mayJoin`. Holding a link grants nothing
 * by itself: access depends on the guest list or on a role the user already has. Changes to that
 * list go through the invitation manager `guests`, which the email sender shares.
 */
import type { Context } from 'hono';
import { z } from 'zod';
import type { AccessChangeNotifier } from '../access-notifier';
import type { ConversationActors } from '../conversation-actor';
import { readBody } from '../request-body';
import { requireParticipant } from '../request-checks';
import { emailAddress } from '../request-fields';
import {
  type CloudContext,
  type CloudEnvironment,
  CloudError,
  type CloudServiceModule,
} from '../service-module';
import type { AccountStore } from '../sign-in/accounts';
import { createChatInvitationManager } from './chat-invitations';
import type { ConversationRecordBuilder } from './conversation-records';
import type { ConversationRow, ConversationStore } from './conversation-store';
import { createInvitationSender, type InvitationRequest } from './invitation-emails';
import { createShareLinkManager } from './share-links';

/**
 * The limits count the entries as sent, before repeated addresses are dropped: 1 to 100 per
 * request.
 */
const emailsBody = z.object({ emails: z.array(emailAddress).min(1).max(100) });
const notifyBody = emailsBody.extend({ message: z.string().max(5000).nullish() });

export interface SharingServices {
  context: CloudContext;
  accounts: AccountStore;
  conversations: ConversationStore;
  records: ConversationRecordBuilder;
  access: AccessChangeNotifier;
  actors: Pick<ConversationActors, 'withdraw'>;
}

/**
 * Handles invitations to single chats outside of projects. People are invited by email address, and the chat's link
 * works only for them.
 */
export function createChatSharingModule(services: SharingServices): CloudServiceModule {
  const { context, accounts, conversations } = services;
  const links = createShareLinkManager(context);
  const guests = createChatInvitationManager(services);
  const mail = createInvitationSender(context, guests);

  // Checks the role in the chat. Used alone by the routes that only read or remove, so these also
  // work for chats in a project.
  function requireHostedChat(c: Context<CloudEnvironment>): ConversationRow {
    const { id, role } = requireParticipant(context, c);
    const row = conversations.conversation(id);
    if (!row || role !== 'host') {
      throw new CloudError(403, 'host_only', 'Only the host can share this chat.');
    }
    return row;
  }

  // Adds the rule that new invitations and links are for chats outside projects. The host check
  // runs first, so a participant who isn't the host gets 403 and doesn't reach the 409.
  function requireShareableChat(c: Context<CloudEnvironment>): ConversationRow {
    const row = requireHostedChat(c);
    if (row.project_id) {
      throw new CloudError(
        409,
        'shared_with_project',
        'Everyone in the project already has access to this chat. To invite others, share the project.',
      );
    }
    return row;
  }

  // The key is optional. Without the header it is undefined, and a repeated request is carried out
  // again.
  const requestOf = (c: Context<CloudEnvironment>): InvitationRequest => ({
    userId: c.get('caller').userId,
    key: c.req.header('Idempotency-Key'),
  });

  // Builds the state that the reading and changing routes return, so clients can replace their
  // copy after each change. It only reads the link: `share_link` stays null until one has been
  // created. For a chat in a project, the collaborators are left empty.
  function collaborationOf(row: ConversationRow) {
    const inviteUrl = links.urlOf(row.id);
    return {
      collaborators: (row.project_id ? [] : conversations.collaborators(row.id)).map((entry) => ({
        id: entry.id,
        user_id: entry.account_id,
        email_normalized: accounts.byId(entry.account_id)?.primary_email ?? '',
        status: 'active',
      })),
      allowlist: guests.allowedOn(row.id).map((entry) => ({
        id: entry.id,
        email_normalized: entry.email,
        status: 'active',
      })),
      share_link: inviteUrl && { invite_url: inviteUrl },
    };
  }

  // An unknown token and a link whose chat can't be found give the same 404.
  function findInvitedChat(token: string): ConversationRow {
    const conversationId = links.conversationOf(token);
    const row = conversationId && conversations.conversation(conversationId);
    if (!row) throw new CloudError(404, 'invite_not_found', 'This share link is unavailable.');
    return row;
  }

  const hasAccess = (userId: string, row: ConversationRow) =>
    context.conversationRole(userId, row.id) !== null;
  // Accepts people who already have a role in the chat, or whose primary email address exactly
  // equals an invited one. Being invited is therefore enough before joining, and a user with
  // access needs no entry in the list.
  const mayJoin = (userId: string, row: ConversationRow) => {
    const ownEmail = accounts.byId(userId)?.primary_email;
    return (
      hasAccess(userId, row) || guests.allowedOn(row.id).some(({ email }) => email === ownEmail)
    );
  };

  return {
    name: 'sharing',
    routes(app) {
      app.get('/chat/conversations/:id/collaboration', (c) =>
        c.json(collaborationOf(requireHostedChat(c))),
      );

      // Asking again returns the existing link, so links that were already passed on keep working.
      app.post('/chat/conversations/:id/share-link', (c) =>
        c.json({ invite_url: links.createOrReadUrl(requireShareableChat(c).id) }),
      );

      app.post('/chat/conversations/:id/invite-allowlist', (c) => {
        const row = requireShareableChat(c);
        const { emails } = readBody(c, emailsBody);
        // All addresses are added within a single `changeAccess` call, not one call per address.
        guests.changeAccess(row, () => {
          for (const address of emails) guests.invite(row, address);
        });
        return c.json(collaborationOf(row));
      });

      app.delete('/chat/conversations/:id/invite-allowlist/:entry', (c) => {
        const row = requireHostedChat(c);
        // The entry is looked up in this chat's own list, so a host can't remove an entry of
        // another chat by its ID.
        const entry = guests.allowedOn(row.id).find(({ id }) => id === c.req.param('entry'));
        if (!entry)
          throw new CloudError(404, 'entry_not_found', 'This email address is no longer invited.');
        guests.exclude(row, entry.email);
        return c.json(collaborationOf(row));
      });

      app.delete('/chat/conversations/:id/collaborators/:user', (c) => {
        const row = requireHostedChat(c);
        const userId = c.req.param('user');
        const collaborators = conversations.collaborators(row.id);
        const account = accounts.byId(userId);
        // Both checks are needed: the account supplies the email address used below, and the list
        // proves that the person belongs to this chat.
        if (!account || !collaborators.some((entry) => entry.account_id === userId)) {
          throw new CloudError(
            404,
            'collaborator_not_found',
            'This person has no access to this chat.',
          );
        }
        // Removal works by address, as for the invite list, so the user ID is first turned into
        // the account's primary email.
        guests.exclude(row, account.primary_email);
        return c.json(collaborationOf(row));
      });

      app.get('/chat/conversations/:id/invitation-notifications', (c) =>
        c.json(mail.listOf(requireHostedChat(c).id)),
      );

      app.post('/chat/conversations/:id/invitation-notifications', (c) => {
        const row = requireShareableChat(c);
        // The default covers a missing message, and an explicit null passes through, so the sender
        // gets either text or null.
        const { emails, message = null } = readBody(c, notifyBody);
        return c.json(mail.send(requestOf(c), row, { emails, message }));
      });

      app.post('/chat/conversations/:id/invitation-notifications/:mail/resend', (c) => {
        const row = requireShareableChat(c);
        return c.json(mail.resend(requestOf(c), row, c.req.param('mail')));
      });

      // Any caller with a valid link gets a preview, including the host's display name. An invited
      // caller also sees the generic title if the chat's own title is empty.
      app.get('/chat/invite/:token/preview', (c) => {
        const row = findInvitedChat(c.req.param('token'));
        const host = accounts.byId(row.host_id);
        // Hides the title and the host's email address from people who have the link, but weren't invited or were
        // removed.
        const isInvited = mayJoin(c.get('caller').userId, row);
        return c.json({
          title: (isInvited && row.title) || 'Shared conversation',
          host_display_name: host?.display_name ?? null,
          host_email: (isInvited && host?.primary_email) || null,
          status: 'active',
        });
      });

      app.post('/chat/invite/:token/join', (c) => {
        const row = findInvitedChat(c.req.param('token'));
        const { userId } = c.get('caller');
        if (!mayJoin(userId, row)) {
          throw new CloudError(403, 'not_invited', 'You are not invited to this conversation.');
        }
        // Someone who already has access, such as the host or a person who joined before, isn't
        // added again. Joining twice simply returns the same conversation ID.
        if (!hasAccess(userId, row)) guests.changeAccess(row, () => guests.addPerson(row, userId));
        return c.json({ conversation_id: row.id });
      });
    },
  };
}
