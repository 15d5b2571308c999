/** Recognizes links to pull requests. */

const PULL_REQUEST_PATH = /^(\/[^/]+\/[^/]+\/pulls?\/[1-9]\d*)(?:\/(?:files|commits))?\/?$/;
const MANAGED_REST = /^([1-9]\d*)(?:\/(?:files|commits))?\/?$/;
const PROJECT_ID = /^proj_[\da-f]{12}$/;

const parseUrl = (text: string) => (URL.canParse(text) ? new URL(text) : null);
const hasCredentials = ({ username, password }: URL) => Boolean(username || password);

/**
 * If the link leads to any page of a pull request, returns the address of that pull request. Otherwise, returns null.
 */
export function canonicalPullRequestUrl(link: string): string | null {
  const url = parseUrl(link);
  if (!url || !/^https?:$/.test(url.protocol) || hasCredentials(url)) return null;
  const path = PULL_REQUEST_PATH.exec(url.pathname)?.[1];
  return path ? url.origin + path : null;
}

/**
 * Returns the entry of `urls` for the pull request that a link points to, or null if there is none. `aliases` contains
 * alternative addresses of each pull request, which the link may use.
 */
export function matchConversationPullRequest(
  link: string,
  urls: readonly string[],
  aliases: ReadonlyMap<string, readonly string[]> = new Map(),
): string | null {
  const linkUrl = canonicalPullRequestUrl(link);
  if (!linkUrl) return null;
  const matchesLink = (url: string) => {
    const canonicalUrl = canonicalPullRequestUrl(url);
    if (!canonicalUrl) return false;
    if (canonicalUrl === linkUrl) return true;
    const hasSamePath = new URL(canonicalUrl).pathname === new URL(linkUrl).pathname;
    const otherUrls = aliases.get(url) ?? [];
    return hasSamePath && otherUrls.some((other) => canonicalPullRequestUrl(other) === linkUrl);
  };
  return urls.find(matchesLink) ?? null;
}

/** Returns the path of a project's pull requests in Vostrel Git, relative to its base address. */
const managedPath = (projectId: string) =>
  PROJECT_ID.test(projectId) ? `/${projectId.slice(5, 7)}/${projectId}/pulls/` : null;

/**
 * If the link leads to any page of a pull request in Vostrel Git, returns the address of that pull request. Otherwise,
 * returns null.
 */
export function matchManagedPullRequestUrl(
  link: string,
  projectId: string,
  baseUrl: string | null,
): string | null {
  const url = parseUrl(link);
  const base = parseUrl(baseUrl ?? '');
  const path = managedPath(projectId);
  if (!url || !base || !path) return null;
  const isOnGitHost = url.protocol === 'https:' && url.origin === base.origin;
  if (!isOnGitHost || hasCredentials(url)) return null;

  const prefix = base.pathname.replace(/\/+$/, '') + path;
  if (!url.pathname.startsWith(prefix)) return null;
  const number = MANAGED_REST.exec(url.pathname.slice(prefix.length))?.[1];
  return number && Number.isSafeInteger(Number(number)) ? url.origin + prefix + number : null;
}

/**
 * Returns whether a link leads to a pull request in Vostrel Git. If the base address is unknown, only the path is
 * checked.
 */
export function isManagedPullRequestUrl(
  link: string,
  projectId: string,
  baseUrl: string | null,
): boolean {
  if (baseUrl) return matchManagedPullRequestUrl(link, projectId, baseUrl) !== null;
  const path = managedPath(projectId);
  return path !== null && (parseUrl(link)?.pathname.startsWith(path) ?? false);
}
