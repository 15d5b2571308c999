import { event, request } from './channel';

export const windowChannels = {
  close: request<[], void>('window:close', 0),
  minimize: request<[], void>('window:minimize', 0),
  toggleMaximize: request<[], boolean>('window:toggle-maximize', 0),
  setOnboardingMode: request<[enabled: boolean], boolean>('window:set-onboarding-mode', 1),
  isFocused: request<[], boolean>('window:is-focused', 0),
  onFocusChanged: event<boolean>('window:focus-changed'),
};
