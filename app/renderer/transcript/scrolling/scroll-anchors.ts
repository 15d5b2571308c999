import type { VirtualItem } from '@tanstack/react-virtual';

/** The position at which a user has stopped reading a conversation. */
export interface ScrollAnchorSnapshot {
  /** The key of the first visible row. */
  anchorRowKey: string;
  anchorViewportTop: number;
  /**
   * The key of the row that was last when the user left the chat. Null if the user had scrolled up, or if an answer was
   * still being written.
   */
  endRowKey: string | null;
  /** The measured heights of the rows, so that they don't have to be measured again. */
  rows: VirtualItem<string>[];
}

const MAX_SNAPSHOTS = 50;

/** The reading positions in conversations, with the latest one last. */
const snapshots = new Map<string, ScrollAnchorSnapshot>();

const keyOf = (viewerId: string | null, conversationId: string | null) =>
  viewerId && conversationId ? `${viewerId}\0${conversationId}` : null;

export function storeScrollAnchor(
  viewerId: string | null,
  conversationId: string | null,
  snapshot: ScrollAnchorSnapshot,
): void {
  const key = keyOf(viewerId, conversationId);
  if (!key) return;
  snapshots.delete(key);
  snapshots.set(key, snapshot);
  const [oldest] = snapshots.keys();
  if (snapshots.size > MAX_SNAPSHOTS && oldest !== undefined) snapshots.delete(oldest);
}

export function readScrollAnchor(
  viewerId: string | null,
  conversationId: string | null,
): ScrollAnchorSnapshot | null {
  return snapshots.get(keyOf(viewerId, conversationId) ?? '') ?? null;
}

export function forgetScrollAnchor(viewerId: string | null, conversationId: string | null): void {
  snapshots.delete(keyOf(viewerId, conversationId) ?? '');
}
