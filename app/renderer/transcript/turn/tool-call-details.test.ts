import { expect, it } from 'vitest';
import { toolCallDetails, toolErrorText } from './tool-call-details';

it.each(['printf("hello\\n");', 'C:\\new\nC:\\notes'])(
  'keeps the backslashes and quotes in the output %j',
  (text) => {
    const call = { tool_call_id: 't', tool_name: 'run', raw_result_excerpt: text };
    expect(toolCallDetails(call)?.output).toBe(text);
    expect(toolErrorText(text).message).toBe(text);
  },
);
