import { SubmitPromptRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import { promptRuntimeContext } from 'vostrel-sidecar-runtime/services/prompt-runtime-context';
import type { PreparedPromptSubmission } from './host-command-service';

/** The runtime counts in whole milliseconds. */
const whole = (value: number | undefined): number | undefined =>
  value === undefined || !Number.isFinite(value) ? undefined : Math.max(0, Math.round(value));

/** The prompt as it goes to the runtime: all but these fields have the same names there. */
export function submitPromptRequest({
  intent,
  promptContext,
  ...payload
}: PreparedPromptSubmission): SubmitPromptRequest {
  return SubmitPromptRequest.fromPartial({
    ...(payload as Partial<SubmitPromptRequest>),
    actorIntentMode: intent?.mode ?? 'send',
    expectedActiveCommandId: intent?.expectedActiveCommandId ?? undefined,
    targetCommandId: intent?.targetCommandId ?? undefined,
    promptRuntimeContext: promptRuntimeContext(promptContext),
    preparationElapsedMs: whole(payload.preparationElapsedMs),
    effectivePreparationElapsedMs: whole(payload.effectivePreparationElapsedMs),
  });
}
