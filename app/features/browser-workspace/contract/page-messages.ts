import type { RefusedPageRequest } from './browser-workspace';

/**
 * The messages that are shown when the built-in browser refuses a web page's request. Users and agents get the same
 * messages.
 */
export const REFUSAL_MESSAGES: Record<RefusedPageRequest['kind'], string> = {
  download: 'The built-in browser can’t download files.',
  window: 'The built-in browser can’t open pop-up windows, such as for signing in.',
  recording: 'The built-in browser can’t use the camera or microphone.',
  printing: 'The built-in browser can’t print pages.',
  program: 'The built-in browser can’t open other programs.',
};

export const PAGE_NOT_RESPONDING_MESSAGE = 'This page isn’t responding. Try reloading it.';
