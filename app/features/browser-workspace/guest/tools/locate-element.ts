import { findElementsBySelector, getPageAutomationEngine } from './engine';

export interface ElementLocation {
  selector: string;
  /** The position of the element among all matches of the selector. */
  index: number;
  count: number;
}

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
