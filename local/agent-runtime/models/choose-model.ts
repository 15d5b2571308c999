import { setTimeout as sleep } from 'node:timers/promises';
import type { TurnError } from '../../runtime-link';
import type { AgentModel, ModelSelection } from './model';
import { missingKeyError, turnErrorOf } from './provider-errors';
import { createProviderModel } from './provider-model';
import { isProvider, PROVIDERS } from './providers';
import { createRehearsalModel } from './rehearsal-model';

export interface ChosenModel {
  model: AgentModel;
  /** Whether a provider answers, which costs money. */
  rehearsal: boolean;
  describeFailure(failure: unknown): TurnError;
}

const rehearsal: ChosenModel = {
  model: createRehearsalModel((milliseconds, signal) => sleep(milliseconds, undefined, { signal })),
  rehearsal: true,
  describeFailure: () => ({
    code: 'actor_workflow_failed',
    message: 'The response could not be completed. Try again.',
    retryable: true,
  }),
};

/** The selected model where there is a key for it; without any key the built-in one. */
export function chooseModel(
  selection: ModelSelection | null,
  keys: Record<string, string>,
): ChosenModel | TurnError {
  if (!Object.keys(keys).some((name) => isProvider(name) && keys[name])) return rehearsal;
  if (!selection) {
    return {
      code: 'provider_model_unavailable',
      message: 'No model is selected for this conversation. Choose one and send again.',
      retryable: false,
    };
  }
  const { provider, model_id } = selection;
  if (!isProvider(provider)) return missingKeyError(provider);
  const { label } = PROVIDERS[provider];
  const key = keys[provider];
  if (!key) return missingKeyError(label);
  return {
    model: createProviderModel(provider, selection, key),
    rehearsal: false,
    describeFailure: (failure) => turnErrorOf(failure, label, model_id),
  };
}
