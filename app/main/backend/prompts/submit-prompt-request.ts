/*
 * Turns a prepared prompt submission into the protobuf request for the agent runtime. The intent
 * and prompt context are taken out and converted, while the remaining fields pass through under
 * their own names.
 */
import { SubmitPromptRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import { promptRuntimeContext } from 'vostrel-sidecar-runtime/services/prompt-runtime-context';
import type { PreparedPromptSubmission } from './host-command-service';

/** Rounds a duration to whole milliseconds, as the runtime's protocol requires. */
const roundMilliseconds = (value: number | undefined): number | undefined =>
  value === undefined || !Number.isFinite(value) ? undefined : Math.max(0, Math.round(value));

export function createSubmitPromptRequest({
  intent,
  promptContext,
  ...payload
}: PreparedPromptSubmission): SubmitPromptRequest {
  // The spread comes first so that the rounded durations replace the raw ones: 12.6 becomes 13, -3
  // becomes 0, and NaN becomes undefined.
  return SubmitPromptRequest.fromPartial({
    ...(payload as Partial<SubmitPromptRequest>),
    actorIntentMode: intent?.mode ?? 'send',
    expectedActiveCommandId: intent?.expectedActiveCommandId ?? undefined,
    targetCommandId: intent?.targetCommandId ?? undefined,
    promptRuntimeContext: promptRuntimeContext(promptContext),
    preparationElapsedMs: roundMilliseconds(payload.preparationElapsedMs),
    effectivePreparationElapsedMs: roundMilliseconds(payload.effectivePreparationElapsedMs),
  });
}
