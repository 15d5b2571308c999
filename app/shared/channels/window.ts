/*
 * Declares the typed channels with which the page controls its window and follows its focus:
 * isFocused answers once on request, while onFocusChanged delivers booleans as events.
 */
import { createEventChannel, createRequestChannel } from './channel';

export const windowChannels = {
  close: createRequestChannel<[], void>('window:close', 0),
  minimize: createRequestChannel<[], void>('window:minimize', 0),
  toggleMaximize: createRequestChannel<[], boolean>('window:toggle-maximize', 0),
  setOnboardingMode: createRequestChannel<[enabled: boolean], boolean>(
    'window:set-onboarding-mode',
    1,
  ),
  isFocused: createRequestChannel<[], boolean>('window:is-focused', 0),
  onFocusChanged: createEventChannel<boolean>('window:focus-changed'),
};
