import {
  isSameModelAndEffort,
  type ModelSelection,
} from '../../services/cloud/credentials/model-selection';
import { autoModelSelectionOf } from '../actor/actor-command';
import type { ActorCommandEntry } from '../actor/actor-state';
import { buildAssistantRow } from './build-assistant-row';
import { epochOf } from './epoch-of';

/**
 * Finds models that Auto selected although the command doesn't say so: a prompt that was queued during another turn has
 * inherited that turn's model. Expects the commands in their order, and returns the models by command ID.
 */
export function keptAutoModels(
  ordered: readonly ActorCommandEntry[],
): ReadonlyMap<string, ModelSelection> {
  const inherited = new Map<string, ModelSelection>();
  let previous: { entry: ActorCommandEntry; auto: ModelSelection } | null = null;
  for (const entry of ordered) {
    if (entry.deliveredToCommandId) continue;
    const { command } = entry;
    let auto = autoModelSelectionOf(command);
    const { model_selection: model } = command.metadata;
    if (!auto && previous && model && isSameModelAndEffort(model, previous.auto)) {
      const end = buildAssistantRow(previous.entry)?.completedAt ?? 0;
      if ((epochOf(command.created_at) ?? Infinity) < end) {
        auto = model;
        inherited.set(command.command_id, model);
      }
    }
    previous = auto && { entry, auto };
  }
  return inherited;
}
