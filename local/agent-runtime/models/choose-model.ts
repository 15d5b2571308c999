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
  /** Whether this is the built-in rehearsal model, which only follows simple instructions. */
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

/** Returns whether the user's ChatGPT plan includes a model. */
function isInPlan(name: string, codex: Record<string, unknown>): boolean {
  const { available_model_ids: ids, model_discovery_status: status } = codex;
  // If the plan's list of models is unknown, treats the model as included. ChatGPT itself refuses models that aren't.
  return !Array.isArray(ids) || status === 'failed' || ids.includes(name);
}

/** Returns a function that reads the current API key, because the user may replace or remove it during a long turn. */
const currentKey = (credentials: Credentials, provider: string) => () => {
  const apiKey = credentials.current.providerKeys[provider];
  if (!apiKey) throw new ProviderFailure('no-key');
  return apiKey;
};

/** Returns the selected model, or an error that says why it isn't available. */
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
