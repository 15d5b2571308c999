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
