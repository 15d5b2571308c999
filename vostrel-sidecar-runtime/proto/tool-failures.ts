import type { ToolError, ToolResult } from './generated/vostrel/agent';

// The functions below create results for tool calls that the desktop never ran. If a tool ran and failed, its own
// result contains the error.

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

export function createFailureForUnavailableTool(toolCallId: string): ToolResult {
  return bridgeFailure(toolCallId, 'Desktop tool executor is not available.');
}

/** Returns the result for a tool that doesn't exist on the desktop. */
export function createFailureForUnknownTool(toolCallId: string, toolName: string): ToolResult {
  return bridgeFailure(toolCallId, `Desktop tool executor returned no result for ${toolName}.`);
}

export function createToolFailureFromError(toolCallId: string, error: unknown): ToolResult {
  return bridgeFailure(toolCallId, error instanceof Error ? error.message : String(error));
}

export function createBrowserOperationCanceledFailure(
  toolCallId: string,
  canceledStep: 'workspace resolution' | 'execution',
): ToolResult {
  return failure(toolCallId, {
    code: 'browser_operation_cancelled',
    message: `Browser operation cancelled before ${canceledStep}.`,
    recoverable: true,
  });
}

export function createTabNotFoundFailure(toolCallId: string, tabId: string): ToolResult {
  return failure(toolCallId, {
    code: 'browser_tab_not_found',
    message: `Browser tab ${tabId} was not found in this workspace. Use browser_tab_list; no other tab was targeted.`,
    recoverable: true,
  });
}

/**
 * Returns the result of a Google Drive call that the user has denied. Unlike the other failures in this file, it tells
 * the agent not to try again.
 */
export function createFailureForDeniedGoogleDriveAccess(toolCallId: string): ToolResult {
  return failure(toolCallId, {
    code: 'permission_denied',
    message: 'Google Drive operation was denied or canceled by the user.',
    recoverable: false,
  });
}
