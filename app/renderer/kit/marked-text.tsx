/*
 * Wraps the matches of a search in mark elements and leaves the text between them as it is.
 */
import { createSearchPattern, findMatchRanges } from '../../../base/common/search-pattern';

/** A text in which stands out what was searched. */
export function MarkedText({ text, searched }: { text: string; searched: string }) {
  // The ranges must be in order without overlap: after 2–4, a match at 6–8 adds the plain text 4–6
  // first. An empty search leaves the text unmarked.
  const places = searched ? findMatchRanges(text, createSearchPattern(searched)) : [];
  return (
    <>
      {places.map(({ start, end }, index) => (
        <span key={start}>
          {text.slice(places[index - 1]?.end ?? 0, start)}
          <mark>{text.slice(start, end)}</mark>
        </span>
      ))}
      {text.slice(places.at(-1)?.end ?? 0)}
    </>
  );
}
