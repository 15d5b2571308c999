import type { PageNotice } from '../page-messages';
import type { PageConnection } from './connection';
import { addWindowListenerThatRunsLast } from './last-listener';

type Disposition = Extract<PageNotice, { name: 'new-window' }>['disposition'];

const SAME_PAGE_TARGETS = ['', '_self', '_top', '_parent'];

interface Link {
  url: string;
  target: string;
}

/**
 * Returns the link that was clicked, either in HTML or in an SVG image. Returns null if there is none, or if
 * it is for a download.
 */
function getClickedLink(event: Event): Link | null {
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

/**
 * Returns how a click on the link would open a new tab or window, or null if it would open the link in the
 * same page.
 */
function getNewWindowDisposition(event: MouseEvent, link: Link): Disposition | null {
  if (event.button === 1 || event.ctrlKey || event.metaKey) return 'background-tab';
  if (event.shiftKey) return 'other';
  const target = link.target || document.querySelector('base')?.target || '';
  const isFrame = document.getElementsByName(target).length > 0;
  return SAME_PAGE_TARGETS.includes(target) || isFrame ? null : 'foreground-tab';
}

const isEditable = (target: EventTarget | null) =>
  target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea'));

/**
 * Prevents the page from opening windows or leaving the application, and reports each attempt to the main process. If
 * the main process closed the new windows instead, they would be visible for a moment.
 */
export function blockAndReportNavigation(connection: PageConnection): void {
  const reportNewWindow = (url: string, disposition: Disposition) =>
    connection.notify({ name: 'new-window', url, disposition });

  const onClick = (event: MouseEvent) => {
    if (event.defaultPrevented || event.button === 2) return;
    const link = getClickedLink(event);
    const disposition = link && getNewWindowDisposition(event, link);
    if (!disposition) return;
    event.preventDefault();
    reportNewWindow(link.url, disposition);
  };
  addWindowListenerThatRunsLast('click', onClick);
  addWindowListenerThatRunsLast('auxclick', onClick);

  window.open = (url = '', target = '') => {
    const address = new URL(url, document.baseURI).href;
    if (target !== '' && SAME_PAGE_TARGETS.includes(target)) location.assign(address);
    else reportNewWindow(address, 'foreground-tab');
    return null;
  };

  // Handles only navigations that cause no HTTP request. The main process handles all others.
  window.navigation.addEventListener('navigate', (event) => {
    const { url, sameDocument } = event.destination;
    const isHandledHere =
      event.cancelable && !sameDocument && event.downloadRequest === null && !/^https?:/.test(url);
    if (!isHandledHere || event.navigationType === 'reload') return;
    event.preventDefault();
    connection.notify({ name: 'navigation', url });
  });
  // Makes the browser open a confirmation dialog before it closes or leaves the page. The main process answers this
  // dialog.
  window.addEventListener('beforeunload', (event) => {
    if (navigator.userActivation.hasBeenActive) event.preventDefault();
  });

  // Prevents the browser from opening a dropped file or link in place of the page, if the application doesn't expect it
  // there.
  const preventDrop = (event: DragEvent) => {
    const types = event.dataTransfer?.types ?? [];
    const isText = !types.includes('Files') && !types.includes('text/uri-list');
    if (event.defaultPrevented || (isText && isEditable(event.target))) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
  };
  addWindowListenerThatRunsLast('dragover', preventDrop);
  addWindowListenerThatRunsLast('drop', preventDrop);
}
