import {
  hasCredentialsForModel,
  isSimulatedAiModel,
  isSimulatedAiUsedAsFallback,
  type ModelSelection,
  type ProviderAvailability,
} from '../services/cloud/credentials/model-selection';

interface RepeatPromptConditions {
  selection: ModelSelection;
  providers: ProviderAvailability;
  /** Whether the cloud service chooses the model. */
  isAuto: boolean;
  prompt: string | null;
  isTurnActive: boolean;
}

/** Returns whether the last prompt was answered by the rehearsal model, which only simulates an AI. */
export const wasPromptAnsweredBySimulatedAi = ({
  selection,
  providers,
  prompt,
}: RepeatPromptConditions): boolean =>
  prompt !== null && isSimulatedAiUsedAsFallback(selection, providers);

/** Returns whether the last prompt can be repeated, because an AI is now available that could answer it. */
export const canRepeatPrompt = (conditions: RepeatPromptConditions): boolean => {
  const { selection, providers, isAuto, prompt, isTurnActive } = conditions;
  if (prompt === null || isTurnActive) return false;
  return (
    isAuto ||
    (!isSimulatedAiModel(selection, providers) && hasCredentialsForModel(selection, providers))
  );
};
