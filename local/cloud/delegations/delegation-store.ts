import type Database from 'libsql';
import type { CommandState } from '../conversation-actor';
import { createPreparedStatementFactory } from '../statements';

export interface NewDelegation {
  parent_id: string;
  id: string;
  child_id: string;
  /** The ID of the only prompt in the subagent's conversation. */
  command_id: string;
  /** The ID of the turn whose agent has started the subagent. */
  request_turn_id: string;
  title: string;
  role: string | null;
  created_at: string;
}

/** A subagent with the state of its work. */
export interface Delegation extends NewDelegation {
  state: CommandState;
  author_id: string;
  author_had_left: 1 | null;
  task: string;
  answer: string | null;
  error: string | null;
  /** 1 if the user has stopped the work for which the subagent was started, otherwise 0. */
  is_unwanted: 0 | 1;
  /** In JSON. */
  model_selection: string | null;
  updated_at: string;
}

/**
 * Returns the SQL expression for the value that `getIdOfFirstAnswerToPrompt` computes in TypeScript. Both must give the
 * same result.
 */
const requestOf = (command: string) =>
  `coalesce(json_extract(${command}.record, '$.command.metadata.request_turn_id'),
    ${command}.assistant_message_id)`;
const IS_UNWANTED = `EXISTS (SELECT 1 FROM conversation_commands asked
  JOIN conversation_commands stopped ON stopped.conversation_id = asked.conversation_id
    AND stopped.state = 'canceled' AND stopped.execution_sequence IS NOT NULL
    AND ${requestOf('stopped')} = ${requestOf('asked')}
  WHERE asked.conversation_id = d.parent_id AND asked.command_id = d.request_turn_id)`;

const COLUMNS = `d.*, c.state, c.prompt AS task, c.answer,
  json_extract(c.record, '$.command.author_id') AS author_id,
  json_extract(c.record, '$.command.metadata.delegation.author_had_left') AS author_had_left,
  json_extract(c.record, '$.command.metadata.model_selection') AS model_selection,
  json_extract(c.snapshot, '$.error') AS error,
  ${IS_UNWANTED} AS is_unwanted,
  coalesce(json_extract(c.snapshot, '$.updated_at'), json_extract(c.record, '$.turn_started_at'),
    d.created_at) AS updated_at`;
const FROM = `delegations d JOIN conversation_commands c
  ON c.conversation_id = d.child_id AND c.command_id = d.command_id`;

/**
 * Returns the ID of the command that sends a subagent's result to the parent conversation. The same ID is used for each
 * attempt, so that the result is stored only once.
 */
export const getResultCommandId = (delegationId: string) => `delegation:${delegationId}`;

export function createSubagentStore(database: Database.Database) {
  const { one, all, run } = createPreparedStatementFactory(database);
  const insert = run('INSERT INTO delegations VALUES (?, ?, ?, ?, ?, ?, ?, ?)');
  // In these queries, `d` is the delegation, and `c` is the command with the subagent's task.
  const list = all<Delegation>(
    `SELECT ${COLUMNS} FROM ${FROM} WHERE d.parent_id = ?
     ORDER BY d.created_at DESC, d.id LIMIT ? OFFSET ?`,
  );
  const read = one<Delegation>(`SELECT ${COLUMNS} FROM ${FROM} WHERE d.parent_id = ? AND d.id = ?`);
  const ofChild = one<Delegation>(`SELECT ${COLUMNS} FROM ${FROM} WHERE d.child_id = ?`);
  // Finds subagent results that haven't been sent. A sent result appears as a command in the parent conversation.
  const unsentResults = all<{ child_id: string }>(
    `SELECT d.child_id FROM ${FROM} WHERE c.state NOT IN ('pending', 'processing', 'canceled')
       AND NOT EXISTS (SELECT 1 FROM conversation_commands
         WHERE conversation_id = d.parent_id AND command_id = '${getResultCommandId('')}' || d.id)
       AND NOT ${IS_UNWANTED}`,
  );
  const RUNNING_BUT_UNWANTED = `SELECT ${COLUMNS} FROM ${FROM}
    WHERE c.state IN ('pending', 'processing') AND ${IS_UNWANTED}`;
  const unwanted = all<Delegation>(RUNNING_BUT_UNWANTED);
  const unwantedOf = all<Delegation>(`${RUNNING_BUT_UNWANTED} AND d.parent_id = ?`);

  return {
    insert(delegation: NewDelegation): void {
      const { parent_id, id, child_id, command_id, request_turn_id } = delegation;
      const { title, role, created_at } = delegation;
      insert(parent_id, id, child_id, command_id, request_turn_id, title, role, created_at);
    },
    /** Returns the subagents that the agent of a conversation has started, newest first. */
    list: (parentId: string, limit: number, offset: number) => list(parentId, limit, offset),
    find: (parentId: string, id: string) => read(parentId, id),
    ofChild: (childId: string) => ofChild(childId),
    /** Returns running subagents that were started for work that the user has since stopped. */
    unwanted: (parentId?: string) => (parentId === undefined ? unwanted() : unwantedOf(parentId)),
    /** Returns the conversations of finished subagents whose results weren't sent yet. */
    unsentResults: () => unsentResults().map((row) => row.child_id),
  };
}

export type SubagentStore = ReturnType<typeof createSubagentStore>;
