/*
 * Feeds texts with escapes and quotes that aren't valid JSON through getToolCallDetails and
 * parseToolError, which must return them character for character.
 */
import { expect, it } from 'vitest';
import { getToolCallDetails, parseToolError } from './tool-call-details';

it.each(['printf("hello\\n");', 'C:\\new\nC:\\notes'])(
  'keeps the backslashes and quotes in the output %j',
  (text) => {
    const call = { tool_call_id: 't', tool_name: 'run', raw_result_excerpt: text };
    expect(getToolCallDetails(call)?.output).toBe(text);
    expect(parseToolError(text).message).toBe(text);
  },
);
