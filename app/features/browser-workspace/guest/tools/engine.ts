import { ANNOTATION_HOST_ATTRIBUTE } from '../../contract/page-tools';

/** The automation engine's script, as far as our tools use it. */
export interface AutomationEngine {
  parseSelector(selector: string): unknown;
  /** In document order. */
  querySelectorAll(parsed: unknown, root: Node): Element[];
  elementState(element: Element, state: 'visible' | 'enabled'): { matches: boolean };
  generateSelector(
    element: Element,
    options: { testIdAttributeName: string; noText: boolean; omitInternalEngines: boolean },
  ): { selector: string; elements: Element[] };
  /** "done" when a press at the point reaches the element. */
  expectHitTarget(point: { x: number; y: number }, element: Element): unknown;
  /** The element as a line of markup. */
  previewNode(node: Node): string;
}

declare global {
  // The build puts it beside our own script.
  var __vostrelEngine: AutomationEngine;
}

export const engine = (): AutomationEngine => globalThis.__vostrelEngine;

const isOurs = (element: Element) => element.closest(`[${ANNOTATION_HOST_ATTRIBUTE}]`) !== null;

export function findAll(selector: string): Element[] {
  const parsed = engine().parseSelector(selector);
  return engine()
    .querySelectorAll(parsed, document)
    .filter((found) => !isOurs(found));
}
