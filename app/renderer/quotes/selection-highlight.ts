const NAME = 'chat-annotation-selection';

/** Returns the registry for highlights, or undefined if the browser doesn't support the CSS Custom Highlight API. */
const registry = (): HighlightRegistry | undefined => globalThis.CSS?.highlights;

/**
 * Keeps a passage highlighted while another element has the focus. Returns false if the browser doesn't support this.
 */
export function showSelectionHighlight(range: Range): boolean {
  registry()?.set(NAME, new Highlight(range));
  return registry() !== undefined;
}

export const clearSelectionHighlight = (): void => void registry()?.delete(NAME);
