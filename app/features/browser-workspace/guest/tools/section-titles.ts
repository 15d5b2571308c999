import { readAriaName, readElementName, withoutSmallNumbers } from './element-texts';
import { getElementAndAncestors } from './page-tree';

/** Leaves out the counts at the end of titles, as in “Orders (112)” and “Open tasks 4”. */
export const withoutCounts = (titles: string): string =>
  titles.replace(/ ?\( ?[\d#]+ ?\)$| \d{1,2}$/gm, '');

/** Reads the titles of sections. Create a new instance whenever the page may have changed. */
export class SectionTitles {
  /** The headings of the page and of each shadow tree. */
  private readonly headings = new Map<Node, Element[]>();

  /**
   * Returns the titles of all sections that contain an element: the headings above it, and names such as that of its
   * tab, dialog or group.
   */
  read(element: Element): string {
    const path = getElementAndAncestors(element);
    const titles: string[] = [];
    let level = 'h7';
    const sections = path
      .slice(1)
      .flatMap((each) => (each.shadowRoot ? [each.shadowRoot, each] : [each]));
    for (const section of sections) {
      if (section instanceof Element) titles.push(readAriaName(section));
      titles.push(section.querySelector(':scope > legend')?.textContent ?? '');
      // Headings can only be compared with elements of the same shadow tree.
      const root = section.getRootNode();
      const place = path.find((each) => each.getRootNode() === root) ?? section;
      const isAbove = (heading: Element) =>
        (heading.compareDocumentPosition(place) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;
      // Only a heading of a higher level can be the title of a larger section. Others belong to neighboring sections.
      const inside = this.headingsOf(root).filter(
        (each) => each.localName < level && section.contains(each),
      );
      const heading =
        inside.findLast((each) => each.parentNode === section && isAbove(each)) ?? inside[0];
      if (!heading) continue;
      level = heading.localName;
      if (isAbove(heading)) titles.push(readElementName(heading));
    }
    return withoutSmallNumbers(titles.filter(Boolean).join('\n'));
  }

  private headingsOf(root: Node): Element[] {
    const found = this.headings.get(root) ?? [
      ...(root as ParentNode).querySelectorAll('h1,h2,h3,h4,h5,h6'),
    ];
    this.headings.set(root, found);
    return found;
  }
}
