import { GUEST_ELEMENT } from '../../shared/guest-element';
import { tabInstanceAttribute } from './tab-drag';

export type CloseTabScope = 'workspace' | 'side-panel';

/**
 * Returns whether the shortcut for closing a tab applies to the side panel's tabs or the window's, by the focused
 * element.
 */
export function closeTabScopeOf(element: Element | null): CloseTabScope {
  // Guest pages are drawn above the side panel, but aren't inside it in the document.
  if (element?.localName.startsWith(GUEST_ELEMENT)) return 'side-panel';
  const scope = element?.closest('[data-close-tab-scope]')?.getAttribute('data-close-tab-scope');
  return scope === 'side-panel' ? 'side-panel' : 'workspace';
}

/** Returns the instance ID of the tab that contains the element. */
export function getTabInstanceId(element: Element | null): string | null {
  return element?.closest(`[${tabInstanceAttribute}]`)?.getAttribute(tabInstanceAttribute) ?? null;
}
