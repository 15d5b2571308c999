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
  const placeOnAxis = (point: number, size: number, viewportSize: number) => {
    const positionAfter = point + offset;
    const positionBefore = point - offset - size;
    const fitsAfter = positionAfter + size <= viewportSize - margin;
    const position = fitsAfter ? positionAfter : positionBefore;
    return Math.max(margin, Math.min(position, viewportSize - size - margin));
  };
  return {
    left: placeOnAxis(x, width, viewportWidth),
    top: placeOnAxis(y, height, viewportHeight),
  };
}
