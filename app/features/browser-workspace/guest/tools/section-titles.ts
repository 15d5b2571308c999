import { readAriaName, readElementName, withoutSmallNumbers } from './element-texts';
import { getElementAndAncestors } from './page-tree';

export const findHeadings = () => [...document.querySelectorAll('h1,h2,h3,h4,h5,h6')];

/**
 * Returns the titles of all sections that contain an element: the headings above it, and names such as that of its tab,
 * dialog or group. Expects all headings of the page.
 */
export function readSectionTitles(element: Element, headings: readonly Element[]): string {
  const [, ...sections] = getElementAndAncestors(element);
  // Headings can only be compared with elements outside of shadow trees.
  const place = [element, ...sections].find((each) => each.getRootNode() === document) ?? element;
  const isAbove = (heading: Element) =>
    (heading.compareDocumentPosition(place) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;
  const titles: string[] = [];
  let level = 'h7';
  for (const section of sections) {
    titles.push(readAriaName(section));
    titles.push(section.querySelector(':scope > legend')?.textContent ?? '');
    // Only a heading of a higher level can be the title of a larger section. Others belong to neighboring sections.
    const inside = headings.filter((each) => each.localName < level && section.contains(each));
    const heading =
      inside.findLast((each) => each.parentNode === section && isAbove(each)) ?? inside[0];
    if (!heading) continue;
    level = heading.localName;
    if (isAbove(heading)) titles.push(readElementName(heading));
  }
  return withoutSmallNumbers(titles.filter(Boolean).join('\n'));
}
