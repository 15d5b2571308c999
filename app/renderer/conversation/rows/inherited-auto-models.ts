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
 * Returns the models that queued prompts reuse from the previous turn, by command ID. Only includes models that Auto
 * (the automatic model selection) chose for that turn.
 */
export function getInheritedModelsByCommandId(
  orderedCommands: readonly ActorCommandEntry[],
): ReadonlyMap<string, ModelSelection> {
  const inheritedModels = new Map<string, ModelSelection>();
  let previousTurn: AutoTurn | null = null;
  for (const entry of orderedCommands) {
    // Skips prompts that were added to a running turn, because they have no turn of their own.
    if (entry.deliveredToCommandId) continue;
    let model = autoModelSelectionOf(entry.command);
    if (!model && previousTurn) {
      model = getInheritedModel(entry, previousTurn);
      if (model) inheritedModels.set(entry.command.command_id, model);
    }
    // Remembers the turn only if Auto selected its model. Otherwise, the next prompt would reuse a model that Auto
    // didn't choose.
    previousTurn = model && { entry, model };
  }
  return inheritedModels;
}
