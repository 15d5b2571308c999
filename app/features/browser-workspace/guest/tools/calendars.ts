import { collectDistinctTexts } from './element-texts';

export const CALENDARS = 'table,[role=grid],[role=table]';
/** The maximum number of cells in a month: six weeks with seven days and a week number each. */
const MAX_DAYS = 48;

/** Returns all days of the calendar that an element is in, or an empty text if it isn't in one. */
export function readDaysOfCalendarAroundElement(element?: Element | null): string {
  const calendar = element?.closest(CALENDARS);
  const days =
    calendar?.localName === 'table'
      ? calendar.getElementsByTagName('td')
      : calendar?.querySelectorAll('[role=gridcell],[role=cell]');
  if (!days?.length || days.length > MAX_DAYS) return '';
  const texts = Array.from(days, ({ textContent }) => textContent.trim());
  return texts.every((text) => /^\d{0,2}$/.test(text)) ? texts.join(' ') : '';
}

/** Returns whether a button is in a calendar header that contains only buttons, all with different labels. */
export function isInCalendarHeader(element: Element): boolean {
  const header = element.closest(':has(+ * td)');
  if (!header || !readDaysOfCalendarAroundElement(header.nextElementSibling?.querySelector('td')))
    return false;
  const buttons = [...header.querySelectorAll('button[aria-label]')];
  const same = buttons.filter(({ ariaLabel }) => ariaLabel === element.ariaLabel);
  return same.length === 1 && !collectDistinctTexts(header, new Set(buttons)).some(Boolean);
}
