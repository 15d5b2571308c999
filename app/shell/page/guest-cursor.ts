import type { UnderPointer } from '../guest-frames';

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
function cursorAt(event: MouseEvent): string {
  const [target] = event.composedPath();
  if (!(target instanceof Element)) return 'default';
  const { cursor, userSelect } = getComputedStyle(target);
  const keyword = /[a-z-]+$/.exec(cursor)?.[0] ?? 'auto';
  if (keyword !== 'auto') return keyword;
  return userSelect !== 'none' && isOverText(event.clientX, event.clientY) ? 'text' : 'default';
}

/** That of the nearest element that has any, also around a shadow tree. */
function titleAt(event: MouseEvent): string {
  const named = event
    .composedPath()
    .find((place) => place instanceof Element && place.hasAttribute('title'));
  return (named as Element | undefined)?.getAttribute('title') ?? '';
}

/** Tells what a picture of the page doesn't show of the place under the pointer, whenever it changes. */
export function watchPointer(onChange: (under: UnderPointer) => void): void {
  let told = '';
  window.addEventListener(
    'mousemove',
    (event) => {
      const under = { cursor: cursorAt(event), title: titleAt(event) };
      const text = JSON.stringify(under);
      if (text === told) return;
      told = text;
      onChange(under);
    },
    { capture: true, passive: true },
  );
  // Meanwhile another document tells what is under it.
  window.addEventListener(
    'mouseout',
    ({ relatedTarget }) => {
      if (!relatedTarget || relatedTarget instanceof HTMLIFrameElement) told = '';
    },
    { capture: true, passive: true },
  );
}
