import { event, request } from './channel';

/**
 * True if the window will definitely close. False if the user is asked first: the page should then only save what the
 * user has written.
 */
export type WillClose = boolean;

/** The channels through which the page finishes its work before the window closes, and reports that it has. */
export const windowClosingChannels = {
  onClosing: event<WillClose>('window:farewell'),
  ready: request<[WillClose], void>('window:ready-to-go', 1),
};
