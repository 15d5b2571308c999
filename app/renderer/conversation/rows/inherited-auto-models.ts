import {
  isSameModelAndEffort,
  type ModelSelection,
} from '../../services/cloud/credentials/model-selection';
import { autoModelSelectionOf } from '../actor/actor-command';
import type { ActorCommandEntry } from '../actor/actor-state';
import { buildAssistantRow } from './build-assistant-row';
import { parseTimestamp } from './parse-timestamp';

/**
 * Finds prompts that have inherited their model from an earlier turn for which Auto selected it. This happens to
 * prompts that are queued during a turn. Expects commands in their order, and returns models by command ID.
 */
export function findInheritedAutoModels(
  orderedCommands: readonly ActorCommandEntry[],
): ReadonlyMap<string, ModelSelection> {
  const inherited = new Map<string, ModelSelection>();
  let previous: { entry: ActorCommandEntry; auto: ModelSelection } | null = null;
  for (const entry of orderedCommands) {
    if (entry.deliveredToCommandId) continue;
    const { command } = entry;
    let auto = autoModelSelectionOf(command);
    const { model_selection: model } = command.metadata;
    if (!auto && previous && model && isSameModelAndEffort(model, previous.auto)) {
      const end = buildAssistantRow(previous.entry)?.completedAt ?? 0;
      if ((parseTimestamp(command.created_at) ?? Infinity) < end) {
        auto = model;
        inherited.set(command.command_id, model);
      }
    }
    previous = auto && { entry, auto };
  }
  return inherited;
}
