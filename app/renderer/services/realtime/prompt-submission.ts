import type { PromptSubmissionPayload } from '../../../shared/prompt-submission';
import type { AcceptedCommand, PromptIntent } from '../cloud/actors/collaborator-prompt';
import type { ModelSelection } from '../cloud/credentials/model-selection';
import { logStructured } from '../session/structured-log';
import { promptSubmissionError } from './prompt-submission-error';
import { requireRuntimeAdmission } from './runtime-admission';

export interface PromptSubmission {
  message: string;
  modelSelection: ModelSelection;
  attachmentFilenames?: readonly string[];
  contextPills?: readonly unknown[];
  /** The same id again asks for the fate of the first one instead of sending twice. */
  clientMessageId?: string;
  intent?: PromptIntent;
  defaultCodingExecutor?: string | null;
  timing?: {
    actionStartedAt: string;
    preparationElapsedMs: number;
    /** Asked at the last moment. */
    getEffectivePreparationElapsedMs(): number;
  };
  routingExpectedFundingKind?: string;
  routingExpectedCredentialProvider?: string;
  routingClassifier?: string | null;
  routingParentDecisionId?: string | null;
}

const SEND: PromptIntent = { mode: 'send', expectedActiveCommandId: null };

function promptPayload(
  conversationId: string,
  clientMessageId: string,
  prompt: PromptSubmission,
): PromptSubmissionPayload {
  const { timing } = prompt;
  return {
    conversationId,
    message: prompt.message,
    modelSelection: prompt.modelSelection,
    defaultCodingExecutor: prompt.defaultCodingExecutor,
    attachmentFilenames: prompt.attachmentFilenames ?? [],
    contextPills: prompt.contextPills ?? [],
    clientMessageId,
    intent: prompt.intent ?? SEND,
    actionStartedAt: timing?.actionStartedAt,
    preparationElapsedMs: timing?.preparationElapsedMs,
    effectivePreparationElapsedMs: timing?.getEffectivePreparationElapsedMs(),
    routingExpectedFundingKind: prompt.routingExpectedFundingKind,
    routingExpectedCredentialProvider: prompt.routingExpectedCredentialProvider,
    ...(prompt.routingClassifier && { routingClassifier: prompt.routingClassifier }),
    ...(prompt.routingParentDecisionId && {
      routingParentDecisionId: prompt.routingParentDecisionId,
    }),
  };
}

/** Prompts a conversation through the agent runtime of this computer. */
export async function submitPromptToRuntime(
  conversationId: string,
  sessionId: string | null,
  prompt: PromptSubmission,
): Promise<AcceptedCommand> {
  const clientMessageId = prompt.clientMessageId ?? crypto.randomUUID();
  const { provider, model_id } = prompt.modelSelection;
  console.info(
    `[Centrifugo] sendMessage origin_runtime_id=${sessionId} conv=${conversationId}` +
      ` model_selection=${provider}:${model_id}` +
      ` attachments=${prompt.attachmentFilenames?.length ?? 0}` +
      ` pills=${prompt.contextPills?.length ?? 0} cid=${clientMessageId}`,
  );
  try {
    const sidecar = await requireRuntimeAdmission({ allowSubmissionRecovery: true });
    const result = await sidecar.submitPrompt(
      promptPayload(conversationId, clientMessageId, prompt),
    );
    if (result.success !== true) throw promptSubmissionError(result);
    return {
      status: 'accepted',
      command_id: result.commandId ?? clientMessageId,
      actor_sequence: result.actorSequence ?? 0,
      message_id: result.messageId ?? null,
      assistant_message_id: result.assistantMessageId ?? null,
      promotion_applied: result.promotionApplied,
    };
  } catch (thrown) {
    const error = thrown instanceof Error ? thrown : new Error('Prompt submission failed');
    const { code, classification } = error as { code?: unknown; classification?: unknown };
    logStructured(
      '[Centrifugo] Prompt submission failed',
      {
        conversationId,
        commandId: clientMessageId,
        exceptionType: error.name,
        code,
        classification,
      },
      'warn',
    );
    throw error;
  }
}
