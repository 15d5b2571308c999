interface Range {
  start: number;
  end: number;
}

const escapeForPattern = (text: string) => text.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');

/** Where the text says the query, in whatever letter case. */
export function highlightQueryMatches(text: string, query: string): Range[] {
  if (!query) return [];
  const matches = text.matchAll(new RegExp(escapeForPattern(query), 'giu'));
  return [...matches].map(({ index, 0: match }) => ({ start: index, end: index + match.length }));
}

/** The service counts whole characters, of which some are two long in a text. */
export function highlightRanges(text: string, ranges: readonly Range[]): Range[] {
  const places = [0];
  for (const character of text) places.push((places.at(-1) ?? 0) + character.length);
  const placeOf = (count: number) => places[Math.max(0, Math.min(count, places.length - 1))] ?? 0;
  const merged: Range[] = [];
  const inText = ranges
    .map(({ start, end }) => ({ start: placeOf(start), end: placeOf(end) }))
    .filter(({ start, end }) => end > start)
    .sort((a, b) => a.start - b.start);
  for (const { start, end } of inText) {
    const last = merged.at(-1);
    if (last && start <= last.end) last.end = Math.max(last.end, end);
    else merged.push({ start, end });
  }
  return merged;
}

/** A text in which some places stand out. */
export function MarkedText({ text, ranges }: { text: string; ranges: readonly Range[] }) {
  return (
    <>
      {ranges.map(({ start, end }, index) => (
        <span key={start}>
          {text.slice(ranges[index - 1]?.end ?? 0, start)}
          <mark className="chat-search-modal__match">{text.slice(start, end)}</mark>
        </span>
      ))}
      {text.slice(ranges.at(-1)?.end ?? 0)}
    </>
  );
}
