import {
  getVostrelGitRepositoryPath,
  isProjectId,
} from '../../../base/common/vostrel-git-addresses';

interface Page {
  limit?: number;
  page?: number;
}

/** The requests about pull requests that Vostrel Git supports. */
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

/** A repository on Vostrel Git, and a function that sends requests about its pull requests. */
export interface ManagedRepositorySession {
  /** The repository's name, such as "01/proj_0123456789ab". */
  repository: string;
  /** Returns the URL of a pull request's page. */
  prUrl: (number: number) => string;
  call: (action: ManagedPullRequestAction) => Promise<unknown>;
}

/** Returns whether this is the name of a project's repository on Vostrel Git. */
export function isVostrelGitRepositoryName(name: string): boolean {
  const [, projectId] = name.split('/');
  return isProjectId(projectId) && getVostrelGitRepositoryPath(projectId) === `${name}.git`;
}
