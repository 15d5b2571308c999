/*
 * Finds the newest published command of a conversation that carries a model selection, after
 * checking that the account has a role there.
 */
import type { CloudContext } from '../service-module';
import { createPreparedStatementFactory } from '../statements';
import { type ModelSelection, modelSelectionSchema } from './model-catalog';

/** Returns the model that was last chosen in a conversation, or null if the user doesn't take part in it. */
export function createLastSelectedModelLookup({
  database,
  conversationRole,
}: Pick<CloudContext, 'database' | 'conversationRole'>): (
  accountId: string,
  conversationId: string,
) => ModelSelection | null {
  // Filtering on the extracted value makes the query pass over commands sent without a choice,
  // instead of stopping at the newest one.
  const read = createPreparedStatementFactory(database).one<{ selection: string | null }>(
    `SELECT json_extract(record, '$.command.metadata.model_selection') AS selection
       FROM conversation_commands
       WHERE conversation_id = ? AND published = 1 AND selection IS NOT NULL
       ORDER BY actor_sequence DESC LIMIT 1`,
  );
  return (accountId, conversationId) => {
    if (!conversationRole(accountId, conversationId)) return null;
    const selection = read(conversationId)?.selection;
    if (!selection) return null;
    // A stored object that doesn't fit the schema counts as no selection, so the chat is then
    // routed like a new one.
    return modelSelectionSchema.safeParse(JSON.parse(selection)).data ?? null;
  };
}
