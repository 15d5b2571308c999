import type Database from 'libsql';
import { createPreparedStatementFactory } from '../../statements';

export interface PullRequest {
  project_id: string;
  number: number;
  author_id: string;
  title: string;
  body: string;
  /** The branch that is to be merged. */
  head: string;
  /** The branch into which `head` is to be merged. */
  base: string;
  state: 'open' | 'closed' | 'merged';
  /**
   * The merge commit. It is stored before the base branch is updated, so its presence doesn't prove the merge. The pull
   * request is merged only when the branch contains this commit.
   */
  merge_commit: string | null;
  merged_by: string | null;
  merged_at: string | null;
  created_at: string;
  updated_at: string;
}

export interface Comment {
  id: number;
  author_id: string;
  body: string;
  created_at: string;
  updated_at: string;
}

type NewPullRequest = Pick<
  PullRequest,
  'project_id' | 'number' | 'author_id' | 'title' | 'body' | 'head' | 'base'
>;

const COMMENT = 'id, author_id, body, created_at, updated_at';

export function createPullRequestStore(
  database: Database.Database,
  now: () => number,
  /** Called after a pull request was added or changed. */
  onStored = (_pullRequest: PullRequest): void => {},
) {
  const time = () => new Date(now()).toISOString();
  const { one, all, run } = createPreparedStatementFactory(database);
  const read = one<PullRequest>('SELECT * FROM pull_requests WHERE project_id = ? AND number = ?');
  const highest = one<{ number: number | null }>(
    'SELECT max(number) AS number FROM pull_requests WHERE project_id = ?',
  );
  const insert = run(
    `INSERT INTO pull_requests
       (project_id, number, author_id, title, body, head, base, state, created_at, updated_at)
     VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, 'open', ?8, ?8)`,
  );
  const update = run(
    `UPDATE pull_requests SET title = ?, body = ?, state = ?, merge_commit = ?, merged_by = ?,
       merged_at = ?, updated_at = ? WHERE project_id = ? AND number = ?`,
  );
  const insertComment = one<Comment>(
    `INSERT INTO pull_request_comments (project_id, number, author_id, body, created_at, updated_at)
     VALUES (?1, ?2, ?3, ?4, ?5, ?5) RETURNING ${COMMENT}`,
  );
  const updateComment = one<Comment>(
    `UPDATE pull_request_comments SET body = ?, updated_at = ? WHERE id = ? RETURNING ${COMMENT}`,
  );

  return {
    time,
    read,
    /** Returns the pull requests of a project, newest first. */
    all: all<PullRequest>('SELECT * FROM pull_requests WHERE project_id = ? ORDER BY number DESC'),
    nextNumber: (projectId: string) => (highest(projectId)?.number ?? 0) + 1,
    add({ project_id, number, author_id, title, body, head, base }: NewPullRequest): void {
      insert(project_id, number, author_id, title, body, head, base, time());
      onStored(read(project_id, number) as PullRequest);
    },
    change(before: PullRequest, changes: Partial<PullRequest>): PullRequest {
      const next = { ...before, ...changes, updated_at: time() };
      update(
        next.title,
        next.body,
        next.state,
        next.merge_commit,
        next.merged_by,
        next.merged_at,
        next.updated_at,
        next.project_id,
        next.number,
      );
      onStored(next);
      return next;
    },

    /** Returns the comments on a pull request, oldest first. */
    comments: all<Comment>(
      `SELECT ${COMMENT} FROM pull_request_comments WHERE project_id = ? AND number = ?
       ORDER BY id LIMIT ? OFFSET ?`,
    ),
    comment: one<Comment>(
      `SELECT ${COMMENT} FROM pull_request_comments WHERE project_id = ? AND number = ? AND id = ?`,
    ),
    addComment: (projectId: string, number: number, authorId: string, body: string) =>
      insertComment(projectId, number, authorId, body, time()) as Comment,
    changeComment: (id: number, body: string) => updateComment(body, time(), id) as Comment,
  };
}

export type PullRequestStore = ReturnType<typeof createPullRequestStore>;
