import { onResponseFromOfflineCache } from '../../services/session/offline-read-cache';

/** Matches the requests that load the sidebar's projects and chats. */
export const SIDEBAR_REQUESTS = /^\/(projects|chat\/sidebar)\?/;

/**
 * Sends a request and returns whether the answer came from a saved offline copy. Other requests may run at the same
 * time, so copies for other paths are ignored.
 */
export async function requestAndDetectOfflineCopy<Answer>(
  pathPattern: RegExp,
  request: () => Promise<Answer>,
): Promise<{ answer: Answer; isCopy: boolean }> {
  let isCopy = false;
  const stop = onResponseFromOfflineCache((path) => {
    isCopy ||= pathPattern.test(path);
  });
  try {
    const answer = await request();
    return { answer, isCopy };
  } finally {
    stop();
  }
}
