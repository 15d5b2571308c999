import { setTimeout as sleep } from 'node:timers/promises';
import { REHEARSAL_MODEL_ID, type TurnError } from '../../runtime-link';
import type { CloudRequests } from '../cloud/cloud-requests';
import type { Credentials } from '../credentials';
import { chatGptConnection } from './chatgpt-connection';
import type { ChatGptSignIns } from './chatgpt-sign-in';
import { missingKeyError } from './missing-key';
import type { AgentModel, ModelSelection } from './model';
import { readModelName } from './model-name';
import { createPatientModel } from './patient-model';
import { modelUnavailableError, pauseText, turnErrorOf } from './provider-errors';
import { ProviderFailure, readFailure } from './provider-failure';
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
    return modelUnavailableError('No model is selected for this conversation.');
  }
  const { provider, model_id, effort } = selection;
  if (model_id === REHEARSAL_MODEL_ID) return rehearsal;
  const { providerKeys, machineState, accountId } = credentials.current;
  const apiKey = providerKeys[provider];
  const codex = machineState.codex as Record<string, unknown> | undefined;
  const hasPlan = provider === 'openai' && codex?.subscription_connected === true;
  if (!isProvider(provider) || !(apiKey || hasPlan)) return missingKeyError(provider, machineState);
  const name = await readModelName(requests, model_id, signal);
  if (!name) return modelUnavailableError(`Vostrel does not know the model “${model_id}”.`);
  const isPaidByPlan = hasPlan && isInPlan(name, codex);
  if (!isPaidByPlan && !apiKey) {
    return modelUnavailableError(`Your ChatGPT plan does not include the model “${name}”.`);
  }
  const payer = isPaidByPlan
    ? { chatGpt: chatGptConnection(chatGptSignIns, accountId) }
    : { apiKey: currentKey(credentials, provider) };
  const label = isPaidByPlan ? 'ChatGPT' : PROVIDERS[provider].label;
  return {
    model: createPatientModel(createProviderModel(provider, { name, effort }, payer), pause),
    rehearsal: false,
    describeFailure: (failure) => turnErrorOf(readFailure(failure), label, name),
    describePause: (failure, milliseconds) => pauseText(failure, label, milliseconds),
  };
}
