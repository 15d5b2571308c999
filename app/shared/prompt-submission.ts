import type { ModelSelection } from './model-selection';

/** A prompt that the window sends. If a prompt with the same ids arrives again, it is a retry and not a new prompt. */
export interface PromptSubmissionPayload {
  conversationId: string;
  message: string;
  modelSelection?: ModelSelection | null;
  /** "codex" or "claude". */
  defaultCodingExecutor?: string | null;
  /** Ids of uploaded files. */
  attachmentFilenames?: readonly string[];
  /** Other attached context, such as selected text, answers or annotations of pages. */
  contextPills?: readonly unknown[];
  clientMessageId: string;
  intent?: {
    /**
     * One of "send", "interrupt" and "promote_interrupt". The last one interrupts the agent with a message that is
     * already queued.
     */
    mode: string;
    expectedActiveCommandId?: string | null;
    targetCommandId?: string | null;
  };
  routingExpectedFundingKind?: string;
  routingExpectedCredentialProvider?: string;
  routingClassifier?: string;
  routingParentDecisionId?: string;
  /** The command id of the earlier prompt, if the user retries one. */
  retryOfCommandId?: string;
  /** When the user sent the prompt, in ISO 8601. */
  actionStartedAt?: string;
  preparationElapsedMs?: number;
  effectivePreparationElapsedMs?: number;
}

/** The confirmation that the agent runtime has accepted a prompt. */
export interface PromptSubmissionReceipt {
  status: string;
  commandId?: string;
  actorSequence?: number;
  messageId?: string;
  assistantMessageId?: string;
  promotionApplied?: boolean;
}

export type PromptSubmissionResult =
  | ({ success: true } & PromptSubmissionReceipt)
  | {
      success: false;
      /** A message for the user. */
      error: string;
      code: string;
      retryable: boolean;
      classification: 'transient_retryable' | 'submission_ambiguous' | 'terminal_actionable';
      /** Whether it is certain that the prompt was not accepted. */
      admissionRejected: boolean;
    };
