/*
 * Submits a chat command to the agent runtime and converts the receipt to the snake-case form that
 * callers get. Admission to the runtime comes first, then the payload is built and sent. A failed
 * admission, a failed call and a refusal all end in the same `catch`, which logs the failure and
 * throws it on.
 */
import { restorePromptPropertyNames } from '../../../../base/common/prompt-metadata';
import type { PromptSubmissionPayload } from '../../../shared/prompt-submission';
import type { ActorCommand } from '../cloud/actors/actor-records';
import { type AcceptedCommand, getCommandAgeMs } from '../cloud/actors/collaborator-prompt';
import { logStructured } from '../session/structured-log';
import { promptSubmissionError } from './prompt-submission-error';
import { requireRuntimeAdmission } from './runtime-admission';

/**
 * The metadata is spread first, so that the command's own fields win over metadata entries with
 * the same names.
 */
const createPayload = (command: ActorCommand): PromptSubmissionPayload => ({
  ...restorePromptPropertyNames(command.metadata),
  conversationId: command.conversation_id,
  clientMessageId: command.command_id,
  message: command.content,
  intent: {
    mode: command.kind,
    expectedActiveCommandId: command.expected_active_command_id,
    targetCommandId: command.target_command_id,
  },
  actionStartedAt: command.created_at,
  effectivePreparationElapsedMs: getCommandAgeMs(command),
});

/** Sends a prompt to a chat through this computer's agent runtime. */
export async function submitCommandToAgentRuntime(
  command: ActorCommand,
  sessionId: string | null,
): Promise<AcceptedCommand> {
  const { command_id: commandId, conversation_id: conversationId, metadata } = command;
  const { provider, model_id } = metadata.model_selection ?? {};
  console.info(
    `[Centrifugo] sendMessage origin_runtime_id=${sessionId} conv=${conversationId}` +
      ` model_selection=${provider}:${model_id}` +
      ` attachments=${metadata.attachment_filenames?.length ?? 0}` +
      ` pills=${metadata.context_pills?.length ?? 0} cid=${commandId}`,
  );
  try {
    const sidecar = await requireRuntimeAdmission({ allowSubmissionRecovery: true });
    // The payload is built only after admission, so the command's age is taken at that point and
    // not when the function was called.
    const result = await sidecar.submitPrompt(createPayload(command));
    if (result.success !== true) throw promptSubmissionError(result);
    return {
      status: 'accepted',
      command_id: result.commandId ?? commandId,
      actor_sequence: result.actorSequence ?? 0,
      message_id: result.messageId ?? null,
      assistant_message_id: result.assistantMessageId ?? null,
      promotion_applied: result.promotionApplied,
    };
  } catch (thrown) {
    // Callers can rely on getting an `Error`. An existing one is passed on as the same object,
    // with any extra properties such as `retryable`.
    const error = thrown instanceof Error ? thrown : new Error('Prompt submission failed');
    const { code, classification } = error as { code?: unknown; classification?: unknown };
    logStructured(
      '[Centrifugo] Prompt submission failed',
      { conversationId, commandId, exceptionType: error.name, code, classification },
      'warn',
    );
    throw error;
  }
}
