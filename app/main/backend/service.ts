/*
 * Declares how the desktop setup and the backend lifecycle are created from the application's
 * context, and how the lifecycle is closed.
 */
import { emitMockedRuntimeReady } from '../development/mocked-runtime';
import { isMockedE2eRuntimeIpcEnabled } from '../development/switches';
import type { DesktopSessionSupervisor } from '../session/desktop-session-supervisor';
import type { Service } from '../start/service';
import {
  type BackendLifecycle,
  type BackendLink,
  createBackendLifecycle,
} from './backend-lifecycle';
import { createDesktopSetup, type DesktopSetup } from './desktop-setup';

export const desktopSetup: Service<DesktopSetup> = {
  create: ({ shell, mainWindow, isPackagedApp }) =>
    createDesktopSetup(shell.channels, mainWindow.current, isPackagedApp),
};

export const backendLifecycle: Service<
  BackendLifecycle<BackendLink>,
  { sessionSupervisor: DesktopSessionSupervisor }
> = {
  create: ({ env, mainWindow }, services) =>
    createBackendLifecycle({
      // Asks the supervisor on each call instead of capturing a token once, so a renewed token is
      // picked up.
      getAccessToken: () => services.sessionSupervisor.getAccessToken(),
      getMainWindow: mainWindow.current,
      ...(isMockedE2eRuntimeIpcEnabled(env) && { emitMockedRuntimeReady }),
    }),
  // Without a current backend there is nothing to shut down. Otherwise the result of `shutdown` is
  // returned to the caller.
  close: (lifecycle) => lifecycle.current()?.shutdown(),
};
