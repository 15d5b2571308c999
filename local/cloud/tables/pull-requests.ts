/**
 * The pull requests in Vostrel Git. If a pull request has a `merge_commit` but no `merged_at`, its merge may have been
 * interrupted.
 */
export const PULL_REQUESTS = `
  CREATE TABLE pull_requests (
    project_id TEXT NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
    number INTEGER NOT NULL,
    author_id TEXT NOT NULL REFERENCES accounts (id),
    title TEXT NOT NULL,
    body TEXT NOT NULL,
    head TEXT NOT NULL,
    base TEXT NOT NULL,
    state TEXT NOT NULL,
    merge_commit TEXT,
    merged_by TEXT REFERENCES accounts (id),
    merged_at TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    PRIMARY KEY (project_id, number)
  );
  CREATE TABLE pull_request_comments (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    project_id TEXT NOT NULL,
    number INTEGER NOT NULL,
    author_id TEXT NOT NULL REFERENCES accounts (id),
    body TEXT NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    FOREIGN KEY (project_id, number) REFERENCES pull_requests (project_id, number) ON DELETE CASCADE
  );
  CREATE INDEX pull_request_comments_by_number ON pull_request_comments (project_id, number);
`;
