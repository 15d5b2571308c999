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
  let before: { auto: ModelSelection | null; end: number } | null = null;
  for (const entry of ordered) {
    if (entry.deliveredToCommandId) continue;
    const { command } = entry;
    let auto = autoModelSelectionOf(command);
    const { model_selection: model } = command.metadata;
    const hasWaited = before !== null && (epochOf(command.created_at) ?? Infinity) < before.end;
    if (!auto && model && hasWaited && before?.auto && isSameModelAndEffort(model, before.auto)) {
      auto = model;
      kept.set(command.command_id, model);
    }
    before = { auto, end: buildAssistantRow(entry)?.completedAt ?? 0 };
  }
  return kept;
}
