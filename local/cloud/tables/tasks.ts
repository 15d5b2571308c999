/**
 * The tasks of projects, and the pull requests that are linked to them. When a pull request changes a task's status,
 * `moved_for` stores the state that caused this, such as “merged”.
 */
export const TASKS = `
  CREATE TABLE tasks (
    id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
    sequence INTEGER NOT NULL,
    title TEXT NOT NULL,
    description TEXT,
    acceptance_criteria TEXT NOT NULL,
    status TEXT NOT NULL,
    position INTEGER NOT NULL,
    version INTEGER NOT NULL,
    is_archived INTEGER NOT NULL DEFAULT 0,
    updated_at TEXT NOT NULL,
    UNIQUE (project_id, sequence)
  ) WITHOUT ROWID;

  CREATE TABLE task_pull_requests (
    task_id TEXT NOT NULL REFERENCES tasks (id) ON DELETE CASCADE,
    provider TEXT NOT NULL,
    repository TEXT NOT NULL COLLATE NOCASE,
    number INTEGER NOT NULL,
    url TEXT,
    title TEXT,
    state TEXT,
    moved_for TEXT,
    PRIMARY KEY (task_id, provider, repository, number)
  ) WITHOUT ROWID;
`;
