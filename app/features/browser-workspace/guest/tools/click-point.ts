import { getPageAutomationEngine } from './engine';
import { getLabels, isCodeEditor, isField } from './fields';
import { elementAt, getRenderedParent, isWithin } from './page-tree';
import type { Visibility } from './visibility';

interface Place {
  x: number;
  y: number;
}

/** A point for a click, and the element that has to receive the click. */
export interface ClickPoint extends Place {
  receiver: Element;
}

const OTHER_CONTROLS = 'a[href],button,input:not([type=hidden]),select,textarea';
/**
 * Clickable elements that may contain other controls, such as a link around a card with a button. A click that is meant
 * for one of these elements must not hit a control inside it. For elements that aren't listed here, such as table
 * cells, the click is usually meant for the control inside.
 */
const MAY_CONTAIN_CONTROLS = 'a[href],button,label,summary';
const MAX_MARGIN = 48;
const EDGE_DISTANCE = 4;

const getRectCenter = ({ left, top, width, height }: DOMRect): Place => ({
  x: Math.round(left + width / 2),
  y: Math.round(top + height / 2),
});

export const isInView = ({ x, y }: Place) => x >= 0 && y >= 0 && x < innerWidth && y < innerHeight;

export const getCenter = (element: Element): Place =>
  getRectCenter(element.getBoundingClientRect());

/** Returns the center of the visible part of an element that is larger than the viewport. */
function getVisibleCenter(element: Element): Place {
  const { left, top, right, bottom } = element.getBoundingClientRect();
  const [x, y] = [Math.max(left, 0), Math.max(top, 0)];
  return getRectCenter(
    new DOMRect(x, y, Math.min(right, innerWidth) - x, Math.min(bottom, innerHeight) - y),
  );
}

/** Returns whether an element is taller than the viewport and covers the viewport's center. */
export function isLargerThanView(element: Element): boolean {
  const { top, bottom, height } = element.getBoundingClientRect();
  return height > innerHeight && top < innerHeight / 2 && bottom > innerHeight / 2;
}

/**
 * Returns the points to try for a click: the center of the element, and the center of each of its lines. If a link
 * wraps, its overall center may lie outside the link.
 */
const getCenters = (element: Element): Place[] => [
  isLargerThanView(element) ? getVisibleCenter(element) : getCenter(element),
  ...[...element.getClientRects()].map(getRectCenter).filter(isInView),
];

export const isClickPossibleAt = (place: Place, element: Element) =>
  getPageAutomationEngine().expectHitTarget(place, element) === 'done';

const getLeftEdge = (element: Element): Place => {
  const { left, top, height } = element.getBoundingClientRect();
  return { x: Math.round(left + EDGE_DISTANCE), y: Math.round(top + height / 2) };
};

/**
 * Returns whether a click at this point would hit another control inside the element, such as a button on a card that
 * is a link.
 */
function isOnInnerControl(place: Place, element: Element): boolean {
  const control = elementAt(place)?.closest(OTHER_CONTROLS);
  const own = element instanceof HTMLLabelElement ? element.control : element;
  return Boolean(control && control !== own && control !== element && element.contains(control));
}

function findPlaceBesideControls(element: Element): Place | undefined {
  const { left, right, top, height } = element.getBoundingClientRect();
  const y = Math.round(top + height / 2);
  const edges = [left + EDGE_DISTANCE, right - EDGE_DISTANCE].map((x) => ({ x: Math.round(x), y }));
  return [...getCenters(element), ...edges].find(
    (place) => !isOnInnerControl(place, element) && isClickPossibleAt(place, element),
  );
}

/**
 * Returns the element that covers a field at this point, if both seem to be parts of the same control. A click on the
 * covering element then also reaches the field.
 */
function findCoveringElement(field: Element, place: Place): Element | null {
  const topElement = elementAt(place);
  if (!topElement || isWithin(field, topElement)) return null;
  let commonBox = getRenderedParent(field);
  while (commonBox && !isWithin(topElement, commonBox)) commonBox = getRenderedParent(commonBox);
  if (!commonBox || commonBox === document.body || commonBox === document.documentElement) {
    return null;
  }
  const boxRect = commonBox.getBoundingClientRect();
  const fieldRect = field.getBoundingClientRect();
  // Treats the parent as part of the field if it is only slightly larger than the field. The parent of a code editor
  // may be much larger.
  const isBoxOfField =
    isCodeEditor(field) ||
    (boxRect.width <= fieldRect.width + MAX_MARGIN &&
      boxRect.height <= fieldRect.height + MAX_MARGIN);
  const otherControls = [...commonBox.querySelectorAll(OTHER_CONTROLS)].filter(
    (each) => each !== field && each.ariaHidden !== 'true',
  );
  return isBoxOfField && otherControls.length === 0 ? topElement : null;
}

/**
 * Returns a point on the container of a combobox field. The field itself may be covered, but a click on its container
 * opens the list.
 */
function findComboboxBox(field: Element): ClickPoint | null {
  const box = field.role === 'combobox' ? getRenderedParent(field) : null;
  if (!box || box.querySelectorAll(OTHER_CONTROLS).length > 1) return null;
  const center = getCenter(box);
  return isClickPossibleAt(center, box) ? { ...center, receiver: box } : null;
}

/** Returns the point at which a click reaches an element, or the reason why no click can reach it. */
export function findClickPoint(element: Element, visibility: Visibility): ClickPoint | string {
  const places = getCenters(element);
  const placeOnElement =
    (element.matches(MAY_CONTAIN_CONTROLS) && findPlaceBesideControls(element)) ||
    places.find((place) => isClickPossibleAt(place, element));
  if (placeOnElement) return { ...placeOnElement, receiver: element };
  // A field can also be clicked through an element that covers it, through the box of a combobox, or through a label.
  if (isField(element)) {
    for (const place of [...places, getLeftEdge(element)]) {
      const coveringElement = findCoveringElement(element, place);
      if (coveringElement) return { ...place, receiver: coveringElement };
    }
    const box = findComboboxBox(element);
    if (box) return box;
    for (const label of getLabels(element).filter((each) => visibility.visibleElement(each))) {
      const place = findPlaceBesideControls(label);
      if (place) return { ...place, receiver: label };
    }
  }
  const [middle] = places;
  if (!middle || !isInView(middle)) return 'The element is off-screen.';
  const above = elementAt(middle);
  return above
    ? `${getPageAutomationEngine().previewNode(above)} covers it.`
    : 'There is no clickable element at the center of the target.';
}
