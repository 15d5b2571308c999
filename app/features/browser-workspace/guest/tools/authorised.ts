import type { PageOutcome } from '../../contract/page-tools';
import '../mutation-authoriser';

/** Asked right before each step that changes the page: its call may have been ended since. */
export const mayChange = (token: string | undefined): boolean =>
  token !== undefined && globalThis.__vostrelMutation?.authorize(token) === true;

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

/** As when the user had chosen it. */
export function tellOfChange(element: Element): void {
  element.dispatchEvent(new InputEvent('input', { bubbles: true, composed: true }));
  element.dispatchEvent(new Event('change', { bubbles: true }));
}
