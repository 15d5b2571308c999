/**
 * Creates the deployments, which are deleted with their project, and one address per project with
 * a unique label. Runs as a migration step after the tables it references. Later steps add columns
 * and rebuild `deployment_addresses` without the reference to `projects`, so this isn't the final
 * schema.
 */
export const DEPLOYMENTS = `
  CREATE TABLE deployments (
    id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
    account_id TEXT NOT NULL REFERENCES accounts (id),
    source_provider TEXT NOT NULL,
    commit_sha TEXT NOT NULL,
    status TEXT NOT NULL,
    failure_stage TEXT,
    error TEXT,
    log TEXT NOT NULL DEFAULT '',
    is_deployed INTEGER NOT NULL DEFAULT 0,
    is_cancelled INTEGER NOT NULL DEFAULT 0,
    attempts INTEGER NOT NULL DEFAULT 0,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE INDEX deployments_by_project ON deployments (project_id, created_at);

  CREATE TABLE deployment_addresses (
    project_id TEXT PRIMARY KEY REFERENCES projects (id) ON DELETE CASCADE,
    label TEXT NOT NULL UNIQUE
  ) WITHOUT ROWID;
`;
