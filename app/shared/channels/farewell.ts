import { request, signal } from './channel';

/** The window goes in a moment: what the page has begun ends before that. */
export const farewellChannels = {
  onFarewell: signal('window:farewell'),
  ready: request<[], void>('window:ready-to-go', 0),
};
