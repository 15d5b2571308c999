import type { Emits, Preventable } from './events';

export interface SecondLaunch {
  /** The command-line arguments with which the application was started a second time, without the executable. */
  arguments: string[];
  workingFolder: string;
}

export type ApplicationEvents = {
  /** The last window has closed. */
  'window-all-closed': [];
  /** The user activated the application again, for example by clicking its icon on macOS. */
  activate: [];
  /** `quit()` was called. If a listener calls `preventDefault()`, the application keeps running. */
  'quit-requested': [Preventable];
  'second-launch': [SecondLaunch];
  /** macOS asks the application to open a link with the application's own URL scheme. */
  'open-url': [Preventable, url: string];
};

/** Information about the application, and control of its life cycle. */
export interface ShellApplication extends Emits<ApplicationEvents> {
  readonly isPackaged: boolean;
  readonly version: string;
  /** The folder with the application's files. `resourcesFolder` contains its icons and themes. */
  readonly applicationFolder: string;
  readonly resourcesFolder: string;
  /** The folder in which each application of this user has its own data folder, such as `~/.config`. */
  readonly applicationDataFolder: string;
  homeFolder(): string;

  name: string;
  /** The folder for the window's browser profile and all stored data. Set it before anything is written. */
  userDataFolder: string;

  /**
   * Tries to reserve the user data folder for this process. Returns false if another process has already reserved the
   * folder. That process then receives a `second-launch` event with the command line of this process.
   */
  acquireInstanceLock(): Promise<boolean>;

  /**
   * Announces that this process is about to end. If the user starts the application now, the new process waits for this
   * one to end instead of giving up.
   */
  markAsEnding(): void;

  /** Resolves when windows can be created. */
  whenReady(): Promise<void>;

  quit(): void;
  /**
   * Makes the application start again when this process ends. The new process doesn't open the links from the command
   * line again.
   */
  relaunch(): void;
  /** Closes the browsers and ends the process, without a `quit-requested` event. */
  exit(code: number): void;

  /**
   * Makes the system open links with this URL scheme in the application, and returns whether that succeeded. The system
   * runs the command `launch` for each link. By default, this command starts the application.
   */
  registerLinkScheme(
    scheme: string,
    launch?: { executable: string; arguments: string[] },
  ): Promise<boolean>;
  isLinkSchemeHandler(scheme: string): Promise<boolean>;

  /** Returns the executable and the environment variables that a child process needs to run a Node.js script. */
  scriptRuntime(): { executable: string; environment: Record<string, string> };
}
