import { createSnapshotStore, type SnapshotStore } from '../../services/snapshot-store';

/** The transcript's scroll state for the minimap and the button that scrolls to the end. */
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
