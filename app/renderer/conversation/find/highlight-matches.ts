const MATCHES = 'chat-find-match';
const CURRENT = 'chat-find-active';
/** Separate from the matches, because the find bar may be open at the same time. */
const PASSAGE = 'chat-search-passage';

/** Returns the registry of the CSS Custom Highlight API, or undefined if the browser doesn't support it. */
const getRegistry = (): HighlightRegistry | undefined => globalThis.CSS?.highlights;

export function clearHighlights(): void {
  getRegistry()?.delete(MATCHES);
  getRegistry()?.delete(CURRENT);
}

export function highlightMatches(matches: readonly Range[], currentMatch: Range | null): void {
  clearHighlights();
  if (!getRegistry()) return;
  const others = new Highlight();
  for (const match of matches) if (match !== currentMatch) others.add(match);
  if (others.size > 0) getRegistry()?.set(MATCHES, others);
  if (currentMatch) getRegistry()?.set(CURRENT, new Highlight(currentMatch));
}

/** Highlights the passage that the user has chosen in the search results. Pass null to remove the highlight. */
export function highlightPassage(passage: Range | null): void {
  if (passage && getRegistry()) getRegistry()?.set(PASSAGE, new Highlight(passage));
  else getRegistry()?.delete(PASSAGE);
}
