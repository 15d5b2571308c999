import { githubAddresses } from '../../../../../base/common/github-addresses';
import { type GitRunOptions, runGit } from '../../../../../base/node/git';

/** The start of ssh's short form, "git@github.com:ada/shop.git". */
const SHORT_FORM = /^(?:[^@:/\s]+@)?([^@:/\s]+):(?!\/\/)\/*/;
/** By protocol, beside the usual one, which may be left out. */
const PORTS: Record<string, string> = { 'https:': '', 'http:': '', 'ssh:': '22' };
const OWNER_AND_NAME = /^\/+([\w.-]+\/[\w.-]+?)(?:\.git)?\/*$/;

/**
 * Owner and name, as the address writes them; null for one that does not lead to GitHub. Names that the
 * user has given to addresses are git's to resolve first.
 */
export function parseGitHubRepositoryFullName(
  address: string,
  { host, cloneUrl } = githubAddresses(process.env),
): string | null {
  const text = address.trim().replace(SHORT_FORM, 'ssh://$1/');
  if (!URL.canParse(text)) return null;
  const { protocol, hostname, port, pathname, search, hash } = new URL(text);
  const ports = ['', PORTS[protocol], new URL(cloneUrl).port];
  const isThere = hostname.toLowerCase() === host && ports.includes(port);
  if (!isThere || !(protocol in PORTS) || search || hash) return null;
  return OWNER_AND_NAME.exec(pathname)?.[1] ?? null;
}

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
