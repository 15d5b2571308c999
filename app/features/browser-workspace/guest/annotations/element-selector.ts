import { BROWSER_ANNOTATION_LIMITS } from '../../contract/annotations';

const MOST = BROWSER_ANNOTATION_LIMITS.selectorChars;

function findsOne(selector: string): boolean {
  try {
    return document.querySelectorAll(selector).length === 1;
  } catch {
    return false;
  }
}

function stepOf(element: Element): string {
  const tag = element.localName;
  const twins = [...(element.parentElement?.children ?? [])].filter(
    ({ localName }) => localName === tag,
  );
  return twins.length > 1 ? `${tag}:nth-of-type(${twins.indexOf(element) + 1})` : tag;
}

/** By its id, else by its way from the root, or as much of that as there is room for. */
export function selectorFor(element: Element): string {
  const byId = element.id && `#${CSS.escape(element.id)}`;
  if (byId && byId.length <= MOST && findsOne(byId)) return byId;
  let path = '';
  for (let node: Element | null = element; node; node = node.parentElement) {
    const longer = path ? `${stepOf(node)} > ${path}` : stepOf(node);
    if (longer.length > MOST) break;
    path = longer;
  }
  return path || element.localName.slice(0, MOST);
}
