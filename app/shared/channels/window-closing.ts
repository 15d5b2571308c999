import { event, request } from './channel';

/**
 * True if the window will definitely close. False if the user is still asked for confirmation. In this case, the page
 * should only save what the user has written.
 */
export type WillClose = boolean;

/**
 * The channels through which the page learns that the window is about to close, and reports that it has finished its
 * work.
 */
export const windowClosingChannels = {
  onClosing: event<WillClose>('window:farewell'),
  ready: request<[WillClose], void>('window:ready-to-go', 1),
};
