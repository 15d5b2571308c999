import type { PageKey } from '../page-messages';
import { isBrowserShortcut, isReloadShortcut } from './browser-keys';
import type { PageConnection } from './connection';
import { isKeyForGuestPage } from './guest-keys';
import { addListenerAfterOthers } from './last-listener';

const mayBeShortcut = ({ key, ctrlKey, metaKey, altKey, isComposing }: KeyboardEvent) =>
  !isComposing &&
  !['Control', 'Meta', 'Alt', 'AltGraph', 'Shift'].includes(key) &&
  (ctrlKey || metaKey || altKey || key === 'Escape' || /^F\d+$/.test(key));

const isMac = navigator.platform.startsWith('Mac');

/**
 * Whether the user interface is served by a development server. Only then are the developer tools available.
 */
const isBeingDeveloped = location.protocol === 'http:';

/**
 * Asks the main process about each shortcut before the document receives it, and disables the browser's own
 * shortcuts.
 */
export function interceptShortcuts(connection: PageConnection, serverUrl: string): void {
  const Request = window.XMLHttpRequest;

  /**
   * Returns whether the main process keeps the key from the document. The request is synchronous, since the
   * answer is needed before the event reaches the document.
   */
  const isKeptFromDocument = (event: KeyboardEvent): boolean => {
    const key: PageKey = {
      key: event.key,
      code: event.code,
      control: event.ctrlKey,
      shift: event.shiftKey,
      alt: event.altKey,
      meta: event.metaKey,
      isAutoRepeat: event.repeat,
    };
    // In `data:` pages, reports the key to the main process without waiting for an answer, because the content security
    // policy of these pages allows no requests. The page itself then handles every key.
    if (location.protocol === 'data:') {
      connection.notify({ name: 'key', key });
      return false;
    }
    try {
      const request = new Request();
      request.open('POST', `${serverUrl}/key`, false);
      request.send(JSON.stringify(key));
      return request.responseText === 'held';
    } catch {
      return false;
    }
  };

  window.addEventListener(
    'keydown',
    (event) => {
      // Skips key presses in guest pages, because the main process checks them before it forwards them to the guest
      // page.
      if (!event.isTrusted || isKeyForGuestPage(event)) return;
      if (!mayBeShortcut(event) || !isKeptFromDocument(event)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    true,
  );

  addListenerAfterOthers('keydown', (event) => {
    if (event.defaultPrevented) return;
    if (isReloadShortcut(event)) {
      // Replaces the browser's own reload, because the main process would treat that as an attempt to close the window.
      event.preventDefault();
      location.reload();
      return;
    }
    if (isBrowserShortcut(event, isMac, isBeingDeveloped)) event.preventDefault();
  });
}
