/*
 * Checks how `createToolRequest` turns a desktop event into a `ToolRequest`, and which values
 * `isSidecarDesktopToolRequest` accepts as such an event.
 */
import { expect, test } from 'vitest';
import { createToolRequest, isSidecarDesktopToolRequest } from './desktop-tool-request';
import { ToolRequest } from './generated/vostrel/agent';

const event = (toolName: string, args: Record<string, unknown> = {}) => ({
  type: 'sidecar.desktop_tool_request' as const,
  requestId: 'r1',
  toolCallId: 'c1',
  toolName,
  args,
});

test('createToolRequest converts the arguments to the parameters of the requested tool', () => {
  const request = createToolRequest(
    event('browser_open', { conversation_id: 'k', tab_id: 't1', focus: true, project_path: '/p' }),
  );
  // `project_path` is missing here because unknown arguments are dropped.
  expect(request).toEqual(
    ToolRequest.fromPartial({
      toolCallId: 'c1',
      params: {
        $case: 'browserOpen',
        browserOpen: { conversationId: 'k', tabId: 't1', focus: true },
      },
    }),
  );
});

test.each(['unknown_tool', 'toolCallId', 'tool_call_id', '__proto__'])(
  'a tool request has no parameters if the tool name is unknown: %s',
  (toolName) => {
    // The arguments would show up in the result if they were read as the request itself. With the
    // name "toolCallId" they compete with the real ID, and with "__proto__" `read_file` could be
    // inherited.
    const request = createToolRequest(event(toolName, { toolCallId: 'other', read_file: {} }));
    expect(request).toEqual({ toolCallId: 'c1', params: undefined });
  },
);

test('isSidecarDesktopToolRequest returns false for events with a missing or invalid property', () => {
  expect(isSidecarDesktopToolRequest(event('repository'))).toBe(true);
  // Each change spoils one property of a valid event. The list `[]` needs its own check, since its
  // `typeof` is also 'object'.
  for (const change of [
    { type: 'sidecar.task_event' },
    { requestId: 1 },
    { toolCallId: undefined },
    { toolName: null },
    { args: null },
    { args: [] },
    { args: 'x' },
  ]) {
    expect(isSidecarDesktopToolRequest({ ...event('repository'), ...change })).toBe(false);
  }
  expect(isSidecarDesktopToolRequest(null)).toBe(false);
});
