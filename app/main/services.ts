import type { Environment } from '../../base/common/setting-names';
import type { DesktopShell, Unsubscribe } from '../shell';
import type { BackendLifecycle, BackendLink } from './backend/backend-lifecycle';
import type { DesktopSetup } from './desktop-setup';
import type { DesktopSessionSupervisor } from './session/desktop-session-supervisor';
import type { SessionStorage } from './session/session-storage';
import type { MainWindow } from './window/main-window';

/** Every long-lived object of the main process, built once, in the order of the start-up list. */
export interface Services {
  sessionStorage: SessionStorage;
  desktopSetup: DesktopSetup;
  backendLifecycle: BackendLifecycle<BackendLink>;
  sessionSupervisor: DesktopSessionSupervisor;
  cleanupDesktopSessionIpc: Unsubscribe;
  cleanupAuthIpc: Unsubscribe;
  cleanupDeviceIdentityIpc: Unsubscribe;
}

export interface StartupContext {
  shell: DesktopShell;
  /** Open since before the services were loaded; its page comes after them. */
  mainWindow: MainWindow;
  env: Environment;
  apiBaseUrl: string;
  userDataPath: string;
  isPackagedApp: boolean;
  /** What other entries build; asking for a service before its turn fails. */
  services: Readonly<Services>;
}

export type StartupEntry = {
  [Name in keyof Services]: {
    name: Name;
    create(context: StartupContext): Services[Name];
  };
}[keyof Services];

/** Builds the services one after the other. */
export function createServices(
  entries: readonly StartupEntry[],
  context: Omit<StartupContext, 'services'>,
): Readonly<Services> {
  const built = new Map<PropertyKey, unknown>();
  const services = new Proxy({} as Services, {
    get(_target, name) {
      if (!built.has(name)) throw new Error(`The service "${String(name)}" is not built yet.`);
      return built.get(name);
    },
  });
  for (const entry of entries) built.set(entry.name, entry.create({ ...context, services }));
  return services;
}
