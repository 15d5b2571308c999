/*
 * Stands in for the running application without starting or ending a real one. The constructor
 * lays the given facts over a set of defaults, and calls such as `relaunch` and
 * `registerLinkScheme` only change fields that can be read afterwards. Ending works through the
 * inherited emitter: `quit` first lets the listeners of `quit-requested` object and then goes
 * through `exit`, which stores the code while the process keeps running.
 */
import type { ApplicationEvents, ShellApplication } from '../application';
import { Emitter } from '../emitter';

export interface FakeApplicationOptions {
  isPackaged: boolean;
  version: string;
  applicationFolder: string;
  resourcesFolder: string;
  applicationDataFolder: string;
  userDataFolder: string;
  homeFolder: string;
}

const FACTS: FakeApplicationOptions = {
  isPackaged: false,
  version: '0.0.0',
  applicationFolder: '/application',
  resourcesFolder: '/application/resources',
  applicationDataFolder: '/home/tester/.config',
  userDataFolder: '/home/tester/.config/application',
  homeFolder: '/home/tester',
};

export class FakeApplication extends Emitter<ApplicationEvents> implements ShellApplication {
  readonly isPackaged: boolean;
  readonly version: string;
  readonly applicationFolder: string;
  readonly resourcesFolder: string;
  readonly applicationDataFolder: string;
  name = 'application';
  userDataFolder: string;

  /** The result of `acquireInstanceLock`. */
  isFirstInstance = true;
  /** The exit code after `quit` or `exit`; null until then. */
  exitCode: number | null = null;
  relaunches = 0;
  readonly linkSchemes = new Set<string>();
  private readonly home: string;

  constructor(facts: Partial<FakeApplicationOptions> = {}) {
    super();
    // Given facts win over the defaults, so `{ version: '2.0.0' }` changes the version and leaves
    // the six other facts as they are.
    const all = { ...FACTS, ...facts };
    this.isPackaged = all.isPackaged;
    this.version = all.version;
    this.applicationFolder = all.applicationFolder;
    this.resourcesFolder = all.resourcesFolder;
    this.applicationDataFolder = all.applicationDataFolder;
    this.userDataFolder = all.userDataFolder;
    this.home = all.homeFolder;
  }

  homeFolder = () => this.home;

  async acquireInstanceLock(): Promise<boolean> {
    return this.isFirstInstance;
  }

  markAsEnding(): void {}

  async whenReady(): Promise<void> {}

  quit(): void {
    // A prevented quit leaves `exitCode` null, so the next call asks the listeners again. Once a
    // code is set, they aren't asked anymore.
    if (this.exitCode === null && !this.isPreventedByListener('quit-requested')) this.exit(0);
  }

  relaunch(): void {
    this.relaunches++;
  }

  exit(code: number): void {
    // The first code wins: after `exit(3)`, a call of `exit(0)` leaves 3. A stored 0 is kept too,
    // because `??=` replaces only null or undefined.
    this.exitCode ??= code;
  }

  async registerLinkScheme(scheme: string): Promise<boolean> {
    this.linkSchemes.add(scheme);
    return true;
  }

  async isLinkSchemeHandler(scheme: string): Promise<boolean> {
    return this.linkSchemes.has(scheme);
  }

  scriptRuntime = () => ({ executable: process.execPath, environment: {} });
}
