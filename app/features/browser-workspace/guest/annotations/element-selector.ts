import { BROWSER_ANNOTATION_LIMITS } from '../../contract/annotations';

const MAX_LENGTH = BROWSER_ANNOTATION_LIMITS.selectorChars;

function matchesOnly(selector: string, element: Element): boolean {
  try {
    const [found, ...others] = document.querySelectorAll(selector);
    return found === element && others.length === 0;
  } catch {
    return false;
  }
}

function parentOf(element: Element): Element | null {
  const root = element.parentNode;
  return root instanceof ShadowRoot ? root.host : element.parentElement;
}

function getPathStep(element: Element): string {
  const tag = element.localName;
  const siblings = (element.parentNode as ParentNode | null)?.children ?? [];
  const sameTagSiblings = [...siblings].filter(({ localName }) => localName === tag);
  return sameTagSiblings.length > 1
    ? `${tag}:nth-of-type(${sameTagSiblings.indexOf(element) + 1})`
    : tag;
}

/**
 * Returns a CSS selector for the element: its ID if that is unique, and otherwise the path from the root. If the path
 * is too long, only its last part is returned. Elements in a shadow tree are treated as children of its host, as in the
 * agents' tools.
 */
export function selectorFor(element: Element): string {
  const byId = element.id && `#${CSS.escape(element.id)}`;
  if (byId && byId.length <= MAX_LENGTH && matchesOnly(byId, element)) return byId;
  let path = '';
  for (let node: Element | null = element; node; node = parentOf(node)) {
    const extendedPath = path ? `${getPathStep(node)} > ${path}` : getPathStep(node);
    if (extendedPath.length > MAX_LENGTH) break;
    path = extendedPath;
  }
  return path || element.localName.slice(0, MAX_LENGTH);
}

/**
 * Returns the first element that matches a selector from `selectorFor`, including elements in shadow trees. Returns
 * null if there is none or the selector is invalid.
 */
export function findBySelector(selector: string): Element | null {
  try {
    const found = document.querySelector(selector);
    if (found) return found;
    // Follows the path step by step, because `querySelector` doesn't search shadow trees.
    let nodes: ParentNode[] = [document];
    for (const step of selector.split(' > ')) {
      nodes = nodes
        .flatMap((node) => [node, (node as Element).shadowRoot ?? []].flat())
        .flatMap(({ children }) => [...children].filter((child) => child.matches(step)));
    }
    return (nodes[0] as Element) ?? null;
  } catch {
    return null;
  }
}
