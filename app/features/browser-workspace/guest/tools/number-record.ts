import { childrenOf, renderedParent } from './page-tree';
import { wordsOf, writtenTexts } from './written-words';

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

const TABLES = 'tbody,table,[role=rowgroup],[role=grid],[role=table]';
/** Its weeks, or else its days; what is longer is no month, and takes long to read. */
const MOST_DAYS = 60;
const A_NAME = /\p{L}|\d{4}/u;
const YEAR = /(?<!\d)(?:19|20)\d\d(?!\d)/;
const MONTH = /^\d\d?\D(?:19|20)\d\d$/;
/** Its head, and a box around both. */
const MOST_AROUND = 4;

/** The table that an element is in, if it says nothing but numbers, as a calendar does. */
export function numbersAround(element: Element): Element | null {
  const table = element.closest(TABLES);
  if (!table || table.childElementCount > MOST_DAYS) return null;
  return /\p{L}/u.test(table.textContent) ? null : table;
}

/** Such as "June 2026" over days, in the nearest box around their table that says a year there. */
function headingOf(element: Element): NumberRecord {
  const table = numbersAround(element);
  // "June 5, 2026" is the day that was chosen last, and "06/2026" is a month.
  const isHeading = (text: string) => A_NAME.test(text) && (!DATE.test(text) || MONTH.test(text));
  let heading: string[] = [];
  let part: Element | null = table;
  for (let height = 0; part && height < MOST_AROUND; height++) {
    const box = renderedParent(part);
    const siblings = box ? Array.from(childrenOf(box)) : [];
    const above = siblings.slice(0, Math.max(0, siblings.indexOf(part)));
    heading = [...writtenTexts(above, new Set()).filter(isHeading), ...heading];
    if (heading.some((text) => YEAR.test(text))) return { heading: heading.join(' ') };
    part = box;
  }
  return {};
}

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
  const written = parts
    .flatMap((part) => [...part.attributes])
    .filter(({ name, value }) => (WRITTEN.test(name) ? DATE.test(value) : RECORDING.test(name)))
    .map(({ name, value }) => [name, value.slice(0, LONGEST).replaceAll(said, '#')])
    .filter(([, value = '']) => /^#$|\d/.test(value));
  const isTold = written.some(([, value = '']) => /\d/.test(value));
  return { ...Object.fromEntries(written), ...(!isTold && headingOf(element)) };
}

/** Another month shows the same number, maybe at the same place and in the same element. */
export const isOtherRecord = (now: NumberRecord, before: NumberRecord): boolean =>
  Object.keys(before).some((name) => name in now && now[name] !== before[name]);
