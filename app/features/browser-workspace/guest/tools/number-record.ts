import { wordsOf } from './written-words';

/** What a page writes beside a number, such as the month of a day. */
export type NumberRecord = Record<string, string>;

/** Pagers also count their links, and these move. */
const RECORDING = /^(datetime|data-(?!.*(idx|index)).+)$/;
/** Of a basket these say how much is in it. */
const WRITTEN = /^(aria-label|title)$/;
const CELLS = 'td,li,[role=cell],[role=gridcell]';
const LONGEST = 120;

/** "Friday, May 1, 2026" is another day than any other. */
const DATE = /(?:\d+\D)?\d+\D{1,20}(?<!\d)(?:19|20)\d\d(?!\d)|(?<!\d)(?:19|20)\d\d\D\d+\D\d+/;
/** What tells events apart; of the "12 likes" beside it there may soon be 13. */
const DATES_AND_TIMES = new RegExp(`${DATE.source}|\\d+:\\d\\d|\\d+ ?[ap]m\\b`, 'gi');

/**
 * Of an element that says nothing but a number, and of its cell. "12" likes may soon be 13, and what is
 * said of seat 12 alone changes when it is taken.
 */
export function recordOf(element: Element): NumberRecord {
  const said = wordsOf(element);
  if (DATE.test(said)) {
    return { date: (said.match(DATES_AND_TIMES) ?? []).join(' ').replace(/\D+/g, ' ') };
  }
  if (!/\d/.test(said) || /\p{L}/u.test(said)) return {};
  const cell = element.parentElement?.closest(CELLS);
  const parts = [...(cell ? [cell] : []), element, ...element.querySelectorAll('*')];
  return Object.fromEntries(
    parts
      .flatMap((part) => [...part.attributes])
      .filter(({ name, value }) => (WRITTEN.test(name) ? DATE.test(value) : RECORDING.test(name)))
      .map(({ name, value }) => [name, value.slice(0, LONGEST).replaceAll(said, '#')])
      .filter(([, value = '']) => /^#$|\d/.test(value)),
  );
}

/** Another month shows the same number, maybe at the same place and in the same element. */
export function hasOtherRecord(element: Element, record: NumberRecord): boolean {
  const now = recordOf(element);
  return Object.keys(record).some((name) => name in now && now[name] !== record[name]);
}
