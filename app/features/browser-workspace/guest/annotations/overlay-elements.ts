import type { BrowserAnnotationRect } from '../../contract/annotations';

const HTML_NAMESPACE = 'http://www.w3.org/1999/xhtml';

/** Creates an HTML element, even if the page itself is an SVG document. */
export function createElement<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  className = '',
): HTMLElementTagNameMap[Tag] {
  const element = document.createElementNS(HTML_NAMESPACE, tag) as HTMLElementTagNameMap[Tag];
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
 * Shows an element above everything else on the page. If the page has a modal dialog open, the element is added to
 * the dialog, because nothing else can be used then.
 */
export function showOnTopOfPage(element: HTMLElement): void {
  const dialogs = document.querySelectorAll('dialog:modal');
  const parent = dialogs[dialogs.length - 1] ?? document.documentElement;
  if (element.parentNode === parent) return;
  element.popover = 'manual';
  parent.append(element);
  element.showPopover();
}
