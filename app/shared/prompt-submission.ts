import type { ModelSelection } from './model-selection';

/** A prompt as the window hands it over; with the same ids again, it is the same prompt. */
export interface PromptSubmissionPayload {
  conversationId: string;
  message: string;
  modelSelection?: ModelSelection | null;
  /** "codex" or "claude". */
  defaultCodingExecutor?: string | null;
  /** Ids of uploaded files. */
  attachmentFilenames?: readonly string[];
  /** What else is attached: selected text, answers, annotations of pages. */
  contextPills?: readonly unknown[];
  clientMessageId: string;
  intent?: {
    /** "send", "interrupt", or "promote_interrupt" for a message that waits in the queue. */
    mode: string;
    expectedActiveCommandId?: string | null;
    targetCommandId?: string | null;
  };
  /** What the automatic choice of a model has answered. */
  routingExpectedFundingKind?: string;
  routingExpectedCredentialProvider?: string;
  routingClassifier?: string;
  routingParentDecisionId?: string;
  /** The prompt whose turn is asked for again. */
  retryOfCommandId?: string;
  /** When the user acted, as an ISO text, and the milliseconds since. */
  actionStartedAt?: string;
  preparationElapsedMs?: number;
  effectivePreparationElapsedMs?: number;
}

/** The runtime has taken the prompt. */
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
      /** A sentence for the user. */
      error: string;
      code: string;
      retryable: boolean;
      classification: 'transient_retryable' | 'submission_ambiguous' | 'terminal_actionable';
      /** The prompt certainly never reached the runtime. */
      admissionRejected: boolean;
    };
