import { isTerminalCommandState } from '../conversation/actor/actor-command';
import type { ActorCommandEntry } from '../conversation/actor/actor-state';

export interface FinishedCommand {
  entry: ActorCommandEntry;
  /** It was still running when the page first saw it. */
  hasRunHere: boolean;
}

/** Tells once of each command of a conversation that it has ended. */
export class FinishedCommands {
  readonly #running = new Set<string>();
  readonly #told = new Set<string>();

  take(commands: Iterable<ActorCommandEntry>): FinishedCommand[] {
    const finished: FinishedCommand[] = [];
    for (const entry of commands) {
      const id = entry.command.command_id;
      if (!isTerminalCommandState(entry.state)) this.#running.add(id);
      else if (!this.#told.has(id)) {
        this.#told.add(id);
        finished.push({ entry, hasRunHere: this.#running.has(id) });
      }
    }
    return finished;
  }
}
