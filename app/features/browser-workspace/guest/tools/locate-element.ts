import type { ElementQuery } from '../../contract/page-tools';
import { findElementsBySelector, getPageAutomationEngine } from './engine';

export interface ElementLocation {
  selector: string;
  /** The position of the element among all matches of the selector. */
  index: number;
  count: number;
}

/** Returns a key for a locator. The locator's index may also be in the selector, as in "button >> nth=2". */
export function getLocatorKey({ selector, index }: ElementQuery): string {
  const [, start = selector, nth] = /^(.*) >> nth=(\d+)$/.exec(selector) ?? [];
  return `${index ?? nth ?? ''} ${start.replace(/^css=/, '')}`;
}

/** Returns whether a locator only says at which position an element is, as in "button >> nth=2" or "li:nth-child(2)". */
export const isPosition = ({ selector, index }: ElementQuery) =>
  index !== undefined || / nth=|:nth-/.test(selector);

function generateSelector(element: Element): { selector: string; elements: Element[] } {
  try {
    return getPageAutomationEngine().generateSelector(element, {
      testIdAttributeName: 'data-testid',
      noText: true,
      omitInternalEngines: true,
    });
  } catch {
    // `generateSelector` throws an error for some elements in shadow trees.
    return { selector: '', elements: [] };
  }
}

/** Finds selectors for elements. Caches its results, so a new instance is needed whenever the page may have changed. */
export class ElementLocator {
  private readonly byTag = new Map<string, Element[]>();

  /**
   * Returns a selector for an element. With `isQuick`, it only uses the tag and the position, because finding a better
   * selector takes long on a large page.
   */
  locate(element: Element, isQuick: boolean): ElementLocation | null {
    if (!isQuick) {
      const { selector, elements } = generateSelector(element);
      const index = elements.indexOf(element);
      if (index >= 0) return { selector, index, count: elements.length };
    }
    const selector = `css=${CSS.escape(element.localName)}`;
    const all = this.byTag.get(selector) ?? findElementsBySelector(selector);
    this.byTag.set(selector, all);
    const index = all.indexOf(element);
    return index < 0 ? null : { selector, index, count: all.length };
  }
}
