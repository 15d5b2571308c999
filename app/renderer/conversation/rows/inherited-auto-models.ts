import {
  isSameModelAndEffort,
  type ModelSelection,
} from '../../services/cloud/credentials/model-selection';
import { autoModelSelectionOf } from '../actor/actor-command';
import type { ActorCommandEntry } from '../actor/actor-state';
import { buildAssistantRow } from './build-assistant-row';
import { parseTimestamp } from './parse-timestamp';

interface AutoTurn {
  entry: ActorCommandEntry;
  /** The model that Auto has selected for the turn. */
  model: ModelSelection;
}

function getInheritedModel({ command }: ActorCommandEntry, turn: AutoTurn): ModelSelection | null {
  const { model_selection: model } = command.metadata;
  if (!model || !isSameModelAndEffort(model, turn.model)) return null;
  const createdAt = parseTimestamp(command.created_at) ?? Infinity;
  const turnEndedAt = buildAssistantRow(turn.entry)?.completedAt ?? 0;
  return createdAt < turnEndedAt ? model : null;
}

/**
 * Finds queued prompts that use the previous turn's model, which Auto (the automatic model selection) had chosen.
 * Returns the models by command ID.
 */
export function findModelsInheritedFromPreviousTurn(
  orderedCommands: readonly ActorCommandEntry[],
): ReadonlyMap<string, ModelSelection> {
  const inheritedModels = new Map<string, ModelSelection>();
  let previousTurn: AutoTurn | null = null;
  for (const entry of orderedCommands) {
    // This prompt was added to a running turn, so it has no turn of its own.
    if (entry.deliveredToCommandId) continue;
    let model = autoModelSelectionOf(entry.command);
    if (!model && previousTurn) {
      model = getInheritedModel(entry, previousTurn);
      if (model) inheritedModels.set(entry.command.command_id, model);
    }
    // Null if Auto didn't select this turn's model, so that the next prompt can't inherit it.
    previousTurn = model && { entry, model };
  }
  return inheritedModels;
}
