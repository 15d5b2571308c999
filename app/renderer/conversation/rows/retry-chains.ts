import type { ActorCommandEntry } from '../actor/actor-state';

/** The retries of each prompt. The transcript shows a retried prompt once, with the result of its last attempt. */
interface RetryChains {
  attemptsByRoot: ReadonlyMap<string, ActorCommandEntry[]>;
  folded: ReadonlySet<string>;
}

const getRetriedId = ({ command }: ActorCommandEntry) => command.metadata.retry_of_command_id;

/**
 * Finds the first attempt of a retried prompt. Returns null if the entry isn't a retry of a known command, or if the
 * retries refer to each other in a circle.
 */
function findFirstAttempt(
  entry: ActorCommandEntry,
  commands: ReadonlyMap<string, ActorCommandEntry>,
): ActorCommandEntry | null {
  const findRetriedPrompt = (retry: ActorCommandEntry) => commands.get(getRetriedId(retry) ?? '');
  const seen = new Set([entry]);
  let firstAttempt = entry;
  let previousAttempt = findRetriedPrompt(entry);
  while (previousAttempt) {
    if (seen.has(previousAttempt)) return null;
    seen.add(previousAttempt);
    firstAttempt = previousAttempt;
    previousAttempt = findRetriedPrompt(firstAttempt);
  }
  return firstAttempt === entry ? null : firstAttempt;
}

export function findRetryChains(
  orderedCommands: readonly ActorCommandEntry[],
  commands: ReadonlyMap<string, ActorCommandEntry>,
  canReplace: (root: ActorCommandEntry, attempt: ActorCommandEntry) => boolean,
): RetryChains {
  const attemptsByRoot = new Map<string, ActorCommandEntry[]>();
  const folded = new Set<string>();
  for (const entry of orderedCommands) {
    const isRetry = getRetriedId(entry) !== undefined;
    const root = isRetry ? findFirstAttempt(entry, commands) : null;
    if (!root || !canReplace(root, entry)) continue;
    const rootId = root.command.command_id;
    attemptsByRoot.set(rootId, [...(attemptsByRoot.get(rootId) ?? []), entry]);
    folded.add(entry.command.command_id);
  }
  return { attemptsByRoot, folded };
}
