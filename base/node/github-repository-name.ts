import { githubAddresses } from '../common/github-addresses';
import { type GitRunOptions, type GitSetting, runGit } from './git';
import { ifNothing } from './git/git-answers';

/** The start of ssh's short form, "git@github.com:ada/shop.git". */
const SHORT_FORM = /^(?:[^@:/\s]+@)?([^@:/\s]+):(?!\/\/)\/*/;
/** By protocol, beside the usual one, which may be left out. */
const PORTS: Record<string, string> = { 'https:': '', 'http:': '', 'ssh:': '22' };
const OWNER_AND_NAME = /^\/+([\w.-]+\/[\w.-]+?)(?:\.git)?\/*$/;

/** Null for a folder of this computer. */
export function parseRepositoryAddress(address: string): URL | null {
  const text = address.trim().replace(SHORT_FORM, 'ssh://$1/');
  return URL.canParse(text) ? new URL(text) : null;
}

/**
 * Owner and name, as the address writes them; null for one that does not lead to GitHub. Names that the
 * user has given to addresses are git's to resolve first.
 */
export function parseGitHubRepositoryFullName(
  address: string,
  { host, cloneUrl } = githubAddresses(process.env),
): string | null {
  const url = parseRepositoryAddress(address);
  if (!url) return null;
  const { protocol, hostname, port, pathname, search, hash } = url;
  const ports = ['', PORTS[protocol], new URL(cloneUrl).port];
  const isThere = hostname.toLowerCase() === host && ports.includes(port);
  if (!isThere || !(protocol in PORTS) || search || hash) return null;
  return OWNER_AND_NAME.exec(pathname)?.[1] ?? null;
}

/**
 * The same repository at GitHub's secure address. It ends as the given one does, so that git may also put
 * it in the place of a longer name's beginning.
 */
export function secureGitHubAddress(address: string): string | null {
  const repository = parseGitHubRepositoryFullName(address);
  const ending = /\.git\/*$/.test(address.trim()) ? '.git' : '';
  return repository && `https://${githubAddresses(process.env).host}/${repository}${ending}`;
}

export interface GitHubOrigin {
  /** As git resolves it; empty without an origin. */
  url: string;
  /** Null when it is not on GitHub. */
  repository: string | null;
}

/**
 * The origin as git resolves it, from the repository's settings; git itself is asked only where the user
 * has given addresses names of his own. Empty without an origin.
 */
export async function originAmong(
  settings: readonly GitSetting[],
  askGit: () => Promise<string>,
): Promise<string> {
  const origin = settings.find(({ key }) => key === 'remote.origin.url')?.value ?? '';
  const hasNames = settings.some(({ key }) => /^url\..*\.insteadof$/s.test(key));
  return origin && hasNames ? askGit() : origin;
}

export async function readGitHubOrigin(
  checkout: string,
  options: GitRunOptions = {},
): Promise<GitHubOrigin> {
  const url = await runGit(['remote', 'get-url', 'origin'], checkout, options).catch(ifNothing(''));
  return { url, repository: parseGitHubRepositoryFullName(url) };
}
