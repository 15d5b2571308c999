import { addToPromptHistory, getPromptHistory } from '../conversation/sending/sent-texts';

const NOT_BROWSING = -1;

export interface InputHistory {
  isBrowsing(): boolean;
  /** Returns the next older prompt, or null if there is none. */
  older(draft: string): string | null;
  /** Returns the next newer prompt. After the newest one, returns the user's unsent draft. */
  newer(): string | null;
  sent(scopeKey: string, text: string): void;
}

/** Creates a history in which the user can browse earlier prompts before returning to the current draft. */
export function createPromptHistory(): InputHistory {
  let entries: string[] = [];
  let index = NOT_BROWSING;
  let savedDraft = '';
  return {
    isBrowsing: () => index !== NOT_BROWSING,
    older(draft) {
      if (index === NOT_BROWSING) {
        entries = getPromptHistory();
        savedDraft = draft;
      }
      const currentIndex = index === NOT_BROWSING ? entries.length : index;
      const olderEntry = entries[currentIndex - 1];
      if (olderEntry === undefined) return null;
      index = currentIndex - 1;
      return olderEntry;
    },
    newer() {
      if (index === NOT_BROWSING) return null;
      const newerEntry = entries[index + 1];
      index = newerEntry === undefined ? NOT_BROWSING : index + 1;
      return newerEntry ?? savedDraft;
    },
    sent(scopeKey, text) {
      index = NOT_BROWSING;
      savedDraft = '';
      addToPromptHistory(scopeKey, text);
    },
  };
}
