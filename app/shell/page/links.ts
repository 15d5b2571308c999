import type { PageNotice } from '../page-frames';
import type { PageConnection } from './connection';
import { listenLast } from './last-listener';

type Disposition = Extract<PageNotice, { name: 'new-window' }>['disposition'];

const INSIDE = ['', '_self', '_top', '_parent'];

interface Link {
  url: string;
  target: string;
}

/** The link that a click meets, in the text or in a drawing. */
function linkUnder(event: Event): Link | null {
  for (const element of event.composedPath()) {
    if (element instanceof HTMLAnchorElement && element.href !== '') {
      return element.hasAttribute('download')
        ? null
        : { url: element.href, target: element.target };
    }
    if (element instanceof SVGAElement && element.href.baseVal !== '') {
      const url = new URL(element.href.baseVal, document.baseURI).href;
      return { url, target: element.target.baseVal };
    }
  }
  return null;
}

/** Where a click on a link would open something new; null when it stays in the page. */
function newWindowOf(event: MouseEvent, link: Link): Disposition | null {
  if (event.button === 1 || event.ctrlKey || event.metaKey) return 'background-tab';
  if (event.shiftKey) return 'other';
  const target = link.target || document.querySelector('base')?.target || '';
  const isFrame = document.getElementsByName(target).length > 0;
  return INSIDE.includes(target) || isFrame ? null : 'foreground-tab';
}

const isEditable = (target: EventTarget | null) =>
  target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea'));

/**
 * The page never leaves the application and opens no window: the main process hears of each try.
 * What slips through, it closes; here the window never appears.
 */
export function guardLinks(connection: PageConnection): void {
  const askForWindow = (url: string, disposition: Disposition) =>
    connection.notify({ name: 'new-window', url, disposition });

  const onClick = (event: MouseEvent) => {
    if (event.defaultPrevented || event.button === 2) return;
    const link = linkUnder(event);
    const disposition = link && newWindowOf(event, link);
    if (!disposition) return;
    event.preventDefault();
    askForWindow(link.url, disposition);
  };
  listenLast('click', onClick);
  listenLast('auxclick', onClick);

  window.open = (url = '', target = '') => {
    const address = new URL(url, document.baseURI).href;
    if (target !== '' && INSIDE.includes(target)) location.assign(address);
    else askForWindow(address, 'foreground-tab');
    return null;
  };

  // The main process judges requests itself; of the other ways out it would hear too late.
  window.navigation.addEventListener('navigate', (event) => {
    const { url, sameDocument } = event.destination;
    const isOurs =
      event.cancelable && !sameDocument && event.downloadRequest === null && !/^https?:/.test(url);
    if (!isOurs || event.navigationType === 'reload') return;
    event.preventDefault();
    connection.notify({ name: 'navigation', url });
  });
  // Raises a question before the page goes, which the main process answers.
  window.addEventListener('beforeunload', (event) => {
    if (navigator.userActivation.hasBeenActive) event.preventDefault();
  });

  // A file or link dropped beside its place would replace the page.
  const refuseDrop = (event: DragEvent) => {
    const types = event.dataTransfer?.types ?? [];
    const isText = !types.includes('Files') && !types.includes('text/uri-list');
    if (event.defaultPrevented || (isText && isEditable(event.target))) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
  };
  listenLast('dragover', refuseDrop);
  listenLast('drop', refuseDrop);
}
