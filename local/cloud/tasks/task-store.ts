/*
 * Reads and writes tasks and their links to pull requests through prepared statements. Writes to a
 * task return the row as it is stored afterwards, with its new version. The store opens no
 * transactions and doesn't compare versions, so callers that read a task and then change it must
 * do both themselves.
 */
import type Database from 'libsql';
import { createPreparedStatementFactory } from '../statements';
import type { PullRequestState } from './pull-request-moves';

export const TASK_STATUSES = ['backlog', 'in_progress', 'review', 'done'] as const;
export type TaskStatus = (typeof TASK_STATUSES)[number];

export interface Task {
  id: string;
  project_id: string;
  /** The task's number within its project. */
  sequence: number;
  title: string;
  description: string | null;
  /** A list in JSON. */
  acceptance_criteria: string;
  status: TaskStatus;
  /** The position among all tasks of the project. Lists are sorted by it. */
  position: number;
  /**
   * Starts at 1 and goes up by 1 with each `change`, even if no field differs. Callers compare it
   * to notice that a task has changed since they read it.
   */
  version: number;
  is_archived: 0 | 1;
  updated_at: string;
}

export type TaskTexts = Pick<Task, 'title' | 'description' | 'acceptance_criteria'>;

export interface LinkedPullRequest {
  task_id: string;
  provider: 'github' | 'vostrel';
  repository: string;
  number: number;
  url: string | null;
  title: string | null;
  /** The last known state of the pull request, or null if it isn't known yet. */
  state: PullRequestState | null;
  /**
   * The state that last moved the task, or null if none has. It can differ from `state`: if a pull
   * request is opened and then closed, this stays "open", so reopening it doesn't move the task
   * again.
   */
  moved_for: PullRequestState | null;
}

export type NewLink = Pick<LinkedPullRequest, 'provider' | 'repository' | 'number' | 'url'>;

export function createTaskStore(database: Database.Database, now: () => number) {
  const time = () => new Date(now()).toISOString();
  const { one, all, run } = createPreparedStatementFactory(database);
  const read = one<Task>('SELECT * FROM tasks WHERE id = ?');
  // Archived tasks count too, so their numbers aren't given out again. A project without tasks
  // yields 0 and 0, and its first task gets 1 and 1.
  const ends = one<{ sequence: number; position: number }>(
    `SELECT coalesce(max(sequence), 0) AS sequence, coalesce(max(position), 0) AS position
     FROM tasks WHERE project_id = ?`,
  );
  const insert = run(
    `INSERT INTO tasks (id, project_id, sequence, title, description, acceptance_criteria, status,
       position, version, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, 1, ?)`,
  );
  // Writes every editable column, not only the changed ones, so the caller has to supply the
  // complete task.
  const update = run(
    `UPDATE tasks SET title = ?, description = ?, acceptance_criteria = ?, status = ?, position = ?,
       is_archived = ?, version = version + 1, updated_at = ? WHERE id = ?`,
  );
  // Linking the same pull request again keeps the existing row with its state and `moved_for`. The
  // repository column ignores case, so "Ann/Notes" and "ann/notes" are the same link.
  const insertLink = run(
    `INSERT INTO task_pull_requests (task_id, provider, repository, number, url)
     VALUES (?, ?, ?, ?, ?) ON CONFLICT DO NOTHING`,
  );
  const updateLink = run(
    `UPDATE task_pull_requests SET url = ?, title = ?, state = ?, moved_for = ?
     WHERE task_id = ? AND provider = ? AND repository = ? AND number = ?`,
  );
  const nextIn = (projectId: string) => {
    const { sequence = 0, position = 0 } = ends(projectId) ?? {};
    return { sequence: sequence + 1, position: position + 1 };
  };

  // `shown` sorts twice. The inner query puts unfinished tasks first, then higher positions, and
  // cuts at the limit; the outer one restores ascending order. With a limit of 200, 150 unfinished
  // and 80 completed tasks, it returns all 150 and the 50 completed ones with the highest
  // positions.
  return {
    read,
    inProject: one<Task>('SELECT * FROM tasks WHERE id = ? AND project_id = ?'),
    /** Returns the tasks on the board. If there are too many, the oldest completed ones are left out. */
    shown: all<Task>(
      `SELECT * FROM (
         SELECT * FROM tasks WHERE project_id = ? AND NOT is_archived
         ORDER BY status = 'done', position DESC LIMIT ?
       ) ORDER BY position`,
    ),

    add(projectId: string, id: string, status: TaskStatus, texts: TaskTexts): Task {
      const { sequence, position } = nextIn(projectId);
      const { title, description, acceptance_criteria } = texts;
      insert(
        id,
        projectId,
        sequence,
        title,
        description,
        acceptance_criteria,
        status,
        position,
        time(),
      );
      return read(id) as Task;
    },

    /** Changes a task. If its column changes, the task moves to the end of the new one. */
    change(before: Task, changes: Partial<TaskTexts & Pick<Task, 'status' | 'is_archived'>>): Task {
      // Fields missing from `changes` are written back from `before`. An outdated `before` would
      // therefore overwrite newer values.
      const next = { ...before, ...changes };
      // Positions are shared by all columns, so the project's highest position plus 1 is the end
      // of any column. If the positions are 1, 2 and 3 and the first task changes its status, it
      // gets 4, and 1 stays unused.
      const moves = next.status !== before.status;
      update(
        next.title,
        next.description,
        next.acceptance_criteria,
        next.status,
        moves ? nextIn(before.project_id).position : before.position,
        next.is_archived,
        time(),
        before.id,
      );
      return read(before.id) as Task;
    },

    pullRequestsOf: all<LinkedPullRequest>('SELECT * FROM task_pull_requests WHERE task_id = ?'),
    pullRequestsIn: all<LinkedPullRequest>(
      `SELECT l.* FROM task_pull_requests l JOIN tasks t ON t.id = l.task_id
       WHERE t.project_id = ? AND NOT t.is_archived`,
    ),
    /** Returns the pull requests in Vostrel Git to which tasks are linked. */
    hostedPullRequests: all<{ project_id: string; number: number }>(
      `SELECT DISTINCT t.project_id, l.number FROM task_pull_requests l JOIN tasks t ON t.id = l.task_id
       WHERE l.provider = 'vostrel'`,
    ),
    /** Returns the links from all tasks to one pull request. */
    linksTo: all<LinkedPullRequest>(
      'SELECT * FROM task_pull_requests WHERE provider = ? AND repository = ? AND number = ?',
    ),
    link(taskId: string, { provider, repository, number, url }: NewLink): void {
      insertLink(taskId, provider, repository, number, url);
    },
    // Expects the whole link: the key fields select the row, and the other four replace what it
    // holds. If no row matches, nothing is written.
    notePullRequest: ({ url, title, state, moved_for, ...link }: LinkedPullRequest): void => {
      const { task_id, provider, repository, number } = link;
      updateLink(url, title, state, moved_for, task_id, provider, repository, number);
    },
  };
}

export type TaskStore = ReturnType<typeof createTaskStore>;
