import { canonicalPathKey } from '../../../../../base/node/canonical-path';
import { topLevelOf } from '../../../../../base/node/git';

const MOST_NAMES = 5;

/** What was committed after a hook without anybody hearing of it yet, by checkout. */
const untold = new Map<string, readonly string[]>();
const keyOf = (checkout: string) => canonicalPathKey(topLevelOf(checkout));

export const noteHookChanges = (checkout: string, files: readonly string[]) =>
  untold.set(keyOf(checkout), files);

/**
 * A sentence about the files that have changed while hooks ran: nobody can tell what a hook has done from
 * what somebody was writing just then. Empty for none.
 */
export function tellOfHookChanges(checkout: string): string {
  const files = untold.get(keyOf(checkout)) ?? [];
  untold.delete(keyOf(checkout));
  if (files.length === 0) return '';
  const others = files.length - MOST_NAMES;
  const names = files.slice(0, MOST_NAMES).join(', ') + (others > 0 ? ` and ${others} more` : '');
  return `A second commit has what changed while the project's hooks ran: ${names}. Look at it if somebody was writing there just then.`;
}
