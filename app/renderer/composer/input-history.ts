import { readStored, type StoredTexts, writeStored } from '../services/navigation/window-storage';

/** The texts that were sent from this machine, the newest last. */

const STORAGE_KEY = 'chatInput.history';
const KEPT_ENTRIES = 100;
const NOT_BROWSING = -1;

interface HistoryStep {
  index: number;
  value: string;
}

export function readInputHistory(storage: StoredTexts | null): string[] {
  try {
    const value: unknown = JSON.parse(readStored(storage, STORAGE_KEY) ?? '[]');
    return Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : [];
  } catch {
    return [];
  }
}

export const writeInputHistory = (storage: StoredTexts | null, history: readonly string[]) =>
  writeStored(storage, STORAGE_KEY, JSON.stringify(history));

export const appendInputHistory = (history: string[], text: string): string[] =>
  history.at(-1) === text ? history : [...history, text].slice(-KEPT_ENTRIES);

export function previousHistoryEntry(
  history: readonly string[],
  index: number,
): HistoryStep | null {
  const target = index === NOT_BROWSING ? history.length - 1 : Math.max(0, index - 1);
  const value = history[target];
  return value === undefined || target === index ? null : { index: target, value };
}

export function nextHistoryEntry(
  history: readonly string[],
  index: number,
  savedDraft: string,
): HistoryStep | null {
  if (index === NOT_BROWSING) return null;
  const value = history[index + 1];
  return value === undefined
    ? { index: NOT_BROWSING, value: savedDraft }
    : { index: index + 1, value };
}

export interface InputHistory {
  isBrowsing(): boolean;
  /** The entry before the shown one; null when there is none. */
  older(draft: string): string | null;
  /** The entry after the shown one, and in the end the draft that browsing began with. */
  newer(): string | null;
  sent(text: string): void;
}

export function createInputHistory(storage: StoredTexts | null): InputHistory {
  let entries = readInputHistory(storage);
  let index = NOT_BROWSING;
  let savedDraft = '';
  const show = (step: HistoryStep | null) => {
    if (!step) return null;
    index = step.index;
    return step.value;
  };
  return {
    isBrowsing: () => index !== NOT_BROWSING,
    older(draft) {
      if (index === NOT_BROWSING) savedDraft = draft;
      return show(previousHistoryEntry(entries, index));
    },
    newer: () => show(nextHistoryEntry(entries, index, savedDraft)),
    sent(text) {
      index = NOT_BROWSING;
      savedDraft = '';
      if (!text.trim()) return;
      const appended = appendInputHistory(entries, text);
      if (appended !== entries) writeInputHistory(storage, appended);
      entries = appended;
    },
  };
}
