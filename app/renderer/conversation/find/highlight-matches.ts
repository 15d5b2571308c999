const MATCHES = 'chat-find-match';
const CURRENT = 'chat-find-active';

/** Absent where the page can't mark a text without changing its elements. */
const registry = (): HighlightRegistry | undefined => globalThis.CSS?.highlights;

export function clearHighlights(): void {
  registry()?.delete(MATCHES);
  registry()?.delete(CURRENT);
}

export function highlightMatches(matches: readonly Range[], current: number): void {
  const active = matches[current];
  if (!active || !registry()) {
    clearHighlights();
    return;
  }
  const others = new Highlight();
  for (const match of matches) if (match !== active) others.add(match);
  registry()?.set(MATCHES, others);
  registry()?.set(CURRENT, new Highlight(active));
}
