import { createSnapshotStore, type SnapshotStore } from '../../services/snapshot-store';

/** What the outline and the way back to the end show of the transcript's position. */
export interface ChatScrollState {
  /** The row that is being read. */
  activeSectionId: string | null;
  showLatestButton: boolean;
  /** Whether there is more of the transcript than one sees at a glance. */
  isLong: boolean;
}

export type ChatScrollStore = SnapshotStore<ChatScrollState>;

export const createChatScrollStore = (): ChatScrollStore =>
  createSnapshotStore<ChatScrollState>({
    activeSectionId: null,
    showLatestButton: false,
    isLong: false,
  });
