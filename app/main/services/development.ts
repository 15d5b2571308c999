/*
 * Passes the startup context to two setups for development, a mocked runtime and an outage
 * control. Both receive the getter mainWindow.current instead of a window, so they can look up the
 * window at the time they need it.
 */
import { setupHeadlessOutageControl } from '../development/headless-control';
import { setupMockedE2eRuntimeIpc } from '../development/mocked-runtime';
import type { Service } from './service';

export const mockedRuntime: Service<void> = {
  create: ({ shell, mainWindow, env }) =>
    setupMockedE2eRuntimeIpc(shell.channels, mainWindow.current, env),
};

export const headlessControl: Service<ReturnType<typeof setupHeadlessOutageControl>> = {
  create: ({ shell, mainWindow, env, quitWithoutConfirmation: quitWithoutQuestion }) =>
    setupHeadlessOutageControl({
      application: shell.application,
      getMainWindow: mainWindow.current,
      requestShutdown: quitWithoutQuestion,
      env,
    }),
};
