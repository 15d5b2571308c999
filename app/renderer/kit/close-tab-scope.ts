import { GUEST_ELEMENT } from '../../shared/guest-element';
import { tabInstanceAttribute } from './tab-drag';

export type CloseTabScope = 'workspace' | 'side-panel';

/** Which tabs the close-tab shortcut means while this element has the focus. */
export function closeTabScopeOf(element: Element | null): CloseTabScope {
  // Such pages lie over the side panel, not in it.
  if (element?.localName.startsWith(GUEST_ELEMENT)) return 'side-panel';
  const scope = element?.closest('[data-close-tab-scope]')?.getAttribute('data-close-tab-scope');
  return scope === 'side-panel' ? 'side-panel' : 'workspace';
}

/** The instance id of the tab that holds an element. */
export function tabInstanceIdOf(element: Element | null): string | null {
  return element?.closest(`[${tabInstanceAttribute}]`)?.getAttribute(tabInstanceAttribute) ?? null;
}
