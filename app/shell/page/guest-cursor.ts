const holds = ({ left, right, top, bottom }: DOMRect, x: number, y: number) =>
  x >= left && x <= right && y >= top && y <= bottom;

function isOverText(x: number, y: number): boolean {
  const place = document.caretPositionFromPoint(x, y);
  if (!(place?.offsetNode instanceof Text)) return false;
  const { offsetNode: text, offset } = place;
  const range = document.createRange();
  range.setStart(text, Math.max(0, offset - 1));
  range.setEnd(text, Math.min(text.length, offset + 1));
  return [...range.getClientRects()].some((rectangle) => holds(rectangle, x, y));
}

/** The pointer's look as a keyword; pictures of the page's own give way to their fallback. */
export function cursorAt(event: MouseEvent): string {
  const [target] = event.composedPath();
  if (!(target instanceof Element)) return 'default';
  const { cursor, userSelect } = getComputedStyle(target);
  const keyword = /[a-z-]+$/.exec(cursor)?.[0] ?? 'auto';
  if (keyword !== 'auto') return keyword;
  return userSelect !== 'none' && isOverText(event.clientX, event.clientY) ? 'text' : 'default';
}
