/** Which links lead to a pull request, and to which one. */

const PULL_REQUEST_PATH = /^(\/[^/]+\/[^/]+\/pulls?\/[1-9]\d*)(?:\/(?:files|commits))?\/?$/;
const MANAGED_REST = /^([1-9]\d*)(?:\/(?:files|commits))?\/?$/;
const PROJECT_ID = /^proj_[\da-f]{12}$/;

const parseUrl = (text: string) => (URL.canParse(text) ? new URL(text) : null);
const hasCredentials = ({ username, password }: URL) => Boolean(username || password);

/** One address for all pages of a pull request; null for other links. */
export function canonicalPullRequestUrl(link: string): string | null {
  const url = parseUrl(link);
  if (!url || !/^https?:$/.test(url.protocol) || hasCredentials(url)) return null;
  const path = PULL_REQUEST_PATH.exec(url.pathname)?.[1];
  return path ? url.origin + path : null;
}

/** Which of the conversation's pull requests a link means, also by another of its addresses. */
export function matchConversationPullRequest(
  link: string,
  urls: readonly string[],
  aliases: ReadonlyMap<string, readonly string[]> = new Map(),
): string | null {
  const wanted = canonicalPullRequestUrl(link);
  if (!wanted) return null;
  const isMeant = (url: string) => {
    const known = canonicalPullRequestUrl(url);
    if (!known || known === wanted) return known === wanted;
    const hasSamePath = new URL(known).pathname === new URL(wanted).pathname;
    const others = aliases.get(url) ?? [];
    return hasSamePath && others.some((other) => canonicalPullRequestUrl(other) === wanted);
  };
  return urls.find(isMeant) ?? null;
}

/** Where the managed host keeps a project's pull requests, below its base. */
const managedPath = (projectId: string) =>
  PROJECT_ID.test(projectId) ? `/${projectId.slice(5, 7)}/${projectId}/pulls/` : null;

/** The one address of a pull request on the managed host; null for other links. */
export function matchManagedPullRequestUrl(
  link: string,
  projectId: string,
  baseUrl: string | null,
): string | null {
  const url = parseUrl(link);
  const base = parseUrl(baseUrl ?? '');
  const path = managedPath(projectId);
  if (!url || !base || !path) return null;
  if (url.protocol !== 'https:' || hasCredentials(url) || url.origin !== base.origin) return null;
  const prefix = base.pathname.replace(/\/+$/, '') + path;
  if (!url.pathname.startsWith(prefix)) return null;
  const number = MANAGED_REST.exec(url.pathname.slice(prefix.length))?.[1];
  return number && Number.isSafeInteger(Number(number)) ? url.origin + prefix + number : null;
}

/** Without a base only the path can tell. */
export function isManagedPullRequestUrl(
  link: string,
  projectId: string,
  baseUrl: string | null,
): boolean {
  if (baseUrl) return matchManagedPullRequestUrl(link, projectId, baseUrl) !== null;
  const path = managedPath(projectId);
  return path !== null && (parseUrl(link)?.pathname.startsWith(path) ?? false);
}
