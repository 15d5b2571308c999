import { elementAt, getRenderedParent } from './page-tree';

const STEP = 40;
const COLUMNS = [1 / 2, 1 / 4, 3 / 4];

function partAt(place: { x: number; y: number }): Element | null {
  let part: Element | null = null;
  let fits = true;
  for (let box = elementAt(place); box; box = getRenderedParent(box)) {
    if (box.scrollTop > 0) return part;
    if (getComputedStyle(box).position === 'fixed') return null;
    fits &&= box.getBoundingClientRect().height <= innerHeight;
    if (fits) part = box;
  }
  return null;
}

/**
 * Returns the parts of the page that have been scrolled into view, such as the rows of a long list. The result is empty
 * if nothing has been scrolled.
 */
export function findVisibleElementsInScrolledContainers(): Element[] {
  const parts = new Set<Element>();
  for (const column of COLUMNS) {
    for (let y = STEP / 2; y < innerHeight; y += STEP) {
      const part = partAt({ x: innerWidth * column, y });
      if (part) parts.add(part);
    }
  }
  return [...parts];
}
