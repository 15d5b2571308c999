import { engine, findAll } from './engine';

export interface Located {
  selector: string;
  /** Where the element stands among all that the selector finds. */
  index: number;
  count: number;
}

function generateSelector(element: Element): { selector: string; elements: Element[] } {
  try {
    return engine().generateSelector(element, {
      testIdAttributeName: 'data-testid',
      noText: true,
      omitInternalEngines: true,
    });
  } catch {
    // It finds none for some elements in the shadow of others.
    return { selector: '', elements: [] };
  }
}

/** Finds selectors that lead back to elements, for one look at the page. */
export class ElementLocator {
  private readonly byTag = new Map<string, Element[]>();

  /** A good selector takes long to find on a large page; its tag and its place always do. */
  locate(element: Element, isInHaste: boolean): Located | null {
    if (!isInHaste) {
      const { selector, elements } = generateSelector(element);
      const index = elements.indexOf(element);
      // The engine may mean another element, as the button around a picture.
      if (index >= 0) return { selector, index, count: elements.length };
    }
    const selector = `css=${CSS.escape(element.localName)}`;
    const all = this.byTag.get(selector) ?? findAll(selector);
    this.byTag.set(selector, all);
    const index = all.indexOf(element);
    return index < 0 ? null : { selector, index, count: all.length };
  }
}
