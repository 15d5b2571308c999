import { createSearchPattern, findMatchRanges } from '../../../base/common/search-pattern';

/** A text in which all matches of a search are highlighted. */
export function TextWithHighlightedMatches({
  text,
  searchQuery,
}: {
  text: string;
  searchQuery: string;
}) {
  const matches = searchQuery ? findMatchRanges(text, createSearchPattern(searchQuery)) : [];
  return (
    <>
      {matches.map(({ start, end }, index) => (
        <span key={start}>
          {text.slice(matches[index - 1]?.end ?? 0, start)}
          <mark>{text.slice(start, end)}</mark>
        </span>
      ))}
      {text.slice(matches.at(-1)?.end ?? 0)}
    </>
  );
}
