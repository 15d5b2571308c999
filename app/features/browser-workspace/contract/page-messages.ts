import type { RefusedPageRequest } from './browser-workspace';

/** Messages for requests of web pages that the built-in browser refuses. Users and agents get the same messages. */
export const REFUSAL_MESSAGES: Record<RefusedPageRequest['kind'], string> = {
  download: 'Pages here can’t download files.',
  window: 'Pages here can’t open windows, as for a sign-in.',
  recording: 'Pages here can’t use the camera or the microphone.',
  printing: 'Pages here can’t be printed.',
  program: 'Pages here can’t open other programs.',
};

export const PAGE_NOT_RESPONDING_MESSAGE =
  'This page doesn’t answer any more. Loading it anew may help.';
