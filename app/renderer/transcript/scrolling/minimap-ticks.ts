/** Calculates the positions of the marks in the minimap of a conversation. */

export const TICK_SPACING = 14;
const MAX_TICKS = 120;
const RAIL_INSET = 48;
const PREVIEW_MARGIN = 12;

export interface MinimapTick<Entry> {
  entry: Entry;
  /** The index of this entry. */
  first: number;
  clusterSize: number;
  top: number;
}

/** Creates a mark for each entry. If there are too many entries, neighboring ones share a mark. */
export function createMinimapTicks<Entry>(entries: readonly Entry[]): MinimapTick<Entry>[] {
  // No entries give a count of 0, and `startOf` is then never called, so it can't divide by zero.
  const count = Math.min(entries.length, MAX_TICKS);
  const startOf = (tick: number) => Math.floor((tick * entries.length) / count);
  return Array.from({ length: count }, (_, tick) => {
    // With 300 entries and 120 ticks, tick 1 starts at floor(2.5) = 2 and tick 2 at 5, so tick 1
    // stands for 3 entries and tick 0 for 2.
    const first = startOf(tick);
    const clusterSize = startOf(tick + 1) - first;
    return { entry: entries[first] as Entry, first, clusterSize, top: tick * TICK_SPACING };
  });
}

export interface MinimapSize {
  inset: number;
  height: number;
}

export function calculateMinimapSize(tickCount: number, minimapHeight: number): MinimapSize {
  const stackHeight = Math.max(0, tickCount - 1) * TICK_SPACING;
  // Centers a short stack: 11 ticks are 140 pixels high, so a minimap of 400 gets an inset of 130.
  // With 120 ticks (1666 pixels), the inset stays at 48 and the height becomes 1762.
  const inset = Math.max(RAIL_INSET, (minimapHeight - stackHeight) / 2);
  return { inset, height: Math.max(minimapHeight, stackHeight + 2 * inset) };
}

export function findMinimapScrollTopForTick(
  tickTop: number,
  minimapScrollTop: number,
  minimapHeight: number,
): number | null {
  // In a low minimap the margin shrinks to a quarter of the height, so that half of it still
  // counts as in sight.
  const margin = Math.min(RAIL_INSET, minimapHeight / 4);
  const isInSight =
    tickTop >= minimapScrollTop + margin && tickTop <= minimapScrollTop + minimapHeight - margin;
  return isInSight ? null : Math.max(0, tickTop - minimapHeight / 2);
}

export const calculatePromptPreviewTop = (
  tickTop: number,
  minimapScrollTop: number,
  minimapHeight: number,
): number =>
  Math.min(
    Math.max(tickTop - minimapScrollTop, PREVIEW_MARGIN),
    Math.max(PREVIEW_MARGIN, minimapHeight - PREVIEW_MARGIN),
  );
