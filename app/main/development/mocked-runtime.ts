/*
 * Answers the window's IPC calls with predictable data in place of an agent runtime, if the switch
 * for it is on. The handlers record validations and prompts on `globalThis`, where code in the
 * same process can read them. Setup also stores a function there that announces the runtime as
 * ready; the exported notifier calls it, and does nothing if setup hasn't stored one. Each setup
 * starts new validation counts but keeps the recorded prompts.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { Environment } from '../../../base/common/setting-names';
import {
  type BackendStatus,
  backendChannels,
  sidecarChannels,
} from '../../shared/channels/backend';
import {
  credentialChannels,
  type ProviderValidation,
  type ValidationStatus,
} from '../../shared/channels/credentials';
import { sessionChannels } from '../../shared/channels/session';
import type { ServiceRecord } from '../../shared/ipc-result';
import type { DesktopShell } from '../../shell';
import { sendToRenderer, type WindowGetter } from '../window/send-to-renderer';
import { isMockedE2eRuntimeIpcEnabled } from './switches';

const DEFAULT_RUNTIME_ID = 'mocked-runtime';
const REVIEW_PAUSE_MS = 500;
/**
 * A fixed time keeps validation results identical between runs.
 */
const CHECKED_AT = '2026-08-25T00:00:00.000Z';

/** Global variables for automated tests, which use them to read the recorded calls and to trigger events. */
interface DriverHooks {
  /**
   * Counts validations by key, including those that end in an error.
   */
  __VOSTREL_E2E_PROVIDER_VALIDATION_CALLS__?: Record<string, number>;
  __VOSTREL_E2E_EMIT_RUNTIME_READY__?: () => void;
  /**
   * Stays undefined until the first prompt is submitted.
   */
  __VOSTREL_E2E_RUNTIME_REQUESTS__?: ServiceRecord[];
}
const hooks = globalThis as DriverHooks;

/** Returns the status that the window receives while the agent runtime is simulated. */
export function mockedE2eRuntimeStatus(env: Environment = process.env): BackendStatus {
  // If the variable for the ready time is unset or empty, the time is the start of the Unix epoch,
  // so the status doesn't depend on the clock.
  return {
    ready: true,
    mode: 'sidecar',
    runtimeConnected: true,
    runtimePromptSubmissionAvailable: false,
    runtimeReconnecting: false,
    sessionActive: true,
    sidecarStatus: 'ready',
    runtimePhase: 'ready',
    runtimeAttempt: 0,
    runtimeError: null,
    runtimeRetryable: false,
    runtimeReasonCode: null,
    runtimeNextRetryAt: null,
    runtimeLastReadyAt: env.VOSTREL_E2E_MOCK_RUNTIME_READY_AT || new Date(0).toISOString(),
    hostActionsAvailable: false,
    hostActionsState: 'idle',
    hostActionsError: null,
    hostActionsNextRetryAt: null,
    missingLink: null,
  };
}

/** Returns a fixed validation result that depends on words in the key, such as "timeout" or "rejected". */
function cannedValidation(provider: string, apiKey: string): ProviderValidation {
  // `is_valid` is derived from the status, so the two can't contradict each other; 'unverified'
  // counts as not valid.
  const answer = (status: ValidationStatus, message: string, label: string | null = null) => ({
    provider,
    status,
    is_valid: status === 'valid',
    message,
    redacted_label: label,
    checked_at: CHECKED_AT,
  });
  // The order of the checks decides for keys with several of the words: `timeout-rejected` is
  // 'unverified', not 'invalid'.
  if (apiKey.includes('timeout')) {
    return answer(
      'unverified',
      'Timed out while contacting the provider to validate this key. Please try again.',
    );
  }
  // Makes the call itself fail, whereas the other cases return a result.
  if (apiKey.includes('offline')) throw new Error('Injected validation outage');
  if (apiKey.includes('rejected')) {
    return answer('invalid', `${provider === 'openai' ? 'OpenAI' : 'Provider'} rejected this key.`);
  }
  return answer('valid', 'Key is valid', 'review-…-key');
}

/** Tells the window that the simulated agent runtime is ready. */
export const notifyWindowThatMockedRuntimeIsReady = () =>
  hooks.__VOSTREL_E2E_EMIT_RUNTIME_READY__?.();

/** Registers handlers that simulate the agent runtime, so that the interface can be tested without one. */
export function setupMockedE2eRuntimeIpc(
  channels: DesktopShell['channels'],
  getMainWindow: WindowGetter,
  env: Environment = process.env,
): void {
  if (!isMockedE2eRuntimeIpcEnabled(env)) return;
  // Created once, so the status handler and the ready event deliver the same values.
  const status = mockedE2eRuntimeStatus(env);
  // An object without a prototype has no inherited entries, so a key such as `constructor` also
  // starts at zero.
  const validations: Record<string, number> = Object.create(null);
  hooks.__VOSTREL_E2E_PROVIDER_VALIDATION_CALLS__ = validations;
  // Looks up the window at the time of the event, not at setup, and sends the availability before
  // the ready message.
  hooks.__VOSTREL_E2E_EMIT_RUNTIME_READY__ = () => {
    sendToRenderer(getMainWindow(), backendChannels.onRuntimeAvailability, status);
    sendToRenderer(getMainWindow(), backendChannels.onReady);
  };

  channels.handle(backendChannels.getStatus, () => status);
  channels.handle(sessionChannels.getId, () => ({
    success: true as const,
    sessionId: env.VOSTREL_E2E_MOCK_RUNTIME_ID || DEFAULT_RUNTIME_ID,
  }));
  channels.handle(
    credentialChannels.validateProvider,
    async (_sender, { provider = 'openai', apiKey = '' }) => {
      // Counts before the pause and before the validation can throw, so a key with "offline" is
      // counted as well.
      validations[apiKey] = (validations[apiKey] ?? 0) + 1;
      if (env.VOSTREL_E2E_REVIEW_VIDEO === '1') await pause(REVIEW_PAUSE_MS);
      return cannedValidation(provider, apiKey);
    },
  );
  channels.handle(sidecarChannels.submitPrompt, (_sender, payload) => {
    // Read anew for each prompt, so numbering restarts at 1 if a test removes or empties the list.
    hooks.__VOSTREL_E2E_RUNTIME_REQUESTS__ ??= [];
    const requests = hooks.__VOSTREL_E2E_RUNTIME_REQUESTS__;
    const number = requests.length + 1;
    // An ID from the window takes precedence. If the second prompt brings the ID `abc`,
    // `commandId` is `abc` and `messageId` is `user:abc`, but `actorSequence` is still 2.
    const clientMessageId = String(payload.clientMessageId ?? `mocked-e2e-client-${number}`);
    requests.push({ ...payload, clientMessageId });
    return {
      success: true as const,
      status: 'accepted',
      commandId: clientMessageId,
      actorSequence: number,
      messageId: `user:${clientMessageId}`,
      assistantMessageId: `assistant:${clientMessageId}`,
    };
  });
}
