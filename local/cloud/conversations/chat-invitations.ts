import { randomUUID } from 'node:crypto';
import { createPreparedStatementFactory } from '../statements';
import type { ConversationRow } from './conversation-store';
import type { SharingServices } from './sharing';

/** Manages email invitations to chats, and the access of the invited accounts to these chats. */
export function createChatInvitationManager(services: SharingServices) {
  const { context, accounts, conversations, records, access, actors } = services;
  const { database } = context;
  const { all, run } = createPreparedStatementFactory(database);
  const allow = run(
    'INSERT INTO invite_allowlist (id, conversation_id, email) VALUES (?, ?, ?) ON CONFLICT DO NOTHING',
  );
  const disallow = run('DELETE FROM invite_allowlist WHERE conversation_id = ? AND email = ?');
  const allowedOn = all<{ id: string; email: string }>(
    'SELECT id, email FROM invite_allowlist WHERE conversation_id = ? ORDER BY rowid',
  );

  /** Changes who takes part in a chat, and then notifies everyone affected. */
  function changeAccess<Answer>(row: ConversationRow, write: () => Answer): Answer {
    const participantsBefore = records.participants(row);
    const answer: Answer = database.transaction(write)();
    const participantsAfter = records.participants(row);
    const removedUsers = participantsBefore.filter((userId) => !participantsAfter.includes(userId));
    if (removedUsers.length === 0 && participantsAfter.length === participantsBefore.length)
      return answer;
    for (const userId of removedUsers) access.conversation(userId, row, 'revoked');
    for (const userId of participantsAfter) access.conversation(userId, row, 'granted');
    return answer;
  }

  function addPerson(row: ConversationRow, accountId: string): void {
    if (accountId !== row.host_id) conversations.addCollaborator(row.id, accountId);
  }

  return {
    allowedOn,
    changeAccess,
    addPerson,

    /**
     * Invites a person to a chat by email address. If an account has this address, gives the account access immediately
     * and returns true.
     */
    invite(row: ConversationRow, address: string): boolean {
      allow(`allowed_${randomUUID()}`, row.id, address);
      const account = accounts.byEmail(address);
      if (account) addPerson(row, account.id);
      return account !== null;
    },

    /** Removes a person from a chat and revokes the invitation, so that this person can't join again with the link. */
    exclude(row: ConversationRow, address: string): void {
      const accountId = accounts.byEmail(address)?.id;
      const collaborators = conversations.collaborators(row.id);
      const collaborator = collaborators.find((entry) => entry.account_id === accountId);
      if (collaborator) {
        const chatIds = [row, ...conversations.children(row.id)].map(({ id }) => id);
        actors.withdraw(chatIds, collaborator.account_id);
      }
      changeAccess(row, () => {
        disallow(row.id, address);
        if (collaborator) conversations.removeCollaborator(row.id, collaborator.account_id);
      });
    },
  };
}

export type ChatInvitationManager = ReturnType<typeof createChatInvitationManager>;
