/** Matches the path of requests for the state of a chat's commands. */
const PROJECTION_PATH = /^\/agents\/conversation-actors\/[^/]+\/projection$/;

const CACHEABLE_PATHS = [
  /^\/auth\/me\/preferences$/,
  /^\/chat\/sidebar$/,
  /^\/projects(\/[^/]+)?$/,
  /^\/chat\/conversations(\/[^/]+(\/messages)?)?$/,
  PROJECTION_PATH,
];

const SINGLE_RECORD_PATH = /^\/(projects|chat\/conversations)\/[^/]+$/;

export const removeQueryString = (path: string) => path.split('?', 1)[0] ?? path;

export const isChatCommandsEndpoint = (apiPath: string) =>
  PROJECTION_PATH.test(removeQueryString(apiPath));
export const isChatOrProjectEndpoint = (apiPath: string) => SINGLE_RECORD_PATH.test(apiPath);
export const isCacheablePath = (path: string) =>
  CACHEABLE_PATHS.some((form) => form.test(removeQueryString(path)));

export function isRequestForLatestCommands(apiPathWithQuery: string): boolean {
  const names = [...new URLSearchParams(apiPathWithQuery.split('?')[1] ?? '').keys()];
  return isChatCommandsEndpoint(apiPathWithQuery) && names.every((name) => name === 'limit');
}

/**
 * Returns whether a path is the one that lists the service's capabilities. Older services respond to it with 404, which
 * must not be mistaken for a deleted project.
 */
export const isServiceCapabilitiesEndpoint = (apiPath: string) =>
  removeQueryString(apiPath) === '/projects/capabilities';

/** Returns the common prefix of all cache keys that belong to this account and this service. */
export function offlineAccountPrefix(apiBase: string, userId: string): string {
  return `${JSON.stringify([apiBase, userId])}:`;
}

export function offlineCacheKey(
  accountPrefix: string,
  path: string,
  deviceId: string | null,
): string {
  const isForDevice = path.startsWith('/projects') && path.includes('local_view=true');
  const device = isForDevice ? `device:${deviceId ?? 'unavailable'}:` : '';
  return (
    accountPrefix + device + (isRequestForLatestCommands(path) ? removeQueryString(path) : path)
  );
}

/** Returns the prefixes of the cache keys whose entries are outdated after a change at this path. */
export function getOutdatedCacheKeyPrefixes(changedPath: string): string[] {
  const conversationPath = /^\/(?:chat\/conversations|agents\/conversation-actors)\/(?<id>[^/?]+)/;
  const conversationId = conversationPath.exec(changedPath)?.groups?.id;
  const prefixes = ['/chat/sidebar?'];
  if (conversationId) {
    prefixes.push(
      '/chat/conversations?',
      `/chat/conversations/${conversationId}`,
      `/agents/conversation-actors/${conversationId}/projection`,
    );
  } else if (removeQueryString(changedPath) === '/chat/conversations') {
    prefixes.push('/chat/conversations?');
  }
  if (changedPath.startsWith('/projects')) {
    prefixes.push('/projects', 'device:', '/chat/conversations?');
  }
  return prefixes;
}
