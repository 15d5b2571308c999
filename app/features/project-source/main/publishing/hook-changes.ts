import { canonicalPathKey } from '../../../../../base/node/canonical-path';
import { getCheckoutRoot } from '../../../../../base/node/git';

const MAX_NAMED_FILES = 5;

/**
 * Files that hooks changed during a commit, and that were therefore committed separately. Kept per checkout until the
 * user has been told.
 */
const unreported = new Map<string, readonly string[]>();
const keyOf = (checkout: string) => canonicalPathKey(getCheckoutRoot(checkout));

export const recordFilesChangedByHooks = (checkout: string, files: readonly string[]) =>
  unreported.set(keyOf(checkout), files);

/**
 * Returns a sentence about the files that changed while hooks ran, or an empty string if there are none. The sentence
 * doesn't say that the hooks have changed the files, because someone else may have edited them at the same time.
 */
export function getAndClearGitHookChangesMessage(checkout: string): string {
  const files = unreported.get(keyOf(checkout)) ?? [];
  unreported.delete(keyOf(checkout));
  if (files.length === 0) return '';
  const others = files.length - MAX_NAMED_FILES;
  const names =
    files.slice(0, MAX_NAMED_FILES).join(', ') + (others > 0 ? ` and ${others} more` : '');
  return `These files changed while Git hooks were running and were committed separately: ${names}. If someone else was editing these files, review that commit: it may include their changes.`;
}
