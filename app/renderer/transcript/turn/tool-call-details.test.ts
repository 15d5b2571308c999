import { expect, it } from 'vitest';
import { toolCallDetails, toolErrorText } from './tool-call-details';

it.each(['printf("hello\\n");', 'C:\\new\nC:\\notes'])('shows %j as it was', (text) => {
  const call = { tool_call_id: 't', tool_name: 'run', raw_result_excerpt: text };
  expect(toolCallDetails(call)?.output).toBe(text);
  expect(toolErrorText(text).message).toBe(text);
});
