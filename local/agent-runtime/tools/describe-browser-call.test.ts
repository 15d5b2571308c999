/*
 * Compares the short descriptions of browser calls with the exact words expected, joining verb and
 * target into one sentence.
 */
import { expect, it } from 'vitest';
import { describeBrowserToolCall } from './describe-browser-call';

// The value to fill in doesn't appear in the expected text. With the kind `css`, the name “Help”
// is ignored, because a name only counts for roles, and the array `['#pay']` becomes the text
// `#pay`. The index starts at 0, so 1 is shown as number 2.
it.each<[string, Record<string, unknown>, string]>([
  ['click', { locator_kind: 'role', locator_value: 'button', locator_name: 'Save' }, 'Click Save'],
  ['fill', { locator_kind: 'label', locator_value: 'Email', value: 'secret' }, 'Fill in Email'],
  ['select_option', { locator_value: 'Size', labels: ['large'] }, 'Choose large in Size'],
  ['click', { locator_kind: 'css', locator_value: ['#pay'], locator_name: 'Help' }, 'Click #pay'],
  [
    'click',
    { locator_kind: 'text', locator_value: 'Pay', exact: false, index: 1 },
    'Click an element with “Pay” (number 2)',
  ],
  ['press', { locator_value: '#pay', key: 'Enter' }, 'Press Enter in #pay'],
  ['wait_for', { condition: 'hidden', locator_value: 'Wait' }, 'Wait for Wait to disappear'],
  ['wait_for', { condition: 'load', load_state: 'load' }, 'Wait for the page to load'],
  ['open', {}, 'Open the browser'],
  ['set_viewport', { width: 390, height: 844 }, 'Show the page at 390 × 844'],
])('describes browser_%s with the arguments %j', (tool, input, words) => {
  // For an unknown tool the result is undefined. The defaults then turn it into a single space, so
  // the comparison fails with a readable difference.
  const { verb = '', target = '' } = describeBrowserToolCall(`browser_${tool}`, input) ?? {};
  expect(`${verb} ${target}`).toBe(words);
});
