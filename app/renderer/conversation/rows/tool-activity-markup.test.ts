import { expect, it } from 'vitest';
import { stripToolActivityMarkup } from './tool-activity-markup';

const call = '<invoke name="read">\n<parameter name="path">a</parameter>\n</invoke>';

it.each<[string, string, string]>([
  ['a call', `Before\n${call}\nAfter`, 'Before\n\nAfter'],
  ['its activity', `Before\n<Tool_Activity>\n${call}\n</tool_activity>\nAfter`, 'Before\n\nAfter'],
  [
    'an activity in words',
    'A<tool_activity>\nTool: read\nStatus: done\n</tool_activity>B',
    'A\n\nB',
  ],
  ['an activity that is still being written', `Before\n<tool_activity>\n${call}`, 'Before'],
  [
    'recaps behind and inside one another',
    'A\n<STEP_RECAP>x</STEP_RECAP> <NEXT_ACTION>y</NEXT_ACTION>\n <step_recap>\n<STEP_RECAP>z</STEP_RECAP>\n</step_recap>\nB',
    'A\n\nB',
  ],
  ['many blank lines', 'A\n\n \n\n\n\nB', 'A\n\nB'],
  ['the wrapping', ' <![cdata[A\n<STEP_RECAP>x</STEP_RECAP>]]>\n', 'A'],
])('removes %s', (_name, text, expected) => {
  expect(stripToolActivityMarkup(text)).toBe(expected);
});

it.each([
  '<tool_activity>Tools are described here.</tool_activity>',
  'The <STEP_RECAP> tag</STEP_RECAP> in a line',
  `\`\`\`\`xml\n${call}\n\`\`\`\n\n\n\n${call}\n\`\`\`\`\nB`,
  `~~~\n\`\`\`\n${call}\n~~~~\nB`,
  `A\n\`\`\`\n~~~~\n${call}`,
])('leaves %j as it is', (text) => {
  expect(stripToolActivityMarkup(text)).toBe(text);
});
