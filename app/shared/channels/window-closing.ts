import { createEventChannel, createRequestChannel } from './channel';

export type WillClose = boolean;

/**
 * The channels through which the page learns that the window is about to close, and reports that it has finished its
 * work.
 */
export const windowClosingChannels = {
  onClosing: createEventChannel<WillClose>('window:farewell'),
  ready: createRequestChannel<[WillClose], void>('window:ready-to-go', 1),
};
