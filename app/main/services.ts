import type { DesktopShell } from '../shell';
import type { DesktopSetup } from './desktop-setup';
import type { MainWindow } from './window/main-window';

/** Every long-lived object of the main process, built once, in the order of the start-up list. */
export interface Services {
  mainWindow: MainWindow;
  desktopSetup: DesktopSetup;
}

export interface StartupContext {
  shell: DesktopShell;
  apiBaseUrl: string;
  userDataPath: string;
  isPackagedApp: boolean;
  /** The folder of the main-process script. */
  scriptFolder: string;
  /** Names what other services will ask for later; asking before it is built fails. */
  services: Readonly<Services>;
  isQuitting: () => boolean;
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
  const built: Partial<Services> = {};
  const services = new Proxy(built, {
    get(target, name) {
      if (!(name in target)) throw new Error(`The service "${String(name)}" is not built yet.`);
      return Reflect.get(target, name);
    },
  }) as Readonly<Services>;
  for (const entry of entries) {
    Object.assign(built, { [entry.name]: entry.create({ ...context, services }) });
  }
  return services;
}
