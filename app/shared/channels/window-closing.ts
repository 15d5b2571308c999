import { event, request } from './channel';

/**
 * Whether the window will definitely close. If not, the user is still to be asked, and the page should only
 * save what the user has written.
 */
export type WillClose = boolean;

/** The channels through which the page finishes its work before the window closes, and reports that it has. */
export const windowClosingChannels = {
  onClosing: event<WillClose>('window:farewell'),
  ready: request<[WillClose], void>('window:ready-to-go', 1),
};
