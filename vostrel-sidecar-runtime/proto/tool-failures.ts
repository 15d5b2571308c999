import type { ToolError, ToolResult } from './generated/vostrel/agent';

// The failures with which the desktop answers a tool call that it did not carry out. A tool that
// ran and failed says so in its own result instead.

function failure(toolCallId: string, error: ToolError): ToolResult {
  return { toolCallId, outcome: { $case: 'failure', failure: error } };
}

function bridgeFailure(toolCallId: string, message: string): ToolResult {
  return failure(toolCallId, {
    code: 'sidecar_desktop_bridge_error',
    message,
    recoverable: true,
  });
}

export function executorMissing(toolCallId: string): ToolResult {
  return bridgeFailure(toolCallId, 'Desktop tool executor is not available.');
}

/** No executor knows the tool. The name is the one that the runtime sent. */
export function toolNotHandled(toolCallId: string, toolName: string): ToolResult {
  return bridgeFailure(toolCallId, `Desktop tool executor returned no result for ${toolName}.`);
}

export function executorRaised(toolCallId: string, error: unknown): ToolResult {
  return bridgeFailure(toolCallId, error instanceof Error ? error.message : String(error));
}

export function browserCancelled(
  toolCallId: string,
  before: 'workspace resolution' | 'execution',
): ToolResult {
  return failure(toolCallId, {
    code: 'browser_operation_cancelled',
    message: `Browser operation cancelled before ${before}.`,
    recoverable: true,
  });
}

export function browserTabNotFound(toolCallId: string, tabId: string): ToolResult {
  return failure(toolCallId, {
    code: 'browser_tab_not_found',
    message: `Browser tab ${tabId} was not found in this workspace. Use browser_tab_list; no other tab was targeted.`,
    recoverable: true,
  });
}

/** The one failure after which trying again does not help: the user said no. */
export function googleDriveDenied(toolCallId: string): ToolResult {
  return failure(toolCallId, {
    code: 'permission_denied',
    message: 'Google Drive operation was denied or canceled by the user.',
    recoverable: false,
  });
}
