const offset = 12;
const margin = 8;

/**
 * Returns the position of a tooltip next to a point. At an edge of the window, the tooltip is placed on the opposite
 * side of the point.
 */
export function placeHintTooltip(
  x: number,
  y: number,
  width: number,
  height: number,
  viewportWidth: number,
  viewportHeight: number,
): { left: number; top: number } {
  const place = (anchor: number, extent: number, limit: number) => {
    const after = anchor + offset;
    const start = after + extent <= limit - margin ? after : anchor - extent - offset;
    return Math.max(margin, Math.min(start, limit - extent - margin));
  };
  return { left: place(x, width, viewportWidth), top: place(y, height, viewportHeight) };
}
