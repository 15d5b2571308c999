import type { ActorCommandEntry } from '../actor/actor-state';

/** A prompt that was sent again shows once, with what became of its last attempt. */
export interface RetryChains {
  attemptsByRoot: ReadonlyMap<string, ActorCommandEntry[]>;
  /** The attempts, which show in their root's place. */
  folded: ReadonlySet<string>;
}

const retriedBy = ({ command }: ActorCommandEntry) => command.metadata.retry_of_command_id;

/** The first prompt of a chain; null for one that retries nothing here, or itself in the end. */
function rootOf(
  entry: ActorCommandEntry,
  commands: ReadonlyMap<string, ActorCommandEntry>,
): ActorCommandEntry | null {
  const seen = new Set([entry]);
  let root = entry;
  for (;;) {
    const previous = commands.get(retriedBy(root) ?? '');
    if (!previous) return root === entry ? null : root;
    if (seen.has(previous)) return null;
    seen.add(previous);
    root = previous;
  }
}

/** `canLead` says whether an attempt has a place to show in; others stand for themselves. */
export function retryChains(
  ordered: readonly ActorCommandEntry[],
  commands: ReadonlyMap<string, ActorCommandEntry>,
  canLead: (root: ActorCommandEntry, attempt: ActorCommandEntry) => boolean,
): RetryChains {
  const attemptsByRoot = new Map<string, ActorCommandEntry[]>();
  const folded = new Set<string>();
  for (const entry of ordered) {
    const root = retriedBy(entry) === undefined ? null : rootOf(entry, commands);
    if (!root || !canLead(root, entry)) continue;
    const id = root.command.command_id;
    attemptsByRoot.set(id, [...(attemptsByRoot.get(id) ?? []), entry]);
    folded.add(entry.command.command_id);
  }
  return { attemptsByRoot, folded };
}
