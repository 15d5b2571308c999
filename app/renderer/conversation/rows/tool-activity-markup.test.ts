/*
 * Compares complete results of stripToolActivityMarkup: the first table pairs answers with the
 * text that must remain, and the second lists answers that must come back unchanged.
 */
import { expect, it } from 'vitest';
import { stripToolActivityMarkup } from './tool-activity-markup';

const call = '<invoke name="read">\n<parameter name="path">a</parameter>\n</invoke>';

// A removed part leaves a blank line, so text on both sides of a tool activity doesn't run
// together: `A` and `B` become `A\n\nB`, not `AB`.
it.each<[string, string, string]>([
  ['a tool call', `Before\n${call}\nAfter`, 'Before\n\nAfter'],
  [
    'a tool call within a tool activity',
    `Before\n<Tool_Activity>\n${call}\n</tool_activity>\nAfter`,
    'Before\n\nAfter',
  ],
  [
    'a tool activity in plain text',
    'A<tool_activity>\nTool: read\nStatus: done\n</tool_activity>B',
    'A\n\nB',
  ],
  ['a tool activity that is still being written', `Before\n<tool_activity>\n${call}`, 'Before'],
  [
    'consecutive and nested recaps',
    'A\n<STEP_RECAP>x</STEP_RECAP> <NEXT_ACTION>y</NEXT_ACTION>\n <step_recap>\n<STEP_RECAP>z</STEP_RECAP>\n</step_recap>\nB',
    'A\n\nB',
  ],
  ['excess blank lines', 'A\n\n \n\n\n\nB', 'A\n\nB'],
  ['a CDATA wrapper', ' <![cdata[A\n<STEP_RECAP>x</STEP_RECAP>]]>\n', 'A'],
])('removes %s from an answer', (_name, text, expected) => {
  expect(stripToolActivityMarkup(text)).toBe(expected);
});

// The fenced cases cover a fence of four backticks that three don't close, a tilde fence that a
// longer one closes, and a fence that stays open to the end.
it.each([
  '<tool_activity>Tools are described here.</tool_activity>',
  'The <STEP_RECAP> tag</STEP_RECAP> in a line',
  `\`\`\`\`xml\n${call}\n\`\`\`\n\n\n\n${call}\n\`\`\`\`\nB`,
  `~~~\n\`\`\`\n${call}\n~~~~\nB`,
  `A\n\`\`\`\n~~~~\n${call}`,
])("removing internal tool markup from an answer doesn't change %j", (text) => {
  expect(stripToolActivityMarkup(text)).toBe(text);
});
