import { engine } from './engine';
import { isCodeEditor, isField, labelsOf } from './fields';
import { elementAt, isWithin, renderedParent } from './page-tree';
import type { Visibility } from './visibility';

interface Place {
  x: number;
  y: number;
}

/** Where to press, and what has to be there. */
export interface PressPlace extends Place {
  receiver: Element;
}

const OTHER_CONTROLS = 'a[href],button,input:not([type=hidden]),select,textarea';
/** What else these hold has a press of its own; elsewhere it is often the one that is meant. */
const WITH_OTHERS = 'a[href],button,label,summary';
/** How far a drawing may reach beyond the field that it stands for. */
const MOST_MARGIN = 48;
const FROM_THE_EDGE = 4;

const centreOf = ({ left, top, width, height }: DOMRect): Place => ({
  x: Math.round(left + width / 2),
  y: Math.round(top + height / 2),
});

export const isInView = ({ x, y }: Place) => x >= 0 && y >= 0 && x < innerWidth && y < innerHeight;

export const middleOf = (element: Element): Place => centreOf(element.getBoundingClientRect());

/** Of a box that is larger than the view. */
function middleInView(element: Element): Place {
  const { left, top, right, bottom } = element.getBoundingClientRect();
  const [x, y] = [Math.max(left, 0), Math.max(top, 0)];
  return centreOf(
    new DOMRect(x, y, Math.min(right, innerWidth) - x, Math.min(bottom, innerHeight) - y),
  );
}

/** It goes on beyond the view, and part of it is there. */
export function isLargerThanView(element: Element): boolean {
  const { top, bottom, height } = element.getBoundingClientRect();
  return height > innerHeight && top < innerHeight / 2 && bottom > innerHeight / 2;
}

/** The middle of a link that goes on in the next line may lie beside both its parts. */
const placesOn = (element: Element): Place[] => [
  isLargerThanView(element) ? middleInView(element) : middleOf(element),
  ...[...element.getClientRects()].map(centreOf).filter(isInView),
];

export const isReached = (place: Place, element: Element) =>
  engine().expectHitTarget(place, element) === 'done';

const leftEdgeOf = (element: Element): Place => {
  const { left, top, height } = element.getBoundingClientRect();
  return { x: Math.round(left + FROM_THE_EDGE), y: Math.round(top + height / 2) };
};

/** Whether a press there is meant for something else within it, as a button on a card that is a link. */
function isAnothers(place: Place, element: Element): boolean {
  const control = elementAt(place)?.closest(OTHER_CONTROLS);
  const own = element instanceof HTMLLabelElement ? element.control : element;
  return Boolean(control && control !== own && control !== element && element.contains(control));
}

function placeBesideOthers(element: Element): Place | undefined {
  const { left, right, top, height } = element.getBoundingClientRect();
  const y = Math.round(top + height / 2);
  const edges = [left + FROM_THE_EDGE, right - FROM_THE_EDGE].map((x) => ({ x: Math.round(x), y }));
  return [...placesOn(element), ...edges].find(
    (place) => !isAnothers(place, element) && isReached(place, element),
  );
}

/**
 * Libraries lay what they draw over a field of the page's own, such as the chosen entry of a list: it has a
 * box with the field, in which nothing else can be used.
 */
function drawingOver(field: Element, place: Place): Element | null {
  const drawing = elementAt(place);
  if (!drawing || isWithin(field, drawing)) return null;
  let box = renderedParent(field);
  while (box && !isWithin(drawing, box)) box = renderedParent(box);
  if (!box || box === document.body || box === document.documentElement) return null;
  const [outer, inner] = [box.getBoundingClientRect(), field.getBoundingClientRect()];
  const isItsOwn =
    isCodeEditor(field) ||
    (outer.width <= inner.width + MOST_MARGIN && outer.height <= inner.height + MOST_MARGIN);
  const others = [...box.querySelectorAll(OTHER_CONTROLS)].filter(
    (each) => each !== field && each.ariaHidden !== 'true',
  );
  return isItsOwn && others.length === 0 ? drawing : null;
}

/** The field of a list without a search may lie far off: a press on the box around it opens the list. */
function boxOfList(field: Element): PressPlace | null {
  const box = field.role === 'combobox' ? renderedParent(field) : null;
  if (!box || box.querySelectorAll(OTHER_CONTROLS).length > 1) return null;
  const place = middleOf(box);
  return isReached(place, box) ? { ...place, receiver: box } : null;
}

/** Answers what is in the way where no press reaches the element. */
export function findPressPlace(element: Element, visibility: Visibility): PressPlace | string {
  const places = placesOn(element);
  const own =
    (element.matches(WITH_OTHERS) && placeBesideOthers(element)) ||
    places.find((place) => isReached(place, element));
  if (own) return { ...own, receiver: element };
  if (isField(element)) {
    for (const place of [...places, leftEdgeOf(element)]) {
      const drawing = drawingOver(element, place);
      if (drawing) return { ...place, receiver: drawing };
    }
    const box = boxOfList(element);
    if (box) return box;
    for (const label of labelsOf(element).filter((each) => visibility.visibleElement(each))) {
      const place = placeBesideOthers(label);
      if (place) return { ...place, receiver: label };
    }
  }
  const [middle] = places;
  if (!middle || !isInView(middle)) return 'It is out of view.';
  const above = elementAt(middle);
  return above ? `${engine().previewNode(above)} lies over it.` : 'It has no place on the page.';
}
