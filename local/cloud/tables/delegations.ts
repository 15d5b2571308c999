/** Subagents: each row connects a subagent's conversation (`child_id`) with the one that started it (`parent_id`). */
export const DELEGATIONS = `
  ALTER TABLE conversations ADD COLUMN parent_id TEXT REFERENCES conversations (id) ON DELETE CASCADE;
  CREATE INDEX conversations_by_parent ON conversations (parent_id) WHERE parent_id IS NOT NULL;

  CREATE TABLE delegations (
    parent_id TEXT NOT NULL REFERENCES conversations (id) ON DELETE CASCADE,
    id TEXT NOT NULL,
    child_id TEXT NOT NULL UNIQUE REFERENCES conversations (id) ON DELETE CASCADE,
    command_id TEXT NOT NULL,
    request_turn_id TEXT NOT NULL,
    title TEXT NOT NULL,
    role TEXT,
    created_at TEXT NOT NULL,
    PRIMARY KEY (parent_id, id)
  ) WITHOUT ROWID;
`;
