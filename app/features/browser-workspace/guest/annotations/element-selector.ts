import { BROWSER_ANNOTATION_LIMITS } from '../../contract/annotations';

const MOST = BROWSER_ANNOTATION_LIMITS.selectorChars;

function findsOnly(selector: string, element: Element): boolean {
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

function stepOf(element: Element): string {
  const tag = element.localName;
  const siblings = (element.parentNode as ParentNode | null)?.children ?? [];
  const twins = [...siblings].filter(({ localName }) => localName === tag);
  return twins.length > 1 ? `${tag}:nth-of-type(${twins.indexOf(element) + 1})` : tag;
}

/**
 * By its id, else by its way from the root, or as much of that as there is room for. The way leads into
 * components as if what they draw were their children, which is how agents' tools read it.
 */
export function selectorFor(element: Element): string {
  const byId = element.id && `#${CSS.escape(element.id)}`;
  if (byId && byId.length <= MOST && findsOnly(byId, element)) return byId;
  let path = '';
  for (let node: Element | null = element; node; node = parentOf(node)) {
    const longer = path ? `${stepOf(node)} > ${path}` : stepOf(node);
    if (longer.length > MOST) break;
    path = longer;
  }
  return path || element.localName.slice(0, MOST);
}

/** Null where there is no such element, or no such selector. */
export function findBySelector(selector: string): Element | null {
  try {
    const found = document.querySelector(selector);
    if (found) return found;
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
