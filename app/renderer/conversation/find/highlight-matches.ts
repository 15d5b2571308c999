const MATCHES = 'chat-find-match';
const CURRENT = 'chat-find-active';

/** Absent where the page can't mark a text without changing its elements. */
const registry = (): HighlightRegistry | undefined => globalThis.CSS?.highlights;

export function clearHighlights(): void {
  registry()?.delete(MATCHES);
  registry()?.delete(CURRENT);
}

export function highlightMatches(matches: readonly Range[], active: Range | null): void {
  clearHighlights();
  if (!registry()) return;
  const others = new Highlight();
  for (const match of matches) if (match !== active) others.add(match);
  if (others.size > 0) registry()?.set(MATCHES, others);
  if (active) registry()?.set(CURRENT, new Highlight(active));
}
