const NAME = 'chat-annotation-selection';

/** Absent where the page can't mark a text without changing its elements. */
const registry = (): HighlightRegistry | undefined => globalThis.CSS?.highlights;

/** Keeps a passage marked while the focus, and with it the selection, is elsewhere. */
export function showSelectionHighlight(range: Range): boolean {
  registry()?.set(NAME, new Highlight(range));
  return registry() !== undefined;
}

export const clearSelectionHighlight = (): void => void registry()?.delete(NAME);
