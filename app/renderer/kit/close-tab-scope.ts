import { GUEST_ELEMENT } from '../../shared/guest-element';
import { tabInstanceAttribute } from './tab-drag';

export type CloseTabScope = 'workspace' | 'side-panel';

/**
 * Returns where the shortcut for closing a tab takes effect while this element has the focus: in the side panel, or in
 * the window's tab bar.
 */
export function closeTabScopeOf(element: Element | null): CloseTabScope {
  // The web pages of the built-in browser appear in the side panel, but their elements are elsewhere in the document.
  if (element?.localName.startsWith(GUEST_ELEMENT)) return 'side-panel';
  const scope = element?.closest('[data-close-tab-scope]')?.getAttribute('data-close-tab-scope');
  return scope === 'side-panel' ? 'side-panel' : 'workspace';
}

/** Returns the instance ID of the tab that contains the element. */
export function getTabInstanceId(element: Element | null): string | null {
  return element?.closest(`[${tabInstanceAttribute}]`)?.getAttribute(tabInstanceAttribute) ?? null;
}
