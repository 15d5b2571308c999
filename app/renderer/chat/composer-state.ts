import { sanitizeErrorMessage } from '../services/cloud/errors/sanitize-error-message';

export interface PageFacts {
  /** What went wrong here last. */
  pageError: string | null;
  /** Why the conversation could not be loaded. */
  loadError: string | null;
  /** The reason that the user has read already. */
  dismissedError: string | null;
  isLoading: boolean;
  /** Nobody knows yet whether there are messages. */
  isUnread: boolean;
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
  showChatLanding: boolean;
  showNoApiKeys: boolean;
}

/** What the page shows of the turn and its troubles, and what stands in an empty chat. */
export function deriveComposerState(facts: PageFacts): ComposerState {
  const { isActorActive, isActorStopping, isLoading } = facts;
  const loadError = facts.loadError === facts.dismissedError ? null : facts.loadError;
  const isEmpty = facts.rowCount === 0 && !isLoading && !facts.isUnread && facts.areModelsKnown;
  return {
    isThinking: isActorActive && !isActorStopping,
    showStopButton: isActorActive,
    isStopping: isActorStopping,
    visibleError: sanitizeErrorMessage(facts.pageError ?? loadError),
    showChatLanding: isEmpty && facts.hasUsableModel,
    showNoApiKeys: isEmpty && !facts.hasUsableModel,
  };
}
