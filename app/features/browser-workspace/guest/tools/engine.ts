import { ANNOTATION_HOST_ATTRIBUTE } from '../../contract/page-tools';

/** The part of Playwright that the tools use in guest pages. */
export interface AutomationEngine {
  parseSelector(selector: string): unknown;
  /** Returns the matches in document order. */
  querySelectorAll(parsed: unknown, root: Node): Element[];
  elementState(element: Element, state: 'visible' | 'enabled'): { matches: boolean };
  generateSelector(
    element: Element,
    options: { testIdAttributeName: string; noText: boolean; omitInternalEngines: boolean },
  ): { selector: string; elements: Element[] };
  expectHitTarget(point: { x: number; y: number }, element: Element): unknown;
  /** Returns the element as a line of HTML. */
  previewNode(node: Node): string;
}

declare global {
  // The automation engine, which the build bundles into the same script as the page tools.
  var __vostrelEngine: AutomationEngine;
}

export const getPageAutomationEngine = (): AutomationEngine => globalThis.__vostrelEngine;

const isInOverlay = (element: Element) =>
  element.closest(`[${ANNOTATION_HOST_ATTRIBUTE}]`) !== null;

export function findElementsBySelector(selector: string): Element[] {
  const parsed = getPageAutomationEngine().parseSelector(selector);
  return getPageAutomationEngine()
    .querySelectorAll(parsed, document)
    .filter((found) => !isInOverlay(found));
}
