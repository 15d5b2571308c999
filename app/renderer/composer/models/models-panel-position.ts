const HEIGHT = 356;
const WIDTH = 240;
const MARGIN = 8;

interface RowEdges {
  top: number;
  right: number;
  bottom: number;
}

/** Calculates where to show the panel with a provider's models: next to the provider's row, and within the window. */
export function calculateModelsPanelPosition(
  row: RowEdges,
  contentHeight: number,
  window: { width: number; height: number },
) {
  const below = Math.max(0, window.height - row.top - MARGIN);
  const above = Math.max(0, row.bottom - MARGIN);
  const preferredHeight = Math.min(HEIGHT, contentHeight);
  const isUp = preferredHeight > below && above > below;
  return {
    direction: isUp ? ('up' as const) : ('down' as const),
    isLeft: row.right + WIDTH > window.width - MARGIN,
    height: Math.min(preferredHeight, isUp ? above : below),
  };
}
