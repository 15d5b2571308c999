import { getErrorMessage } from '../../../../../base/common/message-of';
import type { BrowserError } from '../../contract/browser-url';

/** Errors that explain why a script in a page returned no result. */

export class BrowserInspectionTimeoutError extends Error {}
export class BrowserDocumentChangedError extends Error {}
export class BrowserOperationCancelledError extends Error {}

/** Ends a tool call with an error for the agent. */
export class ToolFailure extends Error {
  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

export const browserToolError = (code: string, message: string): BrowserError => ({
  code,
  message,
});

export const CANCELLED_ERROR = browserToolError(
  'browser_operation_cancelled',
  'Browser operation cancelled.',
);

export const NOT_OPEN_ERROR = browserToolError(
  'browser_not_open',
  'The target browser tab is not open. Open its page with browser_open.',
);

export const browserContextError = (
  message = 'Project browser context is unavailable.',
): BrowserError => browserToolError('browser_context_unavailable', message);

const NAVIGATION_ERROR_TEXTS = [
  'execution context was destroyed',
  'cannot find context',
  'inspected target navigated',
  'frame was detached',
];

/** Returns whether the error was caused by a page that was just loading another document. Trying again may help. */
export function isTransientPageExecutionError(error: unknown): boolean {
  if (error instanceof BrowserDocumentChangedError) return true;
  if (error instanceof BrowserOperationCancelledError) return false;
  const message = getErrorMessage(error).toLowerCase();
  return NAVIGATION_ERROR_TEXTS.some((part) => message.includes(part));
}

/**
 * Converts any error into a `ToolFailure` for the agent. `createTimeoutError` creates the one for a timeout, and
 * `defaultMessage` is used for errors without a message.
 */
export function toToolFailure(
  error: unknown,
  createTimeoutError: () => ToolFailure,
  defaultMessage: string,
): ToolFailure {
  if (error instanceof ToolFailure) return error;
  if (error instanceof BrowserInspectionTimeoutError) return createTimeoutError();
  const isCancelled = error instanceof BrowserOperationCancelledError;
  const code = isCancelled ? CANCELLED_ERROR.code : 'interaction_failed';
  return new ToolFailure(code, getErrorMessage(error) || defaultMessage);
}
