import {
  createSearchPattern,
  findMatchRanges,
  type TextRange,
} from '../../../base/common/search-pattern';

interface TextWithHighlightedRangesProps {
  text: string;
  /** The positions to highlight, in ascending order. */
  matches: readonly TextRange[];
}

export function TextWithHighlightedRanges({ text, matches }: TextWithHighlightedRangesProps) {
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

/** A text in which all matches of a search are highlighted. */
export function TextWithHighlightedMatches({
  text,
  searchQuery,
}: {
  text: string;
  searchQuery: string;
}) {
  const matches = searchQuery ? findMatchRanges(text, createSearchPattern(searchQuery)) : [];
  return <TextWithHighlightedRanges text={text} matches={matches} />;
}
