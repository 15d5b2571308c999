import type { ElementQuery } from '../../contract/page-tools';
import { shortText } from './short-text';
import { Visibility } from './visibility';

interface Named {
  element: WeakRef<Element>;
  text: string;
}

/** What agents have read of. Many selectors count: with a banner that goes they would lead to a neighbour. */
const named = new Map<string, Named>();
const MOST_NAMED = 1000;
const keyOf = ({ selector, index }: ElementQuery) => `${index ?? ''} ${selector}`;

export function noteElement(query: ElementQuery, element: Element, text: string): void {
  if (named.size >= MOST_NAMED) named.clear();
  named.set(keyOf(query), { element: new WeakRef(element), text });
}

/** Null where the query names no single element, or another one than the agent has read of. */
export function pick(found: readonly Element[], query: ElementQuery): Element | null {
  if (query.index === undefined && found.length > 1) return null;
  const candidate = found[query.index ?? 0] ?? null;
  const known = named.get(keyOf(query));
  const element = known?.element.deref();
  if (!known || !candidate) return candidate;
  if (element?.isConnected) return element;
  // The page may have drawn the same one anew.
  return shortText(candidate, new Visibility()) === known.text ? candidate : null;
}
