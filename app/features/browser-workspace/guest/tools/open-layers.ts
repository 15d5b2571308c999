import { getCenter } from './click-point';
import { elementAt, getRenderedParent, isWithin } from './page-tree';

/** The distance in pixels between the points at which the page is searched for open dialogs and menus. */
const STEP = 40;
/** The minimum height of a layer, except for lists, which may have a single option. */
const MIN_LAYER_HEIGHT = 60;
const MAX_MS = 60;
/** The maximum distance between a toolbar and the edge of the window, in pixels. */
const MARGIN = 32;
const CONTROLS = 'a[href],button,input,select,textarea,[role],[tabindex]';
const DIALOGS = 'dialog,[role=dialog],[role=alertdialog],[aria-modal=true]';
const MENUS = '[role=menu],[role=listbox],[role=tree],[role=grid]';
const OPENER = '[aria-expanded=true]:is([aria-haspopup],[role=combobox])';

/** Returns whether an element with this rectangle extends along an edge of the window, like a toolbar or a sidebar. */
function isBar({ left, top, right, bottom, width, height }: DOMRect): boolean {
  const isAtEdge = (start: number, end: number, size: number) =>
    start < size / 2 ? start < MARGIN && end < size / 2 : end > size - MARGIN;
  return (
    (width > 0.8 * innerWidth && isAtEdge(top, bottom, innerHeight)) ||
    (height > 0.8 * innerHeight && isAtEdge(left, right, innerWidth))
  );
}

/**
 * Returns whether an element is probably a popup: it has a z-index, and is either a child of the body or extends beyond
 * its positioned parent.
 */
function isProbablyPopup(box: Element, rect: DOMRect): boolean {
  if (!(Number(getComputedStyle(box).zIndex) > 0)) return false;
  let outer = box;
  while (outer.parentElement && outer.parentElement !== document.body) outer = outer.parentElement;
  if (outer === box || outer.getBoundingClientRect().height === 0) return true;
  const parentRect = (box as HTMLElement).offsetParent?.getBoundingClientRect();
  return (
    parentRect !== undefined &&
    (rect.top >= parentRect.top ? rect.bottom - parentRect.bottom : parentRect.top - rect.top) >
      MIN_LAYER_HEIGHT / 2
  );
}

/**
 * Returns whether an element is a layer, such as a dialog or menu. "perhaps" means that the element only counts as a
 * layer if it covers other elements.
 */
function kindOf(box: Element): 'layer' | 'perhaps' | 'none' {
  if (box.matches(DIALOGS)) return 'layer';
  if (!/absolute|fixed/.test(getComputedStyle(box).position)) return 'none';
  const rect = box.getBoundingClientRect();
  const hasMenu = box.matches(MENUS) || box.querySelector(MENUS) !== null;
  const isTooSmall = rect.height < MIN_LAYER_HEIGHT || box.querySelectorAll(CONTROLS).length < 2;
  if ((isTooSmall && !hasMenu) || isBar(rect)) return 'none';
  if (isProbablyPopup(box, rect)) return 'layer';
  const isPart = rect.width * rect.height < (innerWidth * innerHeight) / 2;
  const opener = isPart && hasMenu && document.querySelector(OPENER);
  return opener && !isWithin(opener, box) ? 'layer' : 'perhaps';
}

const isReadOrUsed = (element: Element) =>
  element.matches(CONTROLS) ||
  [...element.childNodes].some((node) => node instanceof Text && node.data.trim() !== '');

const covers = (box: Element, stack: readonly Element[]) =>
  stack.some((each) => !isWithin(each, box) && !isWithin(box, each) && isReadOrUsed(each));

function isAbove(layer: Element, other: Element): boolean {
  if (isWithin(layer, other) || isWithin(other, layer)) return isWithin(layer, other);
  const [one, two] = [layer.getBoundingClientRect(), other.getBoundingClientRect()];
  const x = (Math.max(one.left, two.left) + Math.min(one.right, two.right)) / 2;
  const y = (Math.max(one.top, two.top) + Math.min(one.bottom, two.bottom)) / 2;
  const stack = document.elementsFromPoint(x, y);
  const [first, second] = [layer, other].map((box) =>
    stack.findIndex((each) => isWithin(each, box)),
  );
  return first !== undefined && second !== undefined && first >= 0 && first < second;
}

/** Returns the open dialogs, menus, lists and calendars, beginning with the topmost one. */
export function findOpenOverlays(): Element[] {
  const endsAt = performance.now() + MAX_MS;
  const kinds = new Map<Element, ReturnType<typeof kindOf>>();
  const findLayersAt = ({ x, y }: { x: number; y: number }) => {
    for (let element = elementAt({ x, y }); element; element = getRenderedParent(element)) {
      let kind = kinds.get(element) ?? kindOf(element);
      // An element that may be a layer (an overlay) counts as one if it covers other elements at any of the tested
      // points.
      if (kind === 'perhaps' && covers(element, document.elementsFromPoint(x, y))) kind = 'layer';
      kinds.set(element, kind);
    }
  };
  // The browser has no list of open menus and dialogs, so this examines the elements at the points of a grid.
  for (let y = STEP / 2; y < innerHeight && performance.now() < endsAt; y += STEP) {
    for (let x = STEP / 2; x < innerWidth; x += STEP) findLayersAt({ x, y });
  }
  // A list with a single option may lie between these points.
  for (const menu of document.querySelectorAll(MENUS)) {
    if (performance.now() < endsAt) findLayersAt(getCenter(menu));
  }
  const layers: Element[] = [];
  for (const [element, kind] of kinds) {
    if (kind !== 'layer') continue;
    const insertIndex = layers.findIndex((other) => isAbove(element, other));
    layers.splice(insertIndex < 0 ? layers.length : insertIndex, 0, element);
  }
  return layers;
}
