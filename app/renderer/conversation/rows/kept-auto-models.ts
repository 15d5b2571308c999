import {
  isSameModelAndEffort,
  type ModelSelection,
} from '../../services/cloud/credentials/model-selection';
import { autoModelSelectionOf } from '../actor/actor-command';
import type { ActorCommandEntry } from '../actor/actor-state';
import { buildAssistantRow } from './build-assistant-row';
import { epochOf } from './epoch-of';

/**
 * A prompt that waited in line has kept the model of the one before it. Where Auto had chosen that, it has
 * chosen this, too, and no record says so. By the ids of the commands, which are given in their order.
 */
export function keptAutoModels(
  ordered: readonly ActorCommandEntry[],
): ReadonlyMap<string, ModelSelection> {
  const kept = new Map<string, ModelSelection>();
  let before: { entry: ActorCommandEntry; auto: ModelSelection } | null = null;
  for (const entry of ordered) {
    if (entry.deliveredToCommandId) continue;
    const { command } = entry;
    let auto = autoModelSelectionOf(command);
    const { model_selection: model } = command.metadata;
    if (!auto && before && model && isSameModelAndEffort(model, before.auto)) {
      const end = buildAssistantRow(before.entry)?.completedAt ?? 0;
      if ((epochOf(command.created_at) ?? Infinity) < end) {
        auto = model;
        kept.set(command.command_id, model);
      }
    }
    before = auto && { entry, auto };
  }
  return kept;
}
