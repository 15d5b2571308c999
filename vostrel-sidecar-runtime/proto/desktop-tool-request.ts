import { ToolRequest } from './generated/vostrel/agent';

/** The event that the runtime sends to ask the desktop to run a tool. */
export interface SidecarDesktopToolRequest {
  type: 'sidecar.desktop_tool_request';
  /** Identifies this request. The response contains the same ID. */
  requestId: string;
  toolCallId: string;
  toolName: string;
  /** The tool's arguments, with keys in snake_case. */
  args: Record<string, unknown>;
}

export function isSidecarDesktopToolRequest(event: unknown): event is SidecarDesktopToolRequest {
  if (typeof event !== 'object' || event === null) return false;
  const { type, requestId, toolCallId, toolName, args } = event as Record<string, unknown>;
  return (
    type === 'sidecar.desktop_tool_request' &&
    typeof requestId === 'string' &&
    typeof toolCallId === 'string' &&
    typeof toolName === 'string' &&
    typeof args === 'object' &&
    args !== null &&
    !Array.isArray(args)
  );
}

/**
 * Converts the event to the request that tools receive. If the tool name is unknown, the request has no parameters.
 * Throws an error if the arguments have the wrong format.
 */
export function createToolRequest(event: SidecarDesktopToolRequest): ToolRequest {
  // Sets `toolCallId` last, so that a tool named "toolCallId" can't overwrite it.
  return ToolRequest.fromJSON({ [event.toolName]: event.args, toolCallId: event.toolCallId });
}
