/** An actor's projection with no other parameter than its length: all lengths share one copy. */
const PROJECTION_PATH = /^\/agents\/conversation-actors\/[^/]+\/projection$/;

const CACHEABLE_PATHS = [
  /^\/auth\/me\/preferences$/,
  /^\/chat\/sidebar$/,
  /^\/projects(\/[^/]+)?$/,
  /^\/chat\/conversations(\/[^/]+(\/messages)?)?$/,
  PROJECTION_PATH,
];

const SINGLE_RECORD_PATH = /^\/(projects|chat\/conversations)\/[^/]+$/;

export const withoutQuery = (path: string) => path.split('?', 1)[0] ?? path;

export const isProjectionPath = (path: string) => PROJECTION_PATH.test(withoutQuery(path));
export const isSingleRecordPath = (path: string) => SINGLE_RECORD_PATH.test(path);
export const isCacheablePath = (path: string) =>
  CACHEABLE_PATHS.some((form) => form.test(withoutQuery(path)));

export function isWholeProjection(path: string): boolean {
  const names = [...new URLSearchParams(path.split('?')[1] ?? '').keys()];
  return isProjectionPath(path) && names.every((name) => name === 'limit');
}

/** Asks what the service can do: that an older one does not know the path says nothing of projects. */
export const isCapabilitiesPath = (path: string) => withoutQuery(path) === '/projects/capabilities';

/** Everything that is kept for one account at one service begins so. */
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
  return accountPrefix + device + (isWholeProjection(path) ? withoutQuery(path) : path);
}

/** The beginnings of all keys that a change to this path makes stale. */
export function staleKeyPrefixes(path: string): string[] {
  const conversation = /^\/(?:chat\/conversations|agents\/conversation-actors)\/([^/?]+)/.exec(
    path,
  );
  const stale = ['/chat/sidebar?'];
  if (conversation) {
    stale.push(
      '/chat/conversations?',
      `/chat/conversations/${conversation[1]}`,
      `/agents/conversation-actors/${conversation[1]}/projection`,
    );
  } else if (withoutQuery(path) === '/chat/conversations') {
    stale.push('/chat/conversations?');
  }
  if (path.startsWith('/projects')) stale.push('/projects', 'device:', '/chat/conversations?');
  return stale;
}
