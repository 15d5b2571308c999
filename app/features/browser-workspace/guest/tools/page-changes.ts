import type { PageOutcome } from '../../contract/page-tools';
import '../mutation-authorizer';
import { noteTypedText } from './entered-words';
import { rememberUse } from './row-items';

/**
 * Returns whether the tool call may still change the page. Call this before each change, because the tool call may have
 * been canceled in the meantime.
 */
export const isToolCallAllowedToEditPage = (toolCallToken: string | undefined): boolean =>
  toolCallToken !== undefined && globalThis.__vostrelMutation?.authorize(toolCallToken) === true;

export const failed = (matchCount: number, code: string, message: string): PageOutcome => ({
  status: 'error',
  matchCount,
  values: [],
  code,
  message,
});

export const pending = (matchCount: number, lost = ''): PageOutcome => ({
  status: 'pending',
  matchCount,
  values: [],
  lost,
});

/** Dispatches the events that a change by the user would cause. */
export function dispatchChangeEvents(element: Element): void {
  rememberUse(element);
  element.dispatchEvent(new InputEvent('input', { bubbles: true, composed: true }));
  element.dispatchEvent(new Event('change', { bubbles: true }));
  noteTypedText(element);
}
