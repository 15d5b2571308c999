import { wordsOf } from './written-words';

/** What a page writes beside a number, such as the month of a day. */
export type NumberRecord = Record<string, string>;

/** Pagers also count their links, and these move. */
const RECORDING = /^(aria-label|datetime|title|data-(?!.*(idx|index)).+)$/;
const CELLS = 'td,li,[role=cell],[role=gridcell]';
const LONGEST = 120;

/** "Friday, May 1, 2026" is another day than any other. Of "12 likes" there may soon be 13. */
const isDate = (said: string) => /(?<!\d)(19|20)\d\d(?!\d)/.test(said) && /\d+\D+\d/.test(said);

/**
 * Of an element that says nothing but a number, and of its cell. "12" likes may soon be 13, and what is
 * said of seat 12 alone changes when it is taken.
 */
export function recordOf(element: Element): NumberRecord {
  const said = wordsOf(element);
  if (isDate(said)) return { date: said.replace(/\D+/g, ' ').trim() };
  if (!/\d/.test(said) || /\p{L}/u.test(said)) return {};
  const cell = element.parentElement?.closest(CELLS);
  const parts = [...(cell ? [cell] : []), element, ...element.querySelectorAll('*')];
  return Object.fromEntries(
    parts
      .flatMap((part) => [...part.attributes])
      .filter(({ name }) => RECORDING.test(name))
      .map(({ name, value }) => [name, value.slice(0, LONGEST).replaceAll(said, '#')])
      .filter(([, value = '']) => /^#$|\d/.test(value)),
  );
}

/** Another month shows the same number, maybe at the same place and in the same element. */
export function hasOtherRecord(element: Element, record: NumberRecord): boolean {
  const now = recordOf(element);
  return Object.keys(record).some((name) => name in now && now[name] !== record[name]);
}
