import { ANNOTATION_HOST_ATTRIBUTE } from '../../contract/page-tools';
import { getCenter, isClickPossibleAt, isInView } from './click-point';
import { getPageAutomationEngine } from './engine';
import { hasEditContext, isField } from './fields';
import { getRenderedParent } from './page-tree';

/** Elements whose content is never read. */
export const IGNORED_ELEMENTS = `script,style,noscript,template,[${ANNOTATION_HOST_ATTRIBUTE}]`;

/** How an element is rendered. A transparent one can't be seen, but may still receive clicks. */
type Drawn = 'seen' | 'transparent' | 'not';

const isUsableField = (element: Element) => isField(element) && element.ariaHidden !== 'true';

function drawnAs(element: Element): Drawn {
  if (element.matches(IGNORED_ELEMENTS)) return 'not';
  const { display, contentVisibility, opacity } = getComputedStyle(element);
  if (display === 'none' || contentVisibility === 'hidden') return 'not';
  // A transparent native field counts as visible, because some libraries cover it with their own elements, but let it
  // receive the clicks.
  return Number(opacity) !== 0 || isUsableField(element) ? 'seen' : 'transparent';
}

/**
 * Returns whether a field in a transparent element can be clicked. This is true for an empty field that lies under its
 * label, but not for a field in a closed menu.
 */
function isClickable(field: Element): boolean {
  const middle = getCenter(field);
  return isInView(middle)
    ? isClickPossibleAt(middle, field)
    : getComputedStyle(field).pointerEvents !== 'none';
}

/**
 * Determines which elements are visible. Caches its results, so a new instance is needed whenever the page may have
 * changed.
 */
export class Visibility {
  private readonly known = new Map<Element, Drawn>();

  /** Returns whether a node and all its parents are rendered, and none of them is transparent. */
  renderedBranch = (node: Element | Text): boolean => this.drawnAs(node) === 'seen';

  /**
   * Returns whether an element is rendered. Also true for transparent elements, because they may contain fields that
   * can be used.
   */
  isRendered = (element: Element): boolean => this.drawnAs(element) !== 'not';

  private drawnAs(node: Element | Text): Drawn {
    const unknown: Element[] = [];
    let element = node instanceof Element ? node : getRenderedParent(node);
    while (element && !this.known.has(element)) {
      unknown.push(element);
      element = getRenderedParent(element);
    }
    let drawn = (element && this.known.get(element)) ?? 'seen';
    for (const each of unknown.reverse()) {
      const own = drawn === 'not' ? drawn : drawnAs(each);
      if (own !== 'seen') drawn = own;
      this.known.set(each, drawn);
    }
    return drawn;
  }

  visibleElement(element: Element): boolean {
    const drawn = this.drawnAs(element);
    if (drawn === 'not' || (drawn === 'transparent' && !isUsableField(element))) return false;
    if (drawn === 'transparent' && !isClickable(element)) return false;
    // An empty code editor counts as visible, although its element may have no width.
    return (
      hasEditContext(element) || getPageAutomationEngine().elementState(element, 'visible').matches
    );
  }

  isTextVisible(text: Text): boolean {
    const parent = text.parentElement;
    return (
      parent !== null &&
      this.renderedBranch(parent) &&
      getComputedStyle(parent).visibility === 'visible'
    );
  }
}
