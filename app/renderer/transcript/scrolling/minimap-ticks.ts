/** Where the marks of a conversation's prompts stand in its outline. */

export const TICK_SPACING = 14;
const MOST_TICKS = 120;
const RAIL_INSET = 48;
const PREVIEW_MARGIN = 12;

export interface MinimapTick<Entry> {
  /** The first one that the tick covers: it is jumped to. */
  entry: Entry;
  /** Its place among all entries. */
  first: number;
  clusterSize: number;
  top: number;
}

/** One tick for each entry; when there are too many, neighbours share one. */
export function minimapTicks<Entry>(entries: readonly Entry[]): MinimapTick<Entry>[] {
  const count = Math.min(entries.length, MOST_TICKS);
  const startOf = (tick: number) => Math.floor((tick * entries.length) / count);
  return Array.from({ length: count }, (_, tick) => {
    const first = startOf(tick);
    const clusterSize = startOf(tick + 1) - first;
    return { entry: entries[first] as Entry, first, clusterSize, top: tick * TICK_SPACING };
  });
}

export interface RailGeometry {
  /** Above the first tick and below the last one. */
  inset: number;
  height: number;
}

/** The rail fills the outline, or is scrolled in it. */
export function railGeometry(tickCount: number, minimapHeight: number): RailGeometry {
  const stackHeight = Math.max(0, tickCount - 1) * TICK_SPACING;
  const inset = Math.max(RAIL_INSET, (minimapHeight - stackHeight) / 2);
  return { inset, height: Math.max(minimapHeight, stackHeight + 2 * inset) };
}

/** Where the outline has to be scrolled to for the tick to be in sight; null when it is. */
export function scrollTopForTick(tickTop: number, scrollTop: number, height: number) {
  const margin = Math.min(RAIL_INSET, height / 4);
  const isInSight = tickTop >= scrollTop + margin && tickTop <= scrollTop + height - margin;
  return isInSight ? null : Math.max(0, tickTop - height / 2);
}

export const previewTop = (tickTop: number, scrollTop: number, height: number) =>
  Math.min(
    Math.max(tickTop - scrollTop, PREVIEW_MARGIN),
    Math.max(PREVIEW_MARGIN, height - PREVIEW_MARGIN),
  );
