import { keptTexts } from '../../services/kept-texts/texts-of-account';
import { createSnapshotStore } from '../../services/snapshot-store';

/** On their way: a crash finds them among the prompts that were leaving. */
const leaving = new Map<string, string>();
const changes = createSnapshotStore(0);
const tell = () => changes.publish((times) => times + 1);

/**
 * Earlier prompts that are being written anew, by their places. A row leaves the page while one
 * scrolls: its words outlast it, the chat's page and a crash.
 */
export const promptEdits = {
  subscribe: changes.subscribe,

  /** The chat's id comes last, so that a deleted chat takes its edits along. */
  placeOf: (turnId: string, conversationId = ''): string => `${turnId}:${conversationId}`,

  /** Null where no edit is open; an empty text is one. */
  textAt(place: string): string | null {
    const kept = keptTexts().read('edit', place);
    return leaving.get(place) ?? (kept === null ? null : JSON.parse(kept));
  },

  isLeaving: (place: string): boolean => leaving.has(place),

  keep(place: string, text: string | null): void {
    keptTexts().write('edit', place, text === null ? null : JSON.stringify(text));
    tell();
  },

  /** Ends the edit once its prompt has left; rejects when it was not taken. */
  async send(place: string, text: string, resubmit: (text: string) => Promise<void>) {
    const kept = keptTexts();
    const sending = resubmit(text);
    leaving.set(place, text);
    kept.write('edit', place, null);
    tell();
    try {
      await sending;
    } catch (error) {
      kept.write('edit', place, JSON.stringify(text));
      throw error;
    } finally {
      leaving.delete(place);
      tell();
    }
  },
};
