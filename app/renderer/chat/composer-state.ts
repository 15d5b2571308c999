import type { LocalRuntimeReadiness } from '../conversation/runtime/local-runtime-readiness';
import { sanitizeErrorMessage } from '../services/cloud/errors/sanitize-error-message';

export interface ComposerFacts {
  /** What went wrong here last. */
  pageError: string | null;
  /** Why the conversation could not be loaded. */
  loadError: string | null;
  /** The reason that the user has read already. */
  dismissedError: string | null;
  isLoading: boolean;
  /** Nobody knows yet whether there are messages. */
  isUnread: boolean;
  hasPermissionPrompt: boolean;
  runtime: Pick<LocalRuntimeReadiness, 'isAvailable' | 'composerMessage' | 'tone'>;
  /** A turn runs or is being prepared. */
  isActorActive: boolean;
  isActorStopping: boolean;
  rowCount: number;
  areModelsKnown: boolean;
  hasUsableModel: boolean;
}

export interface ComposerState {
  isThinking: boolean;
  showStopButton: boolean;
  isStopping: boolean;
  visibleError: string | null;
  isTextDisabled: boolean;
  isSendBlocked: boolean;
  localReadiness: (Pick<LocalRuntimeReadiness, 'tone'> & { message: string }) | null;
  showChatLanding: boolean;
  showNoApiKeys: boolean;
}

/** What the composer can do, and what stands in an empty chat. */
export function deriveComposerState(facts: ComposerFacts): ComposerState {
  const { isActorActive, isActorStopping, isLoading, runtime } = facts;
  const loadError = facts.loadError === facts.dismissedError ? null : facts.loadError;
  const isTextDisabled = isLoading || facts.hasPermissionPrompt;
  const isEmpty = facts.rowCount === 0 && !isLoading && !facts.isUnread && facts.areModelsKnown;
  const { composerMessage: message, tone } = runtime;
  return {
    isThinking: isActorActive && !isActorStopping,
    showStopButton: isActorActive,
    isStopping: isActorStopping,
    visibleError: sanitizeErrorMessage(facts.pageError ?? loadError),
    isTextDisabled,
    isSendBlocked: isTextDisabled || !runtime.isAvailable,
    localReadiness: message === null ? null : { message, tone },
    showChatLanding: isEmpty && facts.hasUsableModel,
    showNoApiKeys: isEmpty && !facts.hasUsableModel,
  };
}
