import type { BrowserAnnotationRect } from '../../contract/annotations';

const HTML = 'http://www.w3.org/1999/xhtml';

/** Also where the page is a drawing, whose own elements are others. */
export function createElement<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  className = '',
): HTMLElementTagNameMap[Tag] {
  const element = document.createElementNS(HTML, tag) as HTMLElementTagNameMap[Tag];
  element.className = className;
  return element;
}

export function setRect(element: HTMLElement, rect: BrowserAnnotationRect | null): void {
  element.hidden = !rect;
  if (!rect) return;
  const { x, y, width, height } = rect;
  Object.assign(element.style, {
    transform: `translate(${x}px, ${y}px)`,
    width: `${width}px`,
    height: `${height}px`,
  });
}

/**
 * Lays it over all that the page shows. While the page has a dialog open, nothing can be used but what the
 * dialog holds.
 */
export function layOverPage(host: HTMLElement): void {
  const dialogs = document.querySelectorAll('dialog:modal');
  const place = dialogs[dialogs.length - 1] ?? document.documentElement;
  if (host.parentNode === place) return;
  host.popover = 'manual';
  place.append(host);
  host.showPopover();
}
