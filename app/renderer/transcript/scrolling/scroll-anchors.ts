import type { VirtualItem } from '@tanstack/react-virtual';

/** Where somebody stopped reading a conversation. */
export interface ScrollAnchorSnapshot {
  /** The first row in sight. */
  anchorRowKey: string;
  /** How far below the upper edge it began; less than 0 when it began above. */
  anchorViewportTop: number;
  /** The latest row, if it was whole and its end in sight. */
  endRowKey: string | null;
  /** The heights that were measured, so that the rows need not be measured again. */
  rows: VirtualItem<string>[];
}

const MOST_HELD = 50;

/** The latest one last. */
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
  if (snapshots.size > MOST_HELD && oldest !== undefined) snapshots.delete(oldest);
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
