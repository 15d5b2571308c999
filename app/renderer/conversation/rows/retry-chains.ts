import type { ActorCommandEntry } from '../actor/actor-state';

/** Prompts that were retried. Such a prompt appears only once, with the result of its last attempt. */
export interface RetryChains {
  attemptsByRoot: ReadonlyMap<string, ActorCommandEntry[]>;
  /** The IDs of the retries, which appear in the place of the first attempt. */
  folded: ReadonlySet<string>;
}

const getRetriedId = ({ command }: ActorCommandEntry) => command.metadata.retry_of_command_id;

/**
 * Finds the first attempt of a retried prompt. Returns null if the entry retries no known command, or if the retries
 * form a circle.
 */
function findFirstAttempt(
  entry: ActorCommandEntry,
  commands: ReadonlyMap<string, ActorCommandEntry>,
): ActorCommandEntry | null {
  const seen = new Set([entry]);
  let root = entry;
  for (;;) {
    const previous = commands.get(getRetriedId(root) ?? '');
    if (!previous) return root === entry ? null : root;
    if (seen.has(previous)) return null;
    seen.add(previous);
    root = previous;
  }
}

/**
 * Finds the retries of each prompt. `canReplace` decides whether a retry may replace the answer of the first attempt.
 * Others get rows of their own.
 */
export function retryChains(
  ordered: readonly ActorCommandEntry[],
  commands: ReadonlyMap<string, ActorCommandEntry>,
  canReplace: (root: ActorCommandEntry, attempt: ActorCommandEntry) => boolean,
): RetryChains {
  const attemptsByRoot = new Map<string, ActorCommandEntry[]>();
  const folded = new Set<string>();
  for (const entry of ordered) {
    const root = getRetriedId(entry) === undefined ? null : findFirstAttempt(entry, commands);
    if (!root || !canReplace(root, entry)) continue;
    const id = root.command.command_id;
    attemptsByRoot.set(id, [...(attemptsByRoot.get(id) ?? []), entry]);
    folded.add(entry.command.command_id);
  }
  return { attemptsByRoot, folded };
}
