import { isInCalendarHeader } from './calendars';
import { DialogTexts, findDialog } from './dialog-texts';
import { readAriaName, readElementName, withoutSmallNumbers } from './element-texts';
import { getElementAndAncestors } from './page-tree';

/** What a snapshot says about the sections that contain an element. */
export interface RememberedSections {
  /** The element and all its ancestors. Missing if the page was reloaded after the snapshot. */
  path?: WeakRef<Element>[];
  /** The titles of the sections, such as headings and the name of the element's tab. */
  sectionTitles: string;
  /** The text of the dialog or notification that contains the element. */
  dialogText: string;
}

/** Leaves out the counts at the end of titles, as in “Orders (112)” and “Open tasks 4”. */
const withoutCounts = (titles: string): string =>
  titles.replace(/ ?\( ?[\d#]+ ?\)$| \d{1,2}$/gm, '');

/** Reads the titles and dialogs around elements. Create a new instance whenever the page may have changed. */
export class SectionTitles {
  /** The headings of the page and of each shadow tree. */
  private readonly headings = new Map<Node, Element[]>();
  private readonly dialogTexts = new DialogTexts();

  readAll(element: Element): { sectionTitles: string; dialogText: string } {
    return { sectionTitles: this.read(element), dialogText: this.dialogTexts.read(element) };
  }

  /**
   * Returns whether the titles and the dialog around an element are still the same. If the snapshot contained this element
   * or dialog, tools may have changed its titles or text since then, for example by clicking “Next”. A new dialog with the
   * same text may only be used if a tool may have opened it.
   */
  areSame(element: Element, listed: RememberedSections, isUsed: boolean): boolean {
    const former = listed.path?.map((each) => each.deref()) ?? [];
    const dialog = findDialog(element);
    const isOpen = dialog ? former.includes(dialog) : !listed.dialogText;
    const hasSameText = this.dialogTexts.read(element) === listed.dialogText;
    const isSameDialog = isUsed ? isOpen || hasSameText : isOpen && hasSameText;
    if (!isSameDialog) return false;
    const titles = this.read(element);
    if (element !== former[0]) return titles === listed.sectionTitles;
    const isSameTitle = withoutCounts(titles) === withoutCounts(listed.sectionTitles);
    return isSameTitle || isUsed || isInCalendarHeader(element);
  }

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
