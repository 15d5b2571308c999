import {
  type BrowserLocator,
  BrowserLocatorKind,
  BrowserWaitCondition,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/browser';
import type { BrowserError } from '../../contract/browser-url';
import type { ElementQuery } from '../../contract/page-tools';
import { enumContractValue, LOCATOR_KINDS } from './enum-values';
import { browserToolError } from './tool-errors';

/**
 * Converts an agent's locator into a selector for the automation engine. The suffix "s" after a quoted text requires an
 * exact match. The suffix "i" searches for a part of the text and ignores case.
 */
export function locatorSelector({ kind, value, name, exact }: BrowserLocator): string {
  const quote = (text: string) => JSON.stringify(text) + (exact ? 's' : 'i');
  switch (kind) {
    case BrowserLocatorKind.BROWSER_LOCATOR_KIND_ROLE:
      return `internal:role=${value}${name && `[name=${quote(name)}]`}`;
    case BrowserLocatorKind.BROWSER_LOCATOR_KIND_LABEL:
      return `internal:label=${quote(value)}`;
    case BrowserLocatorKind.BROWSER_LOCATOR_KIND_TEXT:
      return `internal:text=${quote(value)}`;
    case BrowserLocatorKind.BROWSER_LOCATOR_KIND_PLACEHOLDER:
      return `internal:attr=[placeholder=${quote(value)}]`;
    case BrowserLocatorKind.BROWSER_LOCATOR_KIND_TEST_ID:
      return `internal:testid=[data-testid=${JSON.stringify(value)}s]`;
    case BrowserLocatorKind.BROWSER_LOCATOR_KIND_CSS:
      return `css=${value}`;
    case BrowserLocatorKind.BROWSER_LOCATOR_KIND_PLAYWRIGHT:
      return value;
    default:
      throw new Error('Unsupported browser locator kind');
  }
}

export const createElementQuery = (locator: BrowserLocator): ElementQuery => ({
  selector: locatorSelector(locator),
  index: locator.index,
});

export function validateLocator(locator: BrowserLocator | undefined): BrowserError | null {
  if (!locator || !enumContractValue(LOCATOR_KINDS, locator.kind) || !locator.value.trim()) {
    return browserToolError(
      'invalid_locator',
      'A supported locator kind and non-empty value are required.',
    );
  }
  const { index } = locator;
  if (index === undefined || (Number.isInteger(index) && index >= 0)) return null;
  return browserToolError('invalid_locator', 'Locator index must be a non-negative integer.');
}

export const strictLocatorError = (
  { index }: BrowserLocator,
  matchCount: number,
): BrowserError | null =>
  index === undefined && matchCount > 1
    ? browserToolError(
        'strict_locator_violation',
        `Locator matched ${matchCount} elements; provide a unique locator or an explicit index.`,
      )
    : null;

/** Returns whether the condition concerns an element, and not the page's address or loading state. */
export const isElementWaitCondition = (condition: BrowserWaitCondition): boolean =>
  condition >= BrowserWaitCondition.BROWSER_WAIT_CONDITION_VISIBLE &&
  condition <= BrowserWaitCondition.BROWSER_WAIT_CONDITION_DISABLED;
