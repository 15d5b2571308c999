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

/** Returns the prompt's model if the prompt was queued during the given turn and has the same model. */
function getInheritedModel({ command }: ActorCommandEntry, turn: AutoTurn): ModelSelection | null {
  const { model_selection: model } = command.metadata;
  if (!model || !isSameModelAndEffort(model, turn.model)) return null;
  const createdAt = parseTimestamp(command.created_at) ?? Infinity;
  const turnEndedAt = buildAssistantRow(turn.entry)?.completedAt ?? 0;
  return createdAt < turnEndedAt ? model : null;
}

/**
 * Finds the prompts that have inherited a model from Auto, because they were queued during a turn for which Auto had
 * selected it. Expects commands in their order, and returns the models by command ID.
 */
export function findAutoModelsOfQueuedPrompts(
  orderedCommands: readonly ActorCommandEntry[],
): ReadonlyMap<string, ModelSelection> {
  const inheritedModels = new Map<string, ModelSelection>();
  let previousTurn: AutoTurn | null = null;
  for (const entry of orderedCommands) {
    if (entry.deliveredToCommandId) continue;
    let model = autoModelSelectionOf(entry.command);
    if (!model && previousTurn) {
      model = getInheritedModel(entry, previousTurn);
      if (model) inheritedModels.set(entry.command.command_id, model);
    }
    previousTurn = model && { entry, model };
  }
  return inheritedModels;
}
