/*
 * Lets the page close, minimize and resize its window and choose the theme, and tells it when the
 * window gains or loses focus. Requests look up the window anew through the getter, while the
 * focus events stay tied to the window that exists during setup. The onboarding state lives in the
 * closure, so entering and leaving must alternate.
 */
import { CleanUps } from '../../../base/common/clean-ups';
import { applicationChannels } from '../../shared/channels/application';
import { windowChannels } from '../../shared/channels/window';
import type { DesktopShell, Rectangle, ShellWindow, ThemeSource, Unsubscribe } from '../../shell';
import { sendToRenderer, type WindowGetter } from './send-to-renderer';
import {
  APP_MIN_HEIGHT,
  APP_MIN_WIDTH,
  ONBOARDING_WINDOW_HEIGHT,
  ONBOARDING_WINDOW_WIDTH,
} from './window-size';

/**
 * Checks at run time, because a value sent over IPC need not match its declared type.
 */
const isThemeSource = (value: unknown): value is ThemeSource =>
  value === 'system' || value === 'light' || value === 'dark';

/** Registers the IPC channels through which the page controls its window. */
export function setupWindowControlIpc(
  { channels, theme }: Pick<DesktopShell, 'channels' | 'theme'>,
  getMainWindow: WindowGetter,
): Unsubscribe {
  let isOnboarding = false;
  // Stays null if the window was maximized, since its bounds would then be those of the screen.
  // Leaving onboarding maximizes it again instead.
  let boundsBefore: Rectangle | null = null;
  let wasMaximized = false;

  const enterOnboarding = (window: ShellWindow) => {
    wasMaximized = window.isMaximized();
    boundsBefore = wasMaximized ? null : window.bounds();
    if (window.isFullScreen()) window.setFullScreen(false);
    window.setResizable(true);
    window.setMinimumSize(ONBOARDING_WINDOW_WIDTH, ONBOARDING_WINDOW_HEIGHT);
    window.setMaximizable(false);
    window.setFullScreenable(false);
    window.setResizable(false);
  };
  const leaveOnboarding = (window: ShellWindow) => {
    window.setResizable(true);
    window.setMaximizable(true);
    window.setFullScreenable(true);
    // Sets the normal minimum before the old bounds are restored, so that they are applied under
    // the limits they were made for.
    window.setMinimumSize(APP_MIN_WIDTH, APP_MIN_HEIGHT);
    if (boundsBefore) window.setBounds(boundsBefore);
    if (wasMaximized) window.maximize();
    boundsBefore = null;
  };

  const cleanUps = new CleanUps();
  cleanUps.add(
    channels.handle(applicationChannels.setThemeSource, (_sender, source) => {
      if (isThemeSource(source)) theme.source = source;
    }),
    channels.handle(windowChannels.close, () => getMainWindow()?.close()),
    channels.handle(windowChannels.minimize, () => getMainWindow()?.minimize()),
    // Switches between full screen and the normal size. The channel's name is misleading: nothing is maximized.
    channels.handle(windowChannels.toggleMaximize, () => {
      const window = getMainWindow();
      // Full screen would break the fixed onboarding size, so the request is refused and the page
      // learns that the window is not in full screen.
      if (!window || isOnboarding) return false;
      const fullScreen = !window.isFullScreen();
      window.setFullScreen(fullScreen);
      return fullScreen;
    }),
    channels.handle(windowChannels.setOnboardingMode, (_sender, enabled) => {
      const window = getMainWindow();
      // Ignoring a repeated value matters: a second `true` would replace the remembered bounds
      // with those of the onboarding window.
      if (!window || typeof enabled !== 'boolean' || enabled === isOnboarding) return isOnboarding;
      isOnboarding = enabled;
      if (enabled) enterOnboarding(window);
      else leaveOnboarding(window);
      return isOnboarding;
    }),
    channels.handle(windowChannels.isFocused, () => getMainWindow()?.isFocused() ?? false),
  );

  const window = getMainWindow();
  if (window) {
    const tellFocus = (isFocused: boolean) => () =>
      sendToRenderer(window, windowChannels.onFocusChanged, isFocused);
    cleanUps.add(window.on('focus', tellFocus(true)), window.on('blur', tellFocus(false)));
  }
  return cleanUps.run;
}
