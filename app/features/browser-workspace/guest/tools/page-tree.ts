/** Functions for the flat tree of a page: the tree as it is rendered, with shadow trees and slotted nodes in place. */

export function getRenderedParent(node: Element | Text): Element | null {
  if (node.assignedSlot) return node.assignedSlot;
  const { parentNode } = node;
  if (parentNode instanceof ShadowRoot) return parentNode.host;
  return parentNode instanceof Element ? parentNode : null;
}

/** Returns an element and all its ancestors, from the element itself to the root of the page. */
export function getElementAndAncestors(element: Element): Element[] {
  const boxes: Element[] = [];
  for (let box: Element | null = element; box; box = getRenderedParent(box)) boxes.push(box);
  return boxes;
}

/** Returns the rendered children of an element in reading order. */
export function getRenderedChildren(element: Element): ArrayLike<Node> {
  if (element instanceof HTMLTextAreaElement) return [];
  if (element instanceof HTMLSlotElement) {
    const assigned = element.assignedNodes({ flatten: true });
    if (assigned.length > 0) return assigned;
  }
  return (element.shadowRoot ?? element).childNodes;
}

/** Returns the innermost element at a point, also inside shadow trees. */
export function elementAt({ x, y }: { x: number; y: number }): Element | null {
  let innermost = document.elementFromPoint(x, y);
  while (innermost?.shadowRoot) {
    const inner = innermost.shadowRoot.elementFromPoint(x, y);
    if (!inner || inner === innermost) break;
    innermost = inner;
  }
  return innermost;
}

export function isWithin(element: Element, container: Element): boolean {
  for (let each: Element | null = element; each; each = getRenderedParent(each)) {
    if (each === container) return true;
  }
  return false;
}

/** Returns all elements with a tag name, including those in shadow trees. */
export function findElementsByTag(localName: string, root: ParentNode = document): Element[] {
  const elements: Element[] = [];
  for (const element of root.querySelectorAll('*')) {
    if (element.localName === localName) elements.push(element);
    if (element.shadowRoot) elements.push(...findElementsByTag(localName, element.shadowRoot));
  }
  return elements;
}
