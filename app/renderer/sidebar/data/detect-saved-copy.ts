import { onOfflineCopyUsed } from '../../services/session/offline-read-cache';

/** Matches the requests that load the sidebar's projects and chats. */
export const SIDEBAR_REQUESTS = /^\/(projects|chat\/sidebar)\?/;

export async function detectOfflineCopy<Answer>(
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
