import { isTerminalCommandState } from '../conversation/actor/actor-command';
import type { ActorCommandEntry } from '../conversation/actor/actor-state';

export interface FinishedCommand {
  entry: ActorCommandEntry;
  /** Whether this window has shown the command as running since the chat was opened. */
  hasRunHere: boolean;
}

const earliest = (commands: readonly ActorCommandEntry[]) =>
  Math.min(...commands.map(({ actorSequence }) => actorSequence ?? Number.POSITIVE_INFINITY));

/** Finds commands that have finished since the last call. */
export class FinishedCommands {
  readonly #running = new Set<string>();
  readonly #told = new Set<string>();
  /**
   * The position of the oldest command that was loaded when the chat was opened. Commands before this position are
   * older history, so they aren't reported as finished.
   */
  #first = Number.POSITIVE_INFINITY;

  take(commands: Iterable<ActorCommandEntry>): FinishedCommand[] {
    const finished: FinishedCommand[] = [];
    const knownCommands = [...commands];
    if (this.#first === Number.POSITIVE_INFINITY) this.#first = earliest(knownCommands);
    for (const entry of knownCommands) {
      const id = entry.command.command_id;
      const hasRunHere = this.#running.has(id);
      const isHistory = entry.actorSequence !== null && entry.actorSequence < this.#first;
      if (!isTerminalCommandState(entry.state)) this.#running.add(id);
      else if (!this.#told.has(id) && (hasRunHere || !isHistory)) {
        this.#told.add(id);
        finished.push({ entry, hasRunHere });
      }
    }
    return finished;
  }
}
