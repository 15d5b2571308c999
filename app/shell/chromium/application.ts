import { spawn } from 'node:child_process';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isDiskFullMessage } from '../../../base/common/full-disk';
import { writeToLogAndTerminal } from '../../../base/node/start-script-messages';
import { DISK_FULL } from '../../shared/ipc-failure';
import type { ApplicationEvents, ShellApplication } from '../application';
import { Emitter } from '../emitter';

export interface ApplicationFacts {
  isPackaged: boolean;
  version: string;
  applicationFolder: string;
  resourcesFolder: string;
}

export interface ApplicationParts
  extends Pick<ShellApplication, 'registerLinkScheme' | 'isLinkSchemeHandler'> {
  acquireLock: (userDataFolder: string) => Promise<boolean>;
  markAsEnding: () => void;
  /** Makes sure that windows can open. Rejects if they can't, for example because no browser is installed. */
  prepare: () => Promise<void>;
  /** Shows the user why the application can't run. Settles when the user has closed the message. */
  showFailure: (reason: string) => Promise<void>;
}

/**
 * How long the application waits for its browsers to close before it exits. Browsers that are still running at that
 * time end by themselves, because they lose their debugging pipe.
 */
const CLOSING_MS = 23_000;

const isLink = (parameter: string) => /^[a-z][a-z\d+.-]*:\/\//i.test(parameter);

export function getApplicationDataFolder(): string {
  const home = homedir();
  if (process.platform === 'darwin') return join(home, 'Library', 'Application Support');
  if (process.platform === 'win32') return process.env.APPDATA ?? join(home, 'AppData', 'Roaming');
  return process.env.XDG_CONFIG_HOME || join(home, '.config');
}

export const getSystemCacheFolder = (): string =>
  process.platform === 'darwin'
    ? join(homedir(), 'Library', 'Caches')
    : process.env.XDG_CACHE_HOME || join(homedir(), '.cache');

export class ChromiumApplication extends Emitter<ApplicationEvents> implements ShellApplication {
  readonly isPackaged: boolean;
  readonly version: string;
  readonly applicationFolder: string;
  readonly resourcesFolder: string;
  readonly applicationDataFolder = getApplicationDataFolder();
  name = 'Application';
  userDataFolder = '';
  /** Closes all browsers that the application has started, and with them all windows. */
  closeBrowsers: () => Promise<void> = async () => {};
  private readonly ready: Promise<void>;
  private isEnding = false;
  private failure: Promise<void> | null = null;

  constructor(
    facts: ApplicationFacts,
    private readonly parts: ApplicationParts,
  ) {
    super();
    this.isPackaged = facts.isPackaged;
    this.version = facts.version;
    this.applicationFolder = facts.applicationFolder;
    this.resourcesFolder = facts.resourcesFolder;
    // Begins to prepare the browser while the rest of the application starts. If that fails, `whenReady` reports the
    // error.
    this.ready = parts.prepare();
    this.ready.catch(() => {});
  }

  homeFolder = homedir;

  /** Waits until windows can open. If they can't, prints the reason to the terminal and exits. */
  async whenReady(): Promise<void> {
    try {
      await this.ready;
    } catch (error) {
      writeToLogAndTerminal(error instanceof Error ? error.message : String(error), console.error);
      this.exit(1);
      await new Promise(() => {});
    }
  }

  acquireInstanceLock(): Promise<boolean> {
    return this.parts.acquireLock(this.userDataFolder);
  }

  markAsEnding(): void {
    this.parts.markAsEnding();
  }

  /**
   * Shows why the application can't run, and exits when the user has closed the message. Printing the reason isn't
   * enough, because an application that was started from the desktop's menu has no terminal.
   */
  fail(details: string): void {
    const isDiskFull = isDiskFullMessage(details);
    if (isDiskFull || this.isEnding) console.error(details);
    if (this.isEnding) return;
    const reason = isDiskFull ? DISK_FULL : details;
    writeToLogAndTerminal(`Vostrel could not start: ${reason}`, console.error);
    this.failure = this.parts.showFailure(reason).catch(() => {});
    this.exit(1);
  }

  quit(): void {
    if (this.failure) process.exit(1);
    if (!this.isEnding && !this.isPreventedByListener('quit-requested')) this.exit(0);
  }

  exit(code: number): void {
    if (this.isEnding) return;
    this.isEnding = true;
    this.markAsEnding();
    const timeout = new Promise((resolve) => setTimeout(resolve, CLOSING_MS));
    Promise.race([this.closeBrowsers(), timeout])
      .catch((error) => console.error('[shell] The browsers did not close:', error))
      .then(() => this.failure)
      .finally(() => process.exit(code));
  }

  relaunch(): void {
    const { VOSTREL_RESTART_EXIT_CODE: restartCode } = process.env;
    if (restartCode) {
      // Exits with `restartCode`, which tells the start script to start the application again.
      process.once('exit', () => {
        process.exitCode = Number(restartCode);
      });
      return;
    }
    process.once('exit', () => {
      const parameters = process.argv.slice(1).filter((parameter) => !isLink(parameter));
      spawn(process.execPath, [...process.execArgv, ...parameters], {
        detached: true,
        stdio: 'inherit',
      }).unref();
    });
  }

  registerLinkScheme: ShellApplication['registerLinkScheme'] = (...args) =>
    this.parts.registerLinkScheme(...args);
  isLinkSchemeHandler: ShellApplication['isLinkSchemeHandler'] = (scheme) =>
    this.parts.isLinkSchemeHandler(scheme);

  /**
   * Returns the main process's own executable, which runs Node.js scripts without any special environment variables.
   */
  scriptRuntime = () => ({ executable: process.execPath, environment: {} });
}
