/*
 * Resolves a request to one select element and its wanted options, then either selects them or
 * checks that an earlier selection still holds. The presence of a token chooses between the two
 * modes, which share the element lookup. Conditions that may still change, such as a disabled
 * select or options that haven't loaded, give a pending outcome, while ambiguous requests fail at
 * once. Focusing can run page code, so the selecting mode repeats its checks between the focus and
 * the change.
 */
import type { PageOutcome, SelectionRequest } from '../../contract/page-tools';
import { getPageAutomationEngine } from './engine';
import { prepareForTyping } from './entered-words';
import { blurFocusedField } from './focused-field';
import { dispatchChangeEvents, failed, isToolCallAllowedToEditPage, pending } from './page-changes';
import { findElements } from './remembered-elements';
import { Visibility } from './visibility';

const SINGLE_SELECT_ERROR = [
  'invalid_selection',
  'A single select requires exactly one option.',
] as const;

const isEnabled = (option: HTMLOptionElement) => {
  const { parentElement } = option;
  // `option.disabled` reflects only the option's own attribute, so a disabled group has to be
  // checked separately.
  const isGroupOff = parentElement instanceof HTMLOptGroupElement && parentElement.disabled;
  return !option.disabled && !isGroupOff;
};

/**
 * Runs both before and after the select is focused. The new `Visibility` keeps the second check
 * independent of the first.
 */
const isUsable = (select: HTMLSelectElement) =>
  new Visibility().visibleElement(select) &&
  getPageAutomationEngine().elementState(select, 'enabled').matches;

/** Returns all matching options for each requested value or label. */
function matchOptions(select: HTMLSelectElement, { values, labels }: SelectionRequest) {
  // Values take precedence: if there are any, the labels play no part in the matching.
  const [wanted, property] =
    values.length > 0 ? [values, 'value' as const] : [labels, 'label' as const];
  const options = [...select.options];
  // Keeps one entry per requested text, even an empty one, so that callers can tell which text had
  // no match or several.
  return wanted.map((text) => options.filter((option) => option[property] === text));
}

const MAX_SUGGESTIONS = 3;

/**
 * Returns how similar two texts are: 2 if they only differ in case, 1 if one contains the other, and less otherwise.
 */
function getSimilarity(one: string, other: string): number {
  const [a, b] = [one.toLowerCase().trim(), other.toLowerCase().trim()];
  if (a === b) return 2;
  if (a && b && (a.includes(b) || b.includes(a))) return 1;
  // Splits a text into its distinct neighboring pairs, plus the last character alone. “march”
  // gives ma, ar, rc, ch, h and “may” gives ma, ay, y. They share one pair, so the similarity is 2
  // * 1 / (5 + 3) = 0.25.
  const pairs = (text: string) => new Set([...text].map((_, at) => text.slice(at, at + 2)));
  const [first, second] = [pairs(a), pairs(b)];
  const shared = [...first].filter((pair) => second.has(pair)).length;
  return (2 * shared) / (first.size + second.size || 1);
}

function describeSimilarOptions({ options }: HTMLSelectElement, wanted: string): string {
  const rank = ({ label, value }: HTMLOptionElement) =>
    Math.max(getSimilarity(label, wanted), getSimilarity(value, wanted));
  return [...options]
    .sort((one, other) => rank(other) - rank(one))
    .slice(0, MAX_SUGGESTIONS)
    .map(({ label, value }) => `${JSON.stringify(label)} (value ${JSON.stringify(value)})`)
    .join(', ');
}

/**
 * Compares by identity and in order, for texts as well as for option elements.
 */
const isSame = (one: readonly unknown[], other: readonly unknown[]) =>
  one.length === other.length && one.every((each, index) => each === other[index]);

/** Checks whether the page has kept the selected options, which have the values in `expected`. */
function verifySelection(
  select: HTMLSelectElement,
  { labels, expected = [] }: SelectionRequest,
  matchCount: number,
): PageOutcome {
  const selected = [...select.selectedOptions];
  const values = selected.map(({ value }) => value);
  const hasLabel = (text: string) => selected.filter(({ label }) => label === text).length === 1;
  // Labels are checked in addition to the values, because options with different labels can have
  // the same value.
  const areLabelsKept =
    labels.length === 0 || (selected.length === labels.length && labels.every(hasLabel));
  return areLabelsKept && isSame(values, expected)
    ? { status: 'done', matchCount, values }
    : failed(
        matchCount,
        'selection_not_applied',
        'The application did not retain the requested selection.',
      );
}

/** Selects options of a native `<select>`. Without an authorization token, only checks whether they are selected. */
export function selectOptions(request: SelectionRequest): PageOutcome {
  const { matches: found, element: select, lost } = findElements(request);
  const matchCount = found.length;
  const fail = (code: string, message: string) => failed(matchCount, code, message);
  if (request.index === undefined && matchCount > 1) {
    return fail(
      'ambiguous_locator',
      'Locator matched multiple elements; use a unique locator or index.',
    );
  }
  if (!select) return pending(matchCount, lost);
  if (!(select instanceof HTMLSelectElement)) {
    return fail(
      'unsupported_element',
      'browser_select_option requires a native select; use browser_click for custom dropdowns.',
    );
  }
  if (request.token === undefined) return verifySelection(select, request, matchCount);

  if (!isUsable(select)) {
    // Leaving a field can trigger page code that enables the select. This affects the page, so it
    // needs a valid token too.
    if (select.matches(':disabled') && isToolCallAllowedToEditPage(request.token))
      blurFocusedField();
    return pending(matchCount);
  }
  const matches = matchOptions(select, request);
  // Counts requested texts, not options found. It's a function because `multiple` is read again
  // after focusing.
  const hasTooManyOptions = () => !select.multiple && matches.length > 1;
  if (hasTooManyOptions()) return fail(...SINGLE_SELECT_ERROR);
  if (matches.some(({ length }) => length > 1)) {
    return fail('ambiguous_option', 'An option value or label matched more than one option.');
  }
  // Indexes past the end of `matches` give undefined rather than 0, so labels that were ignored in
  // favor of values aren't reported as missing.
  const missing = [...request.values, ...request.labels].find((_, at) => matches[at]?.length === 0);
  // The page may still be loading its options, so a missing option isn't an error yet.
  if (missing !== undefined && select.options.length > 0) {
    const nearest = describeSimilarOptions(select, missing);
    const reason = `The list has no option ${JSON.stringify(missing)}. Similar options: ${nearest}.`;
    return { ...pending(matchCount), missingOptionError: reason };
  }
  const options = matches.flat();
  // Each text has at most one match here, so fewer options than texts means that something is
  // missing, as when the list is still empty (0 < 1).
  if (options.length < matches.length || !options.every(isEnabled)) return pending(matchCount);

  if (!isToolCallAllowedToEditPage(request.token)) {
    return fail('browser_operation_cancelled', 'Selection was cancelled before execution.');
  }
  // Focus handlers run before this call returns, and may replace the select, rebuild its options
  // or disable it.
  select.focus();
  if (!select.isConnected) {
    return fail('selection_not_applied', 'The select was replaced while focusing.');
  }
  const isUnchanged =
    !hasTooManyOptions() &&
    isSame(matchOptions(select, request).flat(), options) &&
    isUsable(select) &&
    options.every(isEnabled);
  if (!isUnchanged) {
    return fail(
      'selection_not_applied',
      'The select or its options became unavailable while focusing.',
    );
  }
  if (!isToolCallAllowedToEditPage(request.token)) {
    return fail('browser_operation_cancelled', 'Selection was cancelled while focusing.');
  }
  // Takes the options in list order without duplicates. Requesting “c” and “a” from a, b, c
  // returns the values a, c, which is also the order in which `verifySelection` reads them.
  const chosen = [...select.options].filter((option) => options.includes(option));
  const values = chosen.map(({ value }) => value);
  prepareForTyping(select);
  // Clears the selection first, as a multiple select would otherwise keep its earlier options.
  select.selectedIndex = -1;
  for (const option of chosen) option.selected = true;
  // Setting `selected` from a script fires no events, so the page has to be told. Its handlers may
  // still undo the selection, which the returned values don't show.
  dispatchChangeEvents(select);
  return { status: 'done', matchCount, values };
}
