import { onOfflineCopyUsed } from '../../services/session/offline-read-cache';

/** Matches the requests that load the sidebar's projects and chats. */
export const SIDEBAR_REQUESTS = /^\/(projects|chat\/sidebar)\?/;

/**
 * Runs `request`. Also returns whether a saved copy was used instead of the service's response to a path that matches
 * `pathPattern`.
 */
export async function requestAndDetectOfflineCopy<Answer>(
  pathPattern: RegExp,
  request: () => Promise<Answer>,
): Promise<{ answer: Answer; isCopy: boolean }> {
  let isCopy = false;
  const stop = onOfflineCopyUsed((path) => {
    isCopy ||= pathPattern.test(path);
  });
  try {
    const answer = await request();
    return { answer, isCopy };
  } finally {
    stop();
  }
}
