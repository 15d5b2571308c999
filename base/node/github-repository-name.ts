import { getGitHubAddresses } from '../common/github-addresses';
import { type GitRunOptions, type GitSetting, runGit } from './git';
import { returnOnGitError } from './git/git-failures';

/**
 * Matches the part before the path in an scp-like address, such as "git@github.com:" in "git@github.com:ada/shop.git".
 */
const SHORT_FORM = /^(?:[^@:/\s]+@)?([^@:/\s]+):(?!\/\/)\/*/;
/**
 * The default port of each protocol, as the property `port` of a `URL` returns it. For "https:" and "http:", that is an
 * empty string.
 */
const DEFAULT_PORTS: Record<string, string> = { 'https:': '', 'http:': '', 'ssh:': '22' };
const OWNER_AND_NAME = /^\/+([\w.-]+\/[\w.-]+?)(?:\.git)?\/*$/;

/** Parses the address of a remote repository. Returns null for a folder on this computer. */
export function parseRepositoryAddress(address: string): URL | null {
  const text = address.trim().replace(SHORT_FORM, 'ssh://$1/');
  return URL.canParse(text) ? new URL(text) : null;
}

/**
 * Returns the owner and name of a GitHub repository as written in the address, such as "ada/shop", or null if the
 * address doesn't lead to GitHub. If the user's git configuration rewrites URLs (`insteadOf`), let git resolve the
 * address first.
 */
export function parseGitHubRepositoryFullName(
  address: string,
  { host, cloneUrl } = getGitHubAddresses(process.env),
): string | null {
  const url = parseRepositoryAddress(address);
  if (!url) return null;
  const { protocol, hostname, port, pathname, search, hash } = url;
  const ports = ['', DEFAULT_PORTS[protocol], new URL(cloneUrl).port];
  const isOnGitHub = hostname.toLowerCase() === host && ports.includes(port);
  if (!isOnGitHub || !(protocol in DEFAULT_PORTS) || search || hash) return null;
  return OWNER_AND_NAME.exec(pathname)?.[1] ?? null;
}

/**
 * Returns the HTTPS address of a GitHub repository, or null for any other address. Keeps ".git" at the end, but never
 * adds it.
 */
export function getGitHubHttpsAddress(address: string): string | null {
  const repository = parseGitHubRepositoryFullName(address);
  const ending = /\.git\/*$/.test(address.trim()) ? '.git' : '';
  return repository && `https://${getGitHubAddresses(process.env).host}/${repository}${ending}`;
}

export interface GitHubOrigin {
  /** The address of the remote "origin" as git resolves it, or an empty string if there is no such remote. */
  url: string;
  /** The owner and name of the repository, such as "ada/shop", or null if it isn't on GitHub. */
  repository: string | null;
}

/**
 * Returns the address of the remote "origin", or an empty string if there is no such remote. `askGit` runs git to
 * resolve the address. This is slower, and only necessary if the user has configured `insteadOf` rules.
 */
export async function findOriginAddress(
  settings: readonly GitSetting[],
  askGit: () => Promise<string>,
): Promise<string> {
  const origin = settings.find(({ key }) => key === 'remote.origin.url')?.value ?? '';
  const hasRewriteRules = settings.some(({ key }) => /^url\..*\.insteadof$/s.test(key));
  return origin && hasRewriteRules ? askGit() : origin;
}

export async function readGitHubOrigin(
  checkout: string,
  options: GitRunOptions = {},
): Promise<GitHubOrigin> {
  const url = await runGit(['remote', 'get-url', 'origin'], checkout, options).catch(
    returnOnGitError(''),
  );
  return { url, repository: parseGitHubRepositoryFullName(url) };
}
