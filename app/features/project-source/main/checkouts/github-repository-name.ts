import { type GitRunOptions, runGit } from '../../../../../base/node/git';
import { parseGitHubRepositoryFullName } from '../../../../../base/node/github-repository-name';

export interface GitHubOrigin {
  /** As git resolves it; empty without an origin. */
  url: string;
  /** Null when it is not on GitHub. */
  repository: string | null;
}

export async function readGitHubOrigin(
  checkout: string,
  options: GitRunOptions = {},
): Promise<GitHubOrigin> {
  const url = await runGit(['remote', 'get-url', 'origin'], checkout, options).catch(() => '');
  return { url, repository: parseGitHubRepositoryFullName(url) };
}

const OWNER = /^[a-z\d](?:[a-z\d-]{0,37}[a-z\d])?$/i;
const NAME = /^[\w.-]+$/;

export interface RepositoryName {
  owner: string;
  repo: string;
  fullName: string;
}

/** Null for whatever can't be a repository's full name: it becomes part of commands and paths. */
export function normalizeSharedProjectRepositoryFullName(value: unknown): RepositoryName | null {
  if (typeof value !== 'string') return null;
  const [owner = '', repo = '', ...more] = value.trim().split('/');
  const isName = NAME.test(repo) && !/^\.\.?$|\.git$/.test(repo);
  if (!OWNER.test(owner) || !isName || more.length > 0) return null;
  return { owner, repo, fullName: `${owner}/${repo}` };
}
