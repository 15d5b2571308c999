import { createSnapshotStore, type SnapshotStore } from '../../services/snapshot-store';

/** What the minimap and the button to the end need to know about the transcript's scroll position. */
export interface ChatScrollState {
  /** The key of the row or prompt that the user is reading. */
  activeSectionId: string | null;
  showLatestButton: boolean;
  /** Whether the transcript is clearly longer than the view. */
  isLong: boolean;
}

export type ChatScrollStore = SnapshotStore<ChatScrollState>;

export const createChatScrollStore = (): ChatScrollStore =>
  createSnapshotStore<ChatScrollState>({
    activeSectionId: null,
    showLatestButton: false,
    isLong: false,
  });
