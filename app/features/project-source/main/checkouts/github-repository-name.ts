import { githubAddresses } from '../../../../../base/common/github-addresses';

const withoutEnding = (name: string) => name.replace(/\.git$/, '');

/** Owner and name, as the remote writes them; null for a remote that does not lead to GitHub. */
export function parseGitHubRepositoryFullName(
  remote: string,
  { host } = githubAddresses(process.env),
): string | null {
  const text = remote.trim();
  const [, at, path] = /^git@([^:/\s]+):([^/\s:]+\/[^/\s]+)$/i.exec(text) ?? [];
  if (path && at?.toLowerCase() === host) return withoutEnding(path);
  if (!URL.canParse(text)) return null;
  const { hostname, pathname } = new URL(text);
  const [owner, name, ...more] = pathname.split('/').filter(Boolean);
  if (hostname.toLowerCase() !== host || !owner || !name || more.length > 0) return null;
  return `${owner}/${withoutEnding(name)}`;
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
