import { getUnsentTexts } from '../../services/kept-texts/texts-of-account';
import { createSnapshotStore } from '../../services/snapshot-store';

/** The texts of edited prompts that are being sent, by edit key. */
const beingSent = new Map<string, string>();
const changes = createSnapshotStore(0);
const notifySubscribers = () => changes.publish((times) => times + 1);

/**
 * Stores edits of earlier prompts. An edit must be kept when its row is removed from the page while the user scrolls,
 * and after a restart.
 */
export const promptEdits = {
  subscribe: changes.subscribe,

  /**
   * Returns the key under which an edit is stored. The key ends with the chat's ID, so that the edits of a deleted chat
   * can be found.
   */
  placeOf: (turnId: string, conversationId = ''): string => `${turnId}:${conversationId}`,

  /** Returns the edited text, or null if the prompt isn't being edited. An empty text is a valid edit. */
  textAt(editKey: string): string | null {
    const storedText = getUnsentTexts().read('edit', editKey);
    return beingSent.get(editKey) ?? (storedText === null ? null : JSON.parse(storedText));
  },

  isLeaving: (editKey: string): boolean => beingSent.has(editKey),

  keep(editKey: string, text: string | null): void {
    getUnsentTexts().write('edit', editKey, text === null ? null : JSON.stringify(text));
    notifySubscribers();
  },

  /** Sends the edited prompt. Restores the edit and rejects if sending fails. */
  async send(editKey: string, text: string, resubmit: (text: string) => Promise<void>) {
    const unsentTexts = getUnsentTexts();
    const sending = resubmit(text);
    beingSent.set(editKey, text);
    unsentTexts.write('edit', editKey, null);
    notifySubscribers();
    try {
      await sending;
    } catch (error) {
      unsentTexts.write('edit', editKey, JSON.stringify(text));
      throw error;
    } finally {
      beingSent.delete(editKey);
      notifySubscribers();
    }
  },
};
