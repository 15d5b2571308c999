/*
 * Sends two POST requests about automatic model choice: one asks whether it is available for the
 * current selection, the other asks for the choice for a prompt. Both carry the same effort
 * policy. The choice request goes through a wrapper that can renew the check of this machine and
 * then send the request a second time; the availability request is sent once.
 */
import type { AutoChoice, RoutingRequest } from '../../conversation/sending/submission-inputs';
import type { ModelSelection } from '../../services/cloud/credentials/model-selection';
import { getCredentialsApi } from '../../services/platform/main-process';
import { ApiResponseError } from '../../services/session/api-error';
import { apiJson, jsonRequest } from '../../services/session/api-fetch';
import type { ClassifierOption } from './auto-route-option';

/** Whether the service can choose models for this account on this computer. */
export interface AutoAvailability {
  available: boolean;
  funding_kind?: string | null;
  eligible_model_ids?: string[];
  classifier_options?: ClassifierOption[] | null;
  /** Why it can't. */
  detail?: string | null;
}

const CHECK_TIMEOUT_MS = 20_000;
const CHOICE_TIMEOUT_MS = 65_000;

const EFFORT_POLICY = { mode: 'auto' };

export const fetchAutoAvailability = (
  current_selection: ModelSelection,
  signal?: AbortSignal,
): Promise<AutoAvailability> =>
  apiJson('/config/model-routing/local-availability', {
    ...jsonRequest('POST', { current_selection, effort_policy: EFFORT_POLICY }),
    timeoutMs: CHECK_TIMEOUT_MS,
    signal,
  });

/**
 * Sends a request. If the service refuses it because the last check of the user's AI subscriptions is too old, repeats
 * the check and then the request.
 */
async function withMachineRecheck<Answer>(call: () => Promise<Answer>): Promise<Answer> {
  // Undefined where the credentials API is absent. The request is still sent then, but an expired
  // check is reported to the caller as an ordinary error.
  const recheck = getCredentialsApi()?.recheckMachine;
  try {
    return await call();
  } catch (error) {
    // A 409 with another code doesn't count, because a new check would not resolve it.
    const hasCheckExpired =
      error instanceof ApiResponseError &&
      error.status === 409 &&
      error.code === 'subscription_check_expired';
    if (!hasCheckExpired || !recheck) throw error;
    await recheck();
    // Runs outside the try block, so a second refusal reaches the caller instead of starting
    // another check.
    return call();
  }
}

/**
 * The body is built inside the callback, so a repeated call creates a new request. The context is
 * spread last, so its keys replace fields of the same name.
 */
export const requestAutoChoice = (
  { conversationId, commandId, content, mimeTypes, context }: RoutingRequest,
  current_selection: ModelSelection,
  classifier: string,
): Promise<AutoChoice & Record<string, unknown>> =>
  withMachineRecheck(() =>
    apiJson('/config/model-routing/local-choice', {
      ...jsonRequest('POST', {
        conversation_id: conversationId,
        command_id: commandId,
        prompt: content,
        current_selection,
        classifier,
        effort_policy: EFFORT_POLICY,
        input_mime_types: mimeTypes,
        ...context,
      }),
      timeoutMs: CHOICE_TIMEOUT_MS,
    }),
  );
