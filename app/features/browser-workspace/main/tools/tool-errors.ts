import { messageOf } from '../../../../../base/common/message-of';
import type { BrowserError } from '../../contract/browser-url';

/** Why a script in a page gave no answer. */

export class BrowserInspectionTimeoutError extends Error {}
export class BrowserDocumentChangedError extends Error {}
export class BrowserOperationCancelledError extends Error {}

/** Ends a call with what its agent is told. */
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

export const CANCELLED = browserToolError(
  'browser_operation_cancelled',
  'Browser operation cancelled.',
);

export const NOT_OPEN = browserToolError(
  'browser_not_open',
  'The target browser tab is not open. Open its page with browser_open.',
);

export const browserContextError = (
  message = 'Project browser context is unavailable.',
): BrowserError => browserToolError('browser_context_unavailable', message);

const OF_A_CHANGING_PAGE = [
  'execution context was destroyed',
  'cannot find context',
  'inspected target navigated',
  'frame was detached',
];

/** The page was on its way to another one: the same question may be answered in a moment. */
export function isTransientPageExecutionError(error: unknown): boolean {
  if (error instanceof BrowserDocumentChangedError) return true;
  if (error instanceof BrowserOperationCancelledError) return false;
  const message = messageOf(error).toLowerCase();
  return OF_A_CHANGING_PAGE.some((part) => message.includes(part));
}

/** `timeout` speaks for time that ran out, `otherwise` for errors that say nothing. */
export function toolFailure(
  error: unknown,
  timeout: () => ToolFailure,
  otherwise: string,
): ToolFailure {
  if (error instanceof ToolFailure) return error;
  if (error instanceof BrowserInspectionTimeoutError) return timeout();
  const isCancelled = error instanceof BrowserOperationCancelledError;
  const code = isCancelled ? CANCELLED.code : 'interaction_failed';
  return new ToolFailure(code, messageOf(error) || otherwise);
}
