const NAME = 'chat-annotation-selection';

/** Returns the registry for highlights, or undefined if the browser doesn't support the CSS Custom Highlight API. */
const registry = (): HighlightRegistry | undefined => globalThis.CSS?.highlights;

/**
 * Highlights a passage even if another element has the focus, because the browser then shows no text selection. Returns
 * false if the browser doesn't support highlights.
 */
export function showSelectionHighlight(range: Range): boolean {
  registry()?.set(NAME, new Highlight(range));
  return registry() !== undefined;
}

export const clearSelectionHighlight = (): void => void registry()?.delete(NAME);
