import { setTimeout as sleep } from 'node:timers/promises';
import { REHEARSAL_MODEL_ID, type TurnError } from '../../runtime-link';
import type { CloudRequests } from '../cloud/cloud-requests';
import type { Credentials } from '../credentials';
import type { AgentModel, ModelSelection } from './model';
import { readModelName } from './model-name';
import { missingKeyError, modelUnavailableError, turnErrorOf } from './provider-errors';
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

export interface ModelAccess {
  credentials: Credentials;
  requests: CloudRequests;
}

/** The selected model where there is a key for it; without any key the built-in one. */
export async function chooseModel(
  selection: ModelSelection | null,
  { credentials, requests }: ModelAccess,
  signal: AbortSignal,
): Promise<ChosenModel | TurnError> {
  const keys = credentials.current.providerKeys;
  if (!Object.keys(keys).some((name) => isProvider(name) && keys[name])) return rehearsal;
  if (!selection) {
    return modelUnavailableError('No model is selected for this conversation.');
  }
  const { provider, model_id, effort } = selection;
  if (model_id === REHEARSAL_MODEL_ID) return rehearsal;
  if (!isProvider(provider)) return missingKeyError(provider);
  const { label } = PROVIDERS[provider];
  const key = keys[provider];
  if (!key) return missingKeyError(label);
  const name = await readModelName(requests, model_id, signal);
  if (!name) return modelUnavailableError(`Vostrel does not know the model “${model_id}”.`);
  return {
    model: createProviderModel(provider, { name, effort }, key),
    rehearsal: false,
    describeFailure: (failure) => turnErrorOf(failure, label, name),
  };
}
