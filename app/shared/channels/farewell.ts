import { event, request } from './channel';

/**
 * Whether the window will definitely close. If not, the user is still to be asked, and the page should only
 * save what the user has written.
 */
export type IsCertain = boolean;

/** The channels through which the page finishes its work before the window closes, and reports that it has. */
export const farewellChannels = {
  onFarewell: event<IsCertain>('window:farewell'),
  ready: request<[IsCertain], void>('window:ready-to-go', 1),
};
