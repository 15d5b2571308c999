import type Database from 'libsql';
import { createPreparedStatementFactory } from '../statements';

/** A stored command. The record and its snapshot are JSON texts. */
export interface StoredCommand {
  actor_sequence: number;
  execution_sequence: number | null;
  record: string;
  snapshot: string | null;
}

export const STORED_COMMAND_COLUMNS = 'actor_sequence, execution_sequence, record, snapshot';

/** A prompt and its answer, as they appear in the history for an agent. */
export interface Exchange {
  command_id: string;
  delivered_to: string | null;
  author_id: string;
  prompt: string;
  answer: string | null;
  /** "delegation_completion" if the prompt is the result of a subagent. Null if a user has written the prompt. */
  actor_origin: string | null;
}

/** Reads the commands of conversations in the order in which they ran. */
export function createTranscriptQueries(database: Database.Database) {
  const { one, all } = createPreparedStatementFactory(database);
  // Reads the last turns before a position. Messages that steered these turns are included, but don't count toward the
  // limit.
  const turnsBefore = <Row>(selected: string) =>
    all<Row>(
      `SELECT ${selected} FROM conversation_commands
     WHERE conversation_id = ?1 AND execution_sequence < ?2 AND execution_sequence >= (
       SELECT min(execution_sequence) FROM (
         SELECT execution_sequence FROM conversation_commands
         WHERE conversation_id = ?1 AND execution_sequence < ?2 AND delivered_to IS NULL
         ORDER BY execution_sequence DESC LIMIT ?3))
     ORDER BY execution_sequence`,
    );
  const commandsBefore = turnsBefore<StoredCommand>(STORED_COMMAND_COLUMNS);
  const exchangesBefore = turnsBefore<Exchange>(
    `command_id, delivered_to, json_extract(record, '$.command.author_id') author_id, prompt, answer,
     json_extract(record, '$.command.metadata.actor_origin') actor_origin`,
  );
  const anyBefore = one(
    'SELECT 1 FROM conversation_commands WHERE conversation_id = ? AND execution_sequence < ? LIMIT 1',
  );
  const pageAfter = all<StoredCommand>(
    `SELECT ${STORED_COMMAND_COLUMNS} FROM conversation_commands
     WHERE conversation_id = ? AND execution_sequence > ? ORDER BY execution_sequence LIMIT ?`,
  );
  const neverRunSince = all<StoredCommand>(
    `SELECT ${STORED_COMMAND_COLUMNS} FROM conversation_commands
     WHERE conversation_id = ? AND execution_sequence IS NULL AND published = 1 AND actor_sequence >= ?
     ORDER BY actor_sequence`,
  );
  const authorsOf = all<{ author_id: string }>(
    `SELECT json_extract(record, '$.command.author_id') author_id FROM conversation_commands
     WHERE conversation_id = ?1 AND (command_id = ?2 OR delivered_to = ?2) ORDER BY execution_sequence`,
  );
  const lastWithTool = one<{ command_id: string }>(
    `SELECT command_id FROM conversation_commands
     WHERE conversation_id = ? AND (instr(snapshot, ?) > 0 OR instr(snapshot, ?) > 0) ORDER BY execution_sequence DESC LIMIT 1`,
  );
  const stoppedAgents = all<{ id: string; title: string }>(
    `SELECT d.id, d.title FROM delegations d JOIN conversation_commands c
       ON c.conversation_id = d.child_id AND c.command_id = d.command_id
     WHERE d.parent_id = ? AND c.state = 'canceled' ORDER BY d.created_at DESC LIMIT 100`,
  );
  const byMessage = one<StoredCommand>(
    `SELECT ${STORED_COMMAND_COLUMNS} FROM conversation_commands
     WHERE conversation_id = ? AND execution_sequence IS NOT NULL AND (user_message_id = ? OR assistant_message_id = ?)`,
  );

  return {
    /** Returns the last turns before a place in the transcript, oldest first. */
    turnsBefore: (conversationId: string, execution: number, turns: number) =>
      commandsBefore(conversationId, execution, turns),

    exchangesBefore: (conversationId: string, execution: number, turns: number) =>
      exchangesBefore(conversationId, execution, turns),

    hasBefore: (conversationId: string, execution: number) =>
      anyBefore(conversationId, execution) !== null,

    after: (conversationId: string, execution: number, limit: number) =>
      pageAfter(conversationId, execution, limit),

    neverRunSince: (conversationId: string, actorSequence: number) =>
      neverRunSince(conversationId, actorSequence),

    /** Returns the user who started a turn, followed by those who steered it. */
    authorsOf: (conversationId: string, turnId: string) =>
      authorsOf(conversationId, turnId).map(({ author_id }) => author_id),

    /** Returns the ID of the last turn in which the agent has used one of the given tools. */
    lastTurnWith: (conversationId: string, ...toolNames: [string, string]) =>
      lastWithTool(conversationId, ...toolNames.map((name) => `"tool_name":"${name}"`))
        ?.command_id ?? null,

    /** Returns the subagents of this conversation's agent that were stopped, newest first. */
    stoppedAgents: (conversationId: string) => stoppedAgents(conversationId),

    byMessage: (conversationId: string, messageId: string) =>
      byMessage(conversationId, messageId, messageId),
  };
}
