import { readAriaName, readElementName, withoutSmallNumbers } from './element-texts';
import { getElementAndAncestors } from './page-tree';

export const findHeadings = () => [...document.querySelectorAll('h1,h2,h3,h4,h5,h6')];

/**
 * Returns the titles of all sections that contain an element, such as headings above it, the title of its dialog and the
 * name of its tab. Expects all headings of the page.
 */
export function readSectionTitles(element: Element, headings: readonly Element[]): string {
  const isAbove = (heading: Element) =>
    (heading.compareDocumentPosition(element) & Node.DOCUMENT_POSITION_FOLLOWING) > 0;
  const titles: string[] = [];
  let level = 'h7';
  for (const section of getElementAndAncestors(element).slice(1)) {
    const legend = section.querySelector(':scope > legend')?.textContent ?? '';
    titles.push(readAriaName(section) || legend);
    const inside = headings.filter((each) => section.contains(each));
    const direct = inside.filter((each) => each.parentElement === section && isAbove(each));
    const heading = direct.at(-1) ?? inside[0];
    // A heading of the same level belongs to a section beside this one, such as another card in a list.
    if (!heading || heading.localName >= level) continue;
    level = heading.localName;
    if (isAbove(heading)) titles.push(readElementName(heading));
  }
  return withoutSmallNumbers(titles.filter(Boolean).join('\n'));
}
