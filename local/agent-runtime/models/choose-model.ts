import { setTimeout as sleep } from 'node:timers/promises';
import { REHEARSAL_MODEL_ID, type TurnError } from '../../runtime-link';
import type { CloudRequests } from '../cloud/cloud-requests';
import type { Credentials } from '../credentials';
import { createChatGptConnection } from './chatgpt-connection';
import type { ChatGptSignIns } from './chatgpt-sign-in';
import { createMissingApiKeyError } from './missing-key-error';
import type { AgentModel, ModelSelection } from './model';
import { fetchProviderModelName } from './model-name';
import {
  createModelUnavailableError,
  createTurnError,
  describeRetryPause,
} from './provider-errors';
import { ProviderFailure, toProviderFailure } from './provider-failure';
import { createProviderModel } from './provider-model';
import { isProviderName, PROVIDERS } from './providers';
import { createRuleBasedModel } from './rehearsal-model';
import { createRetryingModel } from './retrying-model';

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
  model: createRuleBasedModel(pause),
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
  // If it is unknown which models the plan includes, tries the model anyway. If the plan doesn't include it, ChatGPT
  // refuses the request.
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
  if (!selection) return createModelUnavailableError('No model is selected for this chat.');
  const { provider, model_id, effort } = selection;
  if (model_id === REHEARSAL_MODEL_ID) return rehearsal;

  const { providerKeys, machineState, accountId } = credentials.current;
  const hasKey = Boolean(providerKeys[provider]);
  const codex = machineState.codex as Record<string, unknown> | undefined;
  const hasPlan = provider === 'openai' && codex?.subscription_connected === true;
  if (!isProviderName(provider) || (!hasKey && !hasPlan)) {
    return createMissingApiKeyError(provider, machineState);
  }

  const name = await fetchProviderModelName(requests, model_id, signal);
  if (!name) {
    return createModelUnavailableError(`Vostrel does not support the model “${model_id}”.`);
  }
  const isPaidByPlan = hasPlan && isInPlan(name, codex);
  if (!isPaidByPlan && !hasKey) {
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
