import { onCopyUsed } from '../../services/session/offline-read-cache';

/** The requests by which the sidebar learns of projects and chats. */
export const SIDEBAR_LISTS = /^\/(projects|chat\/sidebar)\?/;

/** Reads, and tells whether a saved copy of such a path stood in for the service meanwhile. */
export async function notingCopies<Answer>(
  paths: RegExp,
  read: () => Promise<Answer>,
): Promise<{ answer: Answer; isCopy: boolean }> {
  let isCopy = false;
  const stop = onCopyUsed((path) => {
    isCopy ||= paths.test(path);
  });
  try {
    const answer = await read();
    return { answer, isCopy };
  } finally {
    stop();
  }
}
