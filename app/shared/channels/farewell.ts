import { event, request } from './channel';

/** Whether the window goes for certain. Before the user is asked, only what he wrote is kept. */
export type IsCertain = boolean;

/** The window goes in a moment: what the page has begun ends before that. */
export const farewellChannels = {
  onFarewell: event<IsCertain>('window:farewell'),
  ready: request<[IsCertain], void>('window:ready-to-go', 1),
};
