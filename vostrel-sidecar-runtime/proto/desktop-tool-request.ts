import { ToolRequest } from './generated/vostrel/agent';

/** The runtime's event that hands a tool call to the desktop. */
export interface SidecarDesktopToolRequest {
  type: 'sidecar.desktop_tool_request';
  /** Names this run of the call; the answer repeats it. */
  requestId: string;
  toolCallId: string;
  toolName: string;
  /** The tool's arguments under snake_case keys. */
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
 * The call as the tools' executors take it. A name that is no tool's gives a request without
 * params. Fails when the arguments cannot be read.
 */
export function toolRequestOf(event: SidecarDesktopToolRequest): ToolRequest {
  // The id stands last, so that no tool name can replace it.
  return ToolRequest.fromJSON({ [event.toolName]: event.args, toolCallId: event.toolCallId });
}
