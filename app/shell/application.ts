import type { Emits, Preventable } from './events';

export interface SecondLaunch {
  /** The other process's command line, without its executable. */
  arguments: string[];
  workingFolder: string;
}

export type ApplicationEvents = {
  /** The last window is gone. */
  'window-all-closed': [];
  /** The user asked for the application again (macOS: a click on its icon). */
  activate: [];
  /** Someone asked to quit; held back, the application goes on until `quit()` raises it again. */
  'quit-requested': [Preventable];
  'second-launch': [SecondLaunch];
  /** macOS hands over a link of the application's own scheme. */
  'open-url': [Preventable, url: string];
};

/** Facts and life cycle of the application. */
export interface ShellApplication extends Emits<ApplicationEvents> {
  readonly isPackaged: boolean;
  readonly version: string;
  /** The application's own folder, and the one of its packaged resources. */
  readonly applicationFolder: string;
  readonly resourcesFolder: string;
  /** The folder under which each application of this user keeps its data. */
  readonly applicationDataFolder: string;
  homeFolder(): string;

  name: string;
  /** Set before anything is written; the window's profile and every store lie in it. */
  userDataFolder: string;

  /**
   * True when this process is the only one on its user-data folder. Otherwise the first process
   * has been given this one's command line as `second-launch`.
   */
  acquireInstanceLock(): Promise<boolean>;

  /** For the way out: a second launch now waits for this process's end, and takes its place. */
  makeWay(): void;

  /** Settles when windows can be created. */
  whenReady(): Promise<void>;

  quit(): void;
  /** Starts the application again after this process has ended, without the link that opened it. */
  relaunch(): void;
  /** Ends at once, without asking anyone; the browsers are closed first. */
  exit(code: number): void;

  /** Links of this scheme come to the application, started as `arguments` say when unpackaged. */
  registerLinkScheme(
    scheme: string,
    launch?: { executable: string; arguments: string[] },
  ): Promise<boolean>;
  isLinkSchemeHandler(scheme: string): Promise<boolean>;

  /** How a child process runs a plain script with the application's own executable. */
  scriptRuntime(): { executable: string; environment: Record<string, string> };
}
