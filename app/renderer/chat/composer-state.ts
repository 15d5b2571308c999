import { sanitizeErrorMessage } from '../services/cloud/errors/sanitize-error-message';

export interface PageFacts {
  /** The last error on this page. */
  pageError: string | null;
  /** The reason why the conversation could not be loaded. */
  loadError: string | null;
  /** The loading error that the user has dismissed. */
  dismissedError: string | null;
  isLoading: boolean;
  /** Whether the chat's messages still have to be loaded. */
  isUnread: boolean;
  /** Whether a turn is running or being prepared. */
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

/** Determines what the page shows: the state of the turn, errors, and the start screen of an empty chat. */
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
