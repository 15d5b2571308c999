import type { BrowserAnnotationRect } from '../../contract/annotations';

export function createElement<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  className = '',
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag);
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
