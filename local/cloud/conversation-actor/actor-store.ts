/*
 * Keeps the state of conversation actors in two tables: one row per conversation with its
 * counters, and one row per command with its record as JSON. `save` writes what an actor step has
 * changed, and `load` rebuilds the state from the counters and the unfinished commands. Some
 * columns repeat parts of the record, so that queries can filter and sort by them. The
 * conversation's row also holds the last prompt, the time of the last message and the context
 * usage, which are written by separate updates and therefore need the row to exist.
 */
import type Database from 'libsql';
import { stringifyWithCache, withCachedJson } from '../json-cache';
import { createPreparedStatementFactory } from '../statements';
import {
  type ActorState,
  type ActorStep,
  compareByExecutionOrder,
  createInitialActorState,
  isCancelOrInterruptCommand,
  isUserPrompt,
} from './actor';
import { answerText } from './answer-text';
import { type CommandRecord, isFinished } from './records';
import { createTranscriptQueries, STORED_COMMAND_COLUMNS, type StoredCommand } from './transcript';

interface ActorRow {
  revision: number;
  last_actor_sequence: number;
  last_execution_sequence: number;
  /**
   * 1 while the running turn is being stopped, otherwise 0, because SQLite has no boolean type.
   */
  stopping: number;
}

interface NotedActivity {
  last_prompt: string | null;
  last_message_at: string | null;
}

/**
 * Joins the two JSON columns again that `save` has split. The snapshot is null as long as the turn
 * has no answer.
 */
export const parseStoredCommand = (row: StoredCommand): CommandRecord => ({
  ...(JSON.parse(row.record) as CommandRecord),
  snapshot: row.snapshot === null ? null : JSON.parse(row.snapshot),
});

/**
 * Applies to both ways of setting the preview: the cut in `save` and the one in
 * `noteEarlierPrompt`. A prompt of 250 letters is cut after 200.
 */
const PREVIEW_LENGTH = 200;

/**
 * Reads and writes the tables of the conversation actors. All changes of one actor step are written in one transaction.
 */
export function createConversationActorStore(database: Database.Database) {
  const { one, all, run } = createPreparedStatementFactory(database);
  const readActor = one<ActorRow>(
    'SELECT revision, last_actor_sequence, last_execution_sequence, stopping FROM conversation_actors WHERE conversation_id = ?',
  );
  const readAtWork = all<StoredCommand>(
    `SELECT ${STORED_COMMAND_COLUMNS} FROM conversation_commands WHERE conversation_id = ? AND state IN ('pending', 'processing')`,
  );
  // Updates the counters in place. Replacing the whole row would erase the last prompt, the
  // message time and the context usage.
  const writeActor = run(
    `INSERT INTO conversation_actors (conversation_id, revision, last_actor_sequence, last_execution_sequence, stopping)
     VALUES (?, ?, ?, ?, ?)
     ON CONFLICT (conversation_id) DO UPDATE SET revision = excluded.revision,
       last_actor_sequence = excluded.last_actor_sequence,
       last_execution_sequence = excluded.last_execution_sequence, stopping = excluded.stopping`,
  );
  // The columns missing from the update, such as `actor_sequence`, `published` and `prompt`, keep
  // the values of the first insert.
  const writeCommand = run(
    `INSERT INTO conversation_commands (conversation_id, command_id, actor_sequence, execution_sequence, state,
       published, delivered_to, user_message_id, assistant_message_id, prompt, answer, record, snapshot)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT (conversation_id, command_id) DO UPDATE SET execution_sequence = excluded.execution_sequence,
       state = excluded.state, delivered_to = excluded.delivered_to, answer = excluded.answer, record = excluded.record, snapshot = excluded.snapshot`,
  );
  const notePrompt = run(
    'UPDATE conversation_actors SET last_prompt = ?, last_message_at = ? WHERE conversation_id = ?',
  );
  // Goes back to the newest user prompt that wasn't canceled while waiting. If "a" and "b" were
  // sent and "b" is canceled in the queue, the preview becomes "a" again. It becomes null if no
  // such prompt is left. A prompt canceled after its start has an execution sequence and still
  // counts.
  const noteEarlierPrompt = run(
    `UPDATE conversation_actors SET last_prompt = (
       SELECT substr(prompt, 1, ${PREVIEW_LENGTH}) FROM conversation_commands
       WHERE conversation_id = ? AND published = 1
         AND NOT (state = 'canceled' AND execution_sequence IS NULL)
         AND json_extract(record, '$.command.metadata.actor_origin') IS NULL
       ORDER BY actor_sequence DESC LIMIT 1
     ) WHERE conversation_id = ?`,
  );
  const noteMessage = run(
    'UPDATE conversation_actors SET last_message_at = ? WHERE conversation_id = ?',
  );
  const readActivity = one<NotedActivity>(
    'SELECT last_prompt, last_message_at FROM conversation_actors WHERE conversation_id = ?',
  );
  const writeUsage = run(
    'UPDATE conversation_actors SET context_usage = ? WHERE conversation_id = ?',
  );
  const readUsage = one<{ context_usage: string | null }>(
    'SELECT context_usage FROM conversation_actors WHERE conversation_id = ?',
  );
  const readCommand = one<StoredCommand>(
    `SELECT ${STORED_COMMAND_COLUMNS} FROM conversation_commands WHERE conversation_id = ? AND command_id = ?`,
  );
  // Searches the cancel commands by their target, so it finds a match even if the target itself
  // was never stored.
  const readCancel = one(
    `SELECT 1 FROM conversation_commands WHERE conversation_id = ? AND published = 0
       AND json_extract(record, '$.command.kind') = 'cancel'
       AND json_extract(record, '$.command.target_command_id') = ?`,
  );
  const listAtWork = all<{ conversation_id: string }>(
    "SELECT DISTINCT conversation_id FROM conversation_commands WHERE state IN ('pending', 'processing')",
  );
  const forgetActor = run('DELETE FROM conversation_actors WHERE conversation_id = ?');
  const forgetCommands = run('DELETE FROM conversation_commands WHERE conversation_id = ?');

  return {
    ...createTranscriptQueries(database),

    load(conversationId: string): ActorState {
      const row = readActor(conversationId);
      if (!row) return createInitialActorState(conversationId);
      const atWork = readAtWork(conversationId).map(parseStoredCommand);
      // At most one command is processing, because the actor starts the next one only when no turn
      // is active. The order of the queue isn't stored but computed again from the records.
      return {
        conversationId,
        revision: row.revision,
        lastActorSequence: row.last_actor_sequence,
        lastExecutionSequence: row.last_execution_sequence,
        stopping: row.stopping === 1,
        active: atWork.find((record) => record.state === 'processing') ?? null,
        waiting: atWork
          .filter((record) => record.state === 'pending')
          .sort(compareByExecutionOrder),
      };
    },

    save({ state, changed, accepted }: ActorStep, now: string): void {
      // Comes first, because the statements that note prompts and messages only update an existing
      // row. For a new conversation they would change nothing.
      writeActor(
        state.conversationId,
        state.revision,
        state.lastActorSequence,
        state.lastExecutionSequence,
        state.stopping ? 1 : 0,
      );
      for (const record of changed) {
        // The snapshot goes into its own column, so the record's JSON doesn't contain the answer a
        // second time.
        const { snapshot, ...rest } = record;
        writeCommand(
          state.conversationId,
          record.command.command_id,
          record.actor_sequence,
          record.execution_sequence,
          record.state,
          isCancelOrInterruptCommand(record.command) ? 0 : 1,
          record.delivered_to_command_id,
          record.user_message_id,
          record.assistant_message_id,
          record.command.content,
          snapshot ? answerText(snapshot.units) : null,
          stringifyWithCache({
            ...rest,
            command: withCachedJson(record.command),
          }),
          snapshot ? stringifyWithCache(withCachedJson(snapshot)) : null,
        );
      }
      // A new user prompt sets both the preview and the time. Otherwise, a finished answer moves
      // only the time, while streaming reports and prompts from the service itself leave both as
      // they are.
      if (accepted && isUserPrompt(accepted.command)) {
        const preview = accepted.command.content.slice(0, PREVIEW_LENGTH);
        notePrompt(preview, now, state.conversationId);
      } else if (changed.some((record) => record.snapshot && isFinished(record.state))) {
        noteMessage(now, state.conversationId);
      }
      const wasPromptCanceled = changed.some(
        (record) =>
          record.state === 'canceled' &&
          record.execution_sequence === null &&
          isUserPrompt(record.command),
      );
      // Has to run after the loop above, because the query reads the stored states and would
      // otherwise still find the canceled prompt. The ID is passed twice, for the inner and the
      // outer condition.
      if (wasPromptCanceled) noteEarlierPrompt(state.conversationId, state.conversationId);
    },

    // Returns the stored row as it is. `parseStoredCommand` turns it into a record.
    command: (conversationId: string, commandId: string) => readCommand(conversationId, commandId),

    /** Returns whether a command was canceled. The cancellation may have arrived before the command itself. */
    isCanceled: (conversationId: string, commandId: string) =>
      readCancel(conversationId, commandId) !== null,

    /** Returns the conversations with a running turn or waiting prompts. */
    atWork: () => listAtWork().map((row) => row.conversation_id),

    activity: (conversationId: string): NotedActivity =>
      readActivity(conversationId) ?? { last_prompt: null, last_message_at: null },

    // Changes nothing if no step of this conversation has been saved yet, because there is no row
    // to update.
    noteContextUsage(conversationId: string, usage: Record<string, unknown>): void {
      writeUsage(JSON.stringify(usage), conversationId);
    },

    // Returns null both for an unknown conversation and for one without noted usage.
    contextUsage(conversationId: string): Record<string, unknown> | null {
      const row = readUsage(conversationId);
      return row?.context_usage ? JSON.parse(row.context_usage) : null;
    },

    // Afterwards, `load` returns the initial state again, with all counters at 0.
    forget(conversationId: string): void {
      forgetActor(conversationId);
      forgetCommands(conversationId);
    },
  };
}

export type ActorStore = ReturnType<typeof createConversationActorStore>;
