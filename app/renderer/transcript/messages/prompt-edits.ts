import { getUnsentTexts } from '../../services/kept-texts/texts-of-account';
import { createSnapshotStore } from '../../services/snapshot-store';

/** The texts of edited prompts that are being sent. */
const beingSent = new Map<string, string>();
const changes = createSnapshotStore(0);
const notifySubscribers = () => changes.publish((times) => times + 1);

/**
 * Stores edits of earlier prompts. Rows are removed from the page while the user scrolls, so an edit must outlast its
 * row. It also survives a restart.
 */
export const promptEdits = {
  subscribe: changes.subscribe,

  /**
   * Returns the key under which an edit is stored. It ends with the chat's ID, by which the edits of a deleted chat are
   * found.
   */
  placeOf: (turnId: string, conversationId = ''): string => `${turnId}:${conversationId}`,

  /** Returns null if the prompt isn't being edited. An empty text is a valid edit. */
  textAt(place: string): string | null {
    const kept = getUnsentTexts().read('edit', place);
    return beingSent.get(place) ?? (kept === null ? null : JSON.parse(kept));
  },

  isLeaving: (place: string): boolean => beingSent.has(place),

  keep(place: string, text: string | null): void {
    getUnsentTexts().write('edit', place, text === null ? null : JSON.stringify(text));
    notifySubscribers();
  },

  /** Sends the edited prompt. Restores the edit and rejects if sending fails. */
  async send(place: string, text: string, resubmit: (text: string) => Promise<void>) {
    const kept = getUnsentTexts();
    const sending = resubmit(text);
    beingSent.set(place, text);
    kept.write('edit', place, null);
    notifySubscribers();
    try {
      await sending;
    } catch (error) {
      kept.write('edit', place, JSON.stringify(text));
      throw error;
    } finally {
      beingSent.delete(place);
      notifySubscribers();
    }
  },
};
