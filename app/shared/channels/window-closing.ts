import { event, request } from './channel';

/**
 * Whether the window will definitely close. If not, the user is still asked for confirmation, and the page should only
 * save what the user has written.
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
