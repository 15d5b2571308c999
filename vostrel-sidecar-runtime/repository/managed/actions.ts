import { forgeRepositoryPath, isProjectId } from '../../../base/common/forge-remote';

interface Page {
  limit?: number;
  page?: number;
}

/** What Vostrel's own host does with pull requests. */
export type ManagedPullRequestAction =
  | { action: 'get'; number: number }
  | ({ action: 'list'; state: string; head?: string; base?: string } & Page)
  | { action: 'find'; head: string; base: string; state: 'open' | 'closed' }
  | { action: 'create'; head: string; base: string; title: string; body: string }
  | { action: 'edit'; number: number; title?: string; body?: string }
  | ({ action: 'files.list'; number: number } & Page)
  | ({ action: 'comments.list'; number: number } & Page)
  | { action: 'comments.get'; number: number; comment_id: number }
  | { action: 'comments.create'; number: number; body: string }
  | { action: 'comments.upsert'; number: number; body: string; comment_id?: number }
  | { action: 'merge.policy'; number: number }
  | { action: 'merge'; number: number; method: string; expected_head: string }
  | { action: 'merge.result'; number: number };

/** One repository there, and a way to ask for its actions. */
export interface ManagedRepositorySession {
  /** Such as "01/proj_0123456789ab". */
  repository: string;
  /** Where people look at the pull request. */
  prUrl: (number: number) => string;
  call: (action: ManagedPullRequestAction) => Promise<unknown>;
}

/** Whether the name is that of a project's repository. */
export function isManagedRepository(name: string): boolean {
  const [, projectId] = name.split('/');
  return isProjectId(projectId) && forgeRepositoryPath(projectId) === `${name}.git`;
}
