import type { CursorAndTooltip } from '../guest-messages';

const contains = ({ left, right, top, bottom }: DOMRect, x: number, y: number) =>
  x >= left && x <= right && y >= top && y <= bottom;

function isOverText(x: number, y: number): boolean {
  const caret = document.caretPositionFromPoint(x, y);
  if (!(caret?.offsetNode instanceof Text)) return false;
  const { offsetNode: text, offset } = caret;
  const range = document.createRange();
  range.setStart(text, Math.max(0, offset - 1));
  range.setEnd(text, Math.min(text.length, offset + 1));
  return [...range.getClientRects()].some((rectangle) => contains(rectangle, x, y));
}

/**
 * Returns the CSS keyword for the mouse cursor. If the page uses an image as its cursor, this is the fallback
 * keyword.
 */
function getCursor(event: MouseEvent): string {
  const [target] = event.composedPath();
  if (!(target instanceof Element)) return 'default';
  const { cursor, userSelect } = getComputedStyle(target);
  const keyword = /[a-z-]+$/.exec(cursor)?.[0] ?? 'auto';
  if (keyword !== 'auto') return keyword;
  return userSelect !== 'none' && isOverText(event.clientX, event.clientY) ? 'text' : 'default';
}

/**
 * Returns the tooltip: the `title` of the nearest element that has one, even if that is outside of the
 * target's shadow tree.
 */
function getTooltip(event: MouseEvent): string {
  const titled = event
    .composedPath()
    .find((element) => element instanceof Element && element.hasAttribute('title'));
  return (titled as Element | undefined)?.getAttribute('title') ?? '';
}

/**
 * Reports the mouse cursor and the tooltip whenever they change. The guest element shows them, because the picture of
 * the page doesn't contain them.
 */
export function watchCursorAndTooltip(onChange: (current: CursorAndTooltip) => void): void {
  let lastReport = '';
  window.addEventListener(
    'mousemove',
    (event) => {
      const current = { cursor: getCursor(event), title: getTooltip(event) };
      const text = JSON.stringify(current);
      if (text === lastReport) return;
      lastReport = text;
      onChange(current);
    },
    { capture: true, passive: true },
  );
  window.addEventListener(
    'mouseout',
    ({ relatedTarget }) => {
      if (!relatedTarget || relatedTarget instanceof HTMLIFrameElement) lastReport = '';
    },
    { capture: true, passive: true },
  );
}
