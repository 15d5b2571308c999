import type { ActorCommandEntry } from '../actor/actor-state';

/** The retries of each prompt. The transcript shows a retried prompt once, with the result of its last attempt. */
interface RetryGroups {
  retriesByOriginalId: ReadonlyMap<string, ActorCommandEntry[]>;
  groupedRetryIds: ReadonlySet<string>;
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

export function groupRetriesByOriginalPrompt(
  orderedCommands: readonly ActorCommandEntry[],
  commandsById: ReadonlyMap<string, ActorCommandEntry>,
  canGroup: (originalPrompt: ActorCommandEntry, retry: ActorCommandEntry) => boolean,
): RetryGroups {
  const retriesByOriginalId = new Map<string, ActorCommandEntry[]>();
  const groupedRetryIds = new Set<string>();
  for (const entry of orderedCommands) {
    const isRetry = getRetriedId(entry) !== undefined;
    const root = isRetry ? findFirstAttempt(entry, commandsById) : null;
    if (!root || !canGroup(root, entry)) continue;
    const rootId = root.command.command_id;
    retriesByOriginalId.set(rootId, [...(retriesByOriginalId.get(rootId) ?? []), entry]);
    groupedRetryIds.add(entry.command.command_id);
  }
  return { retriesByOriginalId, groupedRetryIds };
}
