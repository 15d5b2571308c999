const offset = 12;
const margin = 8;

/** Where a hint of this size goes: beside its anchor point, turned over at the window's edges. */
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
