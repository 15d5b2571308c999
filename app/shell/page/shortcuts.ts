import type { PageKey } from '../page-frames';
import { isBrowserKey, isReload } from './browser-keys';
import type { PageConnection } from './connection';
import { isForGuest } from './guest-keys';
import { listenLast } from './last-listener';

const mayBeShortcut = ({ key, ctrlKey, metaKey, altKey, isComposing }: KeyboardEvent) =>
  !isComposing &&
  !['Control', 'Meta', 'Alt', 'AltGraph', 'Shift'].includes(key) &&
  (ctrlKey || metaKey || altKey || key === 'Escape' || /^F\d+$/.test(key));

const isMac = navigator.platform.startsWith('Mac');

/** Only then does a server of its own serve the interface; its developers inspect it. */
const isBeingDeveloped = location.protocol === 'http:';

/** Asks the main process about each shortcut before the document sees it. */
export function guardShortcuts(connection: PageConnection, road: string): void {
  const Request = window.XMLHttpRequest;

  /** Must be known before the event goes on, so this one question waits for its answer. */
  const isHeldBack = (event: KeyboardEvent): boolean => {
    const key: PageKey = {
      key: event.key,
      code: event.code,
      control: event.ctrlKey,
      shift: event.shiftKey,
      alt: event.altKey,
      meta: event.metaKey,
      isAutoRepeat: event.repeat,
    };
    // The policy of pages that are their own address lets no question out: these keep their keys.
    if (location.protocol === 'data:') {
      connection.notify({ name: 'key', key });
      return false;
    }
    try {
      const request = new Request();
      request.open('POST', `${road}/key`, false);
      request.send(JSON.stringify(key));
      return request.responseText === 'held';
    } catch {
      return false;
    }
  };

  window.addEventListener(
    'keydown',
    (event) => {
      // Those of a guest are judged on their way to it.
      if (!event.isTrusted || isForGuest(event)) return;
      if (!mayBeShortcut(event) || !isHeldBack(event)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    true,
  );

  listenLast('keydown', (event) => {
    if (event.defaultPrevented) return;
    if (isReload(event)) {
      // The browser's own reload would look to the main process as if the window closed.
      event.preventDefault();
      location.reload();
      return;
    }
    if (isBrowserKey(event, isMac, isBeingDeveloped)) event.preventDefault();
  });
}
