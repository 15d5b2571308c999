import type { PageKey } from '../page-messages';
import { isBrowserShortcut, isReloadShortcut } from './browser-keys';
import type { PageConnection } from './connection';
import { isKeyHandledByGuestPage } from './guest-keys';
import { addWindowListenerThatRunsLast } from './last-listener';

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
export function forwardShortcutsToMainProcess(
  connection: PageConnection,
  mainProcessUrl: string,
): void {
  const Request = window.XMLHttpRequest;

  /** Uses a synchronous request, because the event can only be canceled before its listener returns. */
  const isHandledByMainProcess = (event: KeyboardEvent): boolean => {
    const key: PageKey = {
      key: event.key,
      code: event.code,
      keyCode: event.keyCode,
      control: event.ctrlKey,
      shift: event.shiftKey,
      alt: event.altKey,
      meta: event.metaKey,
      isAutoRepeat: event.repeat,
    };
    // Doesn't send a request from a page with a `data:` URL, because the browser would refuse it.
    if (location.protocol === 'data:') {
      connection.notify({ name: 'key', key });
      return false;
    }
    try {
      const request = new Request();
      request.open('POST', `${mainProcessUrl}/key`, false);
      request.send(JSON.stringify(key));
      return request.responseText === 'held';
    } catch {
      return false;
    }
  };

  window.addEventListener(
    'keydown',
    (event) => {
      if (!event.isTrusted || isKeyHandledByGuestPage(event)) return;
      if (!mayBeShortcut(event) || !isHandledByMainProcess(event)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    true,
  );

  addWindowListenerThatRunsLast('keydown', (event) => {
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
