import {
  isModelUsable,
  isRehearsal,
  isStandIn,
  type ModelSelection,
  type ProviderAvailability,
} from '../services/cloud/credentials/model-selection';

interface RepeatFacts {
  selection: ModelSelection;
  /** Those of the user's own. */
  providers: ProviderAvailability;
  /** The service chooses the model. */
  isAuto: boolean;
  prompt: string | null;
  isTurnActive: boolean;
}

/** Whether the last prompt was meant for an agent, while there was no AI to be one. */
export const isUnheard = ({ selection, providers, prompt }: RepeatFacts): boolean =>
  prompt !== null && isStandIn(selection, providers);

/** Whether an AI would answer the same now. */
export const canBeHeard = (facts: RepeatFacts): boolean => {
  const { selection, providers, isAuto, prompt, isTurnActive } = facts;
  if (prompt === null || isTurnActive) return false;
  return (
    isAuto || (!isRehearsal(selection, providers) && isModelUsable(selection, providers, true))
  );
};
