/** Finds the elements that can be confused with each other, because they have the same kind and text. */
import { LISTS } from './element-rows';
import { readElementName } from './element-texts';
import { getLabels } from './fields';
import { findElementsByTag } from './page-tree';

/** Elements such as links are only recognized by their text if the page has at most this many elements of that kind. */
const MAX_COMPARED = 5000;

/** Only elements of the same kind are compared with each other, because most pages have thousands of elements. */
export const kindOf = (element: Element) =>
  element.matches('a,button,input,select,textarea')
    ? element.localName
    : [element.localName, element.role, element.matches('[tabindex],[aria-selected]')].join(' ');

/** Leaves out text that often changes: the content of a list, and a count as in "Like (3)". */
export const textOf = (element: Element) =>
  element.matches(LISTS)
    ? (element.ariaLabel ?? '')
    : readElementName(element).replace(/ *\(\d+\)$/, '');

/** An element in a box that is one pixel wide is only for screen readers, so it counts as hidden. */
export const isVisible = (element: Element) =>
  [element, ...getLabels(element)]
    .filter((each) => each.checkVisibility({ visibilityProperty: true }))
    .some((each) => (each as HTMLElement).offsetParent?.clientWidth !== 1);

/** Returns all visible elements of a kind by their texts, or none if there are too many to compare. */
export function findVisibleElements(kind: string): Map<string, Element[]> {
  const [tag = ''] = kind.split(' ');
  const all = findElementsByTag(tag).filter((each) => kindOf(each) === kind);
  const visible = all.length > MAX_COMPARED ? [] : all.filter(isVisible);
  return Map.groupBy(visible, textOf);
}
