import { setTimeout as sleep } from 'node:timers/promises';
import { REHEARSAL_MODEL_ID, type TurnError } from '../../runtime-link';
import type { CloudRequests } from '../cloud/cloud-requests';
import type { Credentials } from '../credentials';
import { createChatGptConnection } from './chatgpt-connection';
import type { ChatGptSignIns } from './chatgpt-sign-in';
import { createMissingApiKeyError } from './missing-key-error';
import type { AgentModel, ModelSelection } from './model';
import { fetchProviderModelName } from './model-name';
import { createRetryingModel } from './retrying-model';
import { createModelUnavailableError, describeRetryPause, createTurnError } from './provider-errors';
import { ProviderFailure, toProviderFailure } from './provider-failure';
import { createProviderModel } from './provider-model';
import { isProvider, PROVIDERS } from './providers';
import { createRehearsalModel } from './rehearsal-model';

export interface ChosenModel {
  model: AgentModel;
  /** The built-in model, which follows plain instructions and nothing else. */
  rehearsal: boolean;
  describeFailure(failure: unknown): TurnError;
  describePause(failure: ProviderFailure, milliseconds: number): string;
}

const pause = (milliseconds: number, signal: AbortSignal) =>
  sleep(milliseconds, undefined, { signal });

const rehearsal: ChosenModel = {
  model: createRehearsalModel(pause),
  rehearsal: true,
  describeFailure: () => ({
    code: 'actor_workflow_failed',
    message: 'The response could not be completed. Try again.',
    retryable: true,
  }),
  describePause: () => '',
};

export interface ModelAccess {
  credentials: Credentials;
  chatGptSignIns: ChatGptSignIns;
  requests: CloudRequests;
}

/** Whether the ChatGPT plan that the user has connected pays for this model of OpenAI's. */
function isInPlan(name: string, codex: Record<string, unknown>): boolean {
  const { available_model_ids: ids, model_discovery_status: status } = codex;
  // ChatGPT could not be asked: it will say itself what it does not offer.
  return !Array.isArray(ids) || status === 'failed' || ids.includes(name);
}

/** A turn may work for hours after its key was replaced or removed. */
const currentKey = (credentials: Credentials, provider: string) => () => {
  const apiKey = credentials.current.providerKeys[provider];
  if (!apiKey) throw new ProviderFailure('no-key');
  return apiKey;
};

/** The selected model, or why it cannot be asked. */
export async function chooseModel(
  selection: ModelSelection | null,
  { credentials, chatGptSignIns, requests }: ModelAccess,
  signal: AbortSignal,
): Promise<ChosenModel | TurnError> {
  if (!selection) {
    return createModelUnavailableError('No model is selected for this conversation.');
  }
  const { provider, model_id, effort } = selection;
  if (model_id === REHEARSAL_MODEL_ID) return rehearsal;
  const { providerKeys, machineState, accountId } = credentials.current;
  const apiKey = providerKeys[provider];
  const codex = machineState.codex as Record<string, unknown> | undefined;
  const hasPlan = provider === 'openai' && codex?.subscription_connected === true;
  if (!isProvider(provider) || !(apiKey || hasPlan)) return createMissingApiKeyError(provider, machineState);
  const name = await fetchProviderModelName(requests, model_id, signal);
  if (!name) return createModelUnavailableError(`Vostrel does not know the model “${model_id}”.`);
  const isPaidByPlan = hasPlan && isInPlan(name, codex);
  if (!isPaidByPlan && !apiKey) {
    return createModelUnavailableError(`Your ChatGPT plan does not include the model “${name}”.`);
  }
  const payer = isPaidByPlan
    ? { chatGpt: createChatGptConnection(chatGptSignIns, accountId) }
    : { apiKey: currentKey(credentials, provider) };
  const label = isPaidByPlan ? 'ChatGPT' : PROVIDERS[provider].label;
  return {
    model: createRetryingModel(createProviderModel(provider, { name, effort }, payer), pause),
    rehearsal: false,
    describeFailure: (failure) => createTurnError(toProviderFailure(failure), label, name),
    describePause: (failure, milliseconds) => describeRetryPause(failure, label, milliseconds),
  };
}
