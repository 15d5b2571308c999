import { ANNOTATION_HOST_ATTRIBUTE } from '../../contract/page-tools';
import { engine } from './engine';
import { isField, takesKeysAlone } from './fields';
import { renderedParent } from './page-tree';

/** What is never read, with all that it holds. */
export const UNREAD = `script,style,noscript,template,[${ANNOTATION_HOST_ATTRIBUTE}]`;

function isRendered(element: Element): boolean {
  if (element.matches(UNREAD)) return false;
  const { display, contentVisibility, opacity } = getComputedStyle(element);
  if (display === 'none' || contentVisibility === 'hidden') return false;
  // Libraries draw fields of their own over the real ones, which take the press all the same.
  return Number(opacity) !== 0 || (isField(element) && element.ariaHidden !== 'true');
}

/** Answers for one moment: what it has found of an element holds for all that stands in it. */
export class Visibility {
  private readonly known = new Map<Element, boolean>();

  renderedBranch(node: Element | Text): boolean {
    const unknown: Element[] = [];
    let element = node instanceof Element ? node : renderedParent(node);
    while (element && !this.known.has(element)) {
      unknown.push(element);
      element = renderedParent(element);
    }
    let isShown = element ? this.known.get(element) === true : true;
    for (const each of unknown.reverse()) {
      isShown &&= isRendered(each);
      this.known.set(each, isShown);
    }
    return isShown;
  }

  visibleElement(element: Element): boolean {
    if (!this.renderedBranch(element)) return false;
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
