import { ANNOTATION_HOST_ATTRIBUTE } from '../../contract/page-tools';
import { engine } from './engine';

/** What is never read, with all that it holds. */
export const UNREAD = `script,style,noscript,template,[${ANNOTATION_HOST_ATTRIBUTE}]`;

/** Where the node is drawn, which slots and shadow trees make another place than where it stands. */
function renderedParent(node: Element | Text): Element | null {
  if (node.assignedSlot) return node.assignedSlot;
  const { parentNode } = node;
  if (parentNode instanceof ShadowRoot) return parentNode.host;
  return parentNode instanceof Element ? parentNode : null;
}

function isRendered(element: Element): boolean {
  if (element.matches(UNREAD)) return false;
  const { display, contentVisibility, opacity } = getComputedStyle(element);
  return display !== 'none' && contentVisibility !== 'hidden' && Number(opacity) !== 0;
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
    return this.renderedBranch(element) && engine().elementState(element, 'visible').matches;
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
