import { clipRectToViewport } from '../../contract/annotation-rects';
import {
  type BrowserAnnotationElement,
  type BrowserAnnotationRect,
  type BrowserAnnotationRegion,
  type BrowserAnnotationTarget,
  BROWSER_ANNOTATION_LIMITS as LIMITS,
} from '../../contract/annotations';
import { ANNOTATION_HOST_ATTRIBUTE } from '../../contract/page-tools';
import { ElementIdentifier } from '../tools/remembered-elements';
import { getShortElementDescription as wordsOnPage } from '../tools/short-text';
import { Visibility } from '../tools/visibility';
import { findBySelector, selectorFor } from './element-selector';
import { FrameShields } from './frame-shields';
import {
  type AnnotationDrag,
  DRAG_THRESHOLD,
  getDraggedRect,
  regionDocumentRect,
} from './gestures';

export const getPageViewport = () => ({ width: window.innerWidth, height: window.innerHeight });

const isPartOfOverlay = (element: Element) =>
  element.closest(`[${ANNOTATION_HOST_ATTRIBUTE}]`) !== null;

/**
 * Returns the innermost element at a point. Returns null if there is only the page itself or the annotation overlay.
 */
export function elementAt(x: number, y: number): Element | null {
  const [top, below] = document.elementsFromPoint(x, y);
  let element = (FrameShields.isShieldHost(top) ? below : top) ?? null;
  if (!element || isPartOfOverlay(element)) return null;
  // If the element has a shadow tree, continues inside it, because `elementsFromPoint` only returns the tree's host.
  for (let root = element.shadowRoot; root; root = element.shadowRoot) {
    const inner = root.elementFromPoint(x, y);
    if (!inner || !root.contains(inner)) break;
    element = inner;
  }
  const isPage = element === document.body || element === document.documentElement;
  return isPage ? null : element;
}

function visibleRect(element: Element): BrowserAnnotationRect | null {
  const { x, y, width, height } = element.getBoundingClientRect();
  return clipRectToViewport({ x, y, width, height }, getPageViewport());
}

/**
 * Normalizes the white space of a text and truncates it. Most of a long text is cut off first, because normalizing the
 * text of a whole page takes long.
 */
const shortText = (text: string | null, maxLength: number): string =>
  (text ?? '')
    .slice(0, 4 * maxLength)
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, maxLength);

let idCount = 0;

/** Creates an ID without `crypto.randomUUID`, which isn't available on pages without HTTPS. */
const makeId = (kind: string): string =>
  `${kind}_${crypto.randomUUID?.() ?? `${Date.now().toString(36)}_${(++idCount).toString(36)}`}`;

const isTooLarge = ({ width, height }: BrowserAnnotationRect) =>
  width * height > LIMITS.maxCaptureArea;

/** Describes an element that the user has selected for a comment. Returns null if it isn't visible or is too large. */
export function elementTarget(element: Element): BrowserAnnotationElement | null {
  const rect = visibleRect(element);
  if (!rect || isTooLarge(rect)) return null;
  const name = ['aria-label', 'alt', 'title']
    .map((each) => element.getAttribute(each))
    .find(Boolean);
  // An `<input>` contains no text that could describe it, so its label is used.
  const fieldLabel =
    element instanceof HTMLInputElement ? wordsOnPage(element, new Visibility()) : '';
  const query = { selector: selectorFor(element) };
  // Remembers the element, so that it can be found again after the page has changed.
  const { selector, row: rowName } = new ElementIdentifier().remember(query, element);
  const row = shortText(rowName, LIMITS.nameChars);
  return {
    kind: 'element',
    id: makeId('element'),
    rect,
    selector,
    tag: element.localName.slice(0, LIMITS.tagChars),
    role: shortText(element.getAttribute('role'), LIMITS.roleChars),
    name: shortText(name ?? fieldLabel, LIMITS.nameChars),
    textPreview: shortText(element.textContent, LIMITS.textChars),
    ...(row && { row }),
  };
}

/** Describes an area that the user has marked for a comment. Returns null if it is too small or too large. */
export function regionTarget(drag: AnnotationDrag): BrowserAnnotationRegion | null {
  const rect = clipRectToViewport(getDraggedRect(drag), getPageViewport());
  if (!rect || Math.min(rect.width, rect.height) < DRAG_THRESHOLD || isTooLarge(rect)) return null;
  const documentRect = regionDocumentRect(rect, window.scrollX, window.scrollY);
  return { kind: 'region', id: makeId('region'), rect, documentRect };
}

function elementOf({ selector }: BrowserAnnotationElement): Element | null {
  const element = findBySelector(selector);
  return element && !isPartOfOverlay(element) ? element : null;
}

/**
 * Returns whether the annotated element no longer exists, for example because the page's code has changed. Areas
 * always exist.
 */
export const isAnnotatedElementMissing = (target: BrowserAnnotationTarget): boolean =>
  target.kind === 'element' && elementOf(target) === null;

/** Scrolls to the target if the user has scrolled away from it while writing the comment. */
export function scrollToTarget(target: BrowserAnnotationTarget): void {
  if (markerRect(target)) return;
  const behavior = 'instant';
  if (target.kind === 'element') elementOf(target)?.scrollIntoView({ block: 'center', behavior });
  else {
    const { x, y } = target.rect;
    window.scrollTo({ left: target.documentRect.x - x, top: target.documentRect.y - y, behavior });
  }
}

/** Returns the current position of the target, or null if it isn't visible. */
export function markerRect(target: BrowserAnnotationTarget): BrowserAnnotationRect | null {
  if (target.kind === 'region') {
    const rect = regionDocumentRect(target.documentRect, -window.scrollX, -window.scrollY);
    return clipRectToViewport(rect, getPageViewport());
  }
  const element = elementOf(target);
  return element && visibleRect(element);
}
