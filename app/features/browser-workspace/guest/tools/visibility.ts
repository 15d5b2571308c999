import { ANNOTATION_HOST_ATTRIBUTE } from '../../contract/page-tools';
import { engine } from './engine';
import { isField, takesKeysAlone } from './fields';
import { renderedParent } from './page-tree';
import { isInView, isReached, middleOf } from './press-place';

/** What is never read, with all that it holds. */
export const UNREAD = `script,style,noscript,template,[${ANNOTATION_HOST_ATTRIBUTE}]`;

/** What is transparent can't be seen, and may take a press all the same. */
type Drawn = 'seen' | 'transparent' | 'not';

const isOfferedField = (element: Element) => isField(element) && element.ariaHidden !== 'true';

function drawnAs(element: Element): Drawn {
  if (element.matches(UNREAD)) return 'not';
  const { display, contentVisibility, opacity } = getComputedStyle(element);
  if (display === 'none' || contentVisibility === 'hidden') return 'not';
  // Libraries draw fields of their own over the real ones, which take the press all the same.
  return Number(opacity) !== 0 || isOfferedField(element) ? 'seen' : 'transparent';
}

/** An empty field may lie under its label in a transparent box; those of closed menus are out of reach. */
function takesPress(field: Element): boolean {
  const middle = middleOf(field);
  return isInView(middle)
    ? isReached(middle, field)
    : getComputedStyle(field).pointerEvents !== 'none';
}

/** Answers for one moment: what it has found of an element holds for all that stands in it. */
export class Visibility {
  private readonly known = new Map<Element, Drawn>();

  /** It can be seen, with all that it stands in. */
  renderedBranch = (node: Element | Text): boolean => this.drawnAs(node) === 'seen';

  /** Fields may be in it. */
  isDrawn = (element: Element): boolean => this.drawnAs(element) !== 'not';

  private drawnAs(node: Element | Text): Drawn {
    const unknown: Element[] = [];
    let element = node instanceof Element ? node : renderedParent(node);
    while (element && !this.known.has(element)) {
      unknown.push(element);
      element = renderedParent(element);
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
    if (drawn === 'not' || (drawn === 'transparent' && !isOfferedField(element))) return false;
    if (drawn === 'transparent' && !takesPress(element)) return false;
    // It is as wide as what is being written there.
    return takesKeysAlone(element) || engine().elementState(element, 'visible').matches;
  }

  /** The text can be read where it stands. */
  visibleText(text: Text): boolean {
    const parent = text.parentElement;
    return (
      parent !== null &&
      this.renderedBranch(parent) &&
      getComputedStyle(parent).visibility === 'visible'
    );
  }
}
