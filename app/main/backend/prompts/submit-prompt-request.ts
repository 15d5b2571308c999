import type { SubmitPromptRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import { promptRuntimeContext } from 'vostrel-sidecar-runtime/services/prompt-runtime-context';
import type { PreparedPromptSubmission } from './host-command-service';

/** The runtime counts in whole milliseconds. */
const whole = (value: number | undefined): number | undefined =>
  value === undefined || !Number.isFinite(value) ? undefined : Math.max(0, Math.round(value));

/** The prompt as it goes to the runtime. */
export function submitPromptRequest(payload: PreparedPromptSubmission): SubmitPromptRequest {
  const { intent, promptContext } = payload;
  return {
    conversationId: payload.conversationId,
    message: payload.message,
    modelSelection: { ...payload.modelSelection },
    defaultCodingExecutor: payload.defaultCodingExecutor ?? undefined,
    attachmentFilenames: [...(payload.attachmentFilenames ?? [])],
    contextPills: (payload.contextPills ?? []).map((pill) => ({ ...(pill as object) })),
    promptRuntimeContext: promptRuntimeContext(promptContext),
    clientMessageId: payload.clientMessageId ?? '',
    actorIntentMode: intent?.mode ?? 'send',
    expectedActiveCommandId: intent?.expectedActiveCommandId ?? undefined,
    targetCommandId: intent?.targetCommandId ?? undefined,
    fundingMode: undefined,
    actionStartedAt: payload.actionStartedAt,
    preparationElapsedMs: whole(payload.preparationElapsedMs),
    effectivePreparationElapsedMs: whole(payload.effectivePreparationElapsedMs),
    routingExpectedFundingKind: payload.routingExpectedFundingKind,
    routingExpectedCredentialProvider: payload.routingExpectedCredentialProvider,
    routingClassifier: payload.routingClassifier || undefined,
    routingParentDecisionId: payload.routingParentDecisionId || undefined,
  };
}
