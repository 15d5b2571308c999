import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { ProtocolConnection } from './browser-protocol';

export interface BrowserLaunch {
  executable: string;
  /** The folder of the browser's profile. Only one browser process can use it at a time. */
  profileFolder: string;
  arguments?: string[];
  /** Additional environment variables for the browser. Variables of this process take precedence over them. */
  env?: Record<string, string>;
}

/**
 * Returns switches that make pages keep some unused memory, because allocating it again for each frame takes
 * milliseconds. Pass any other features to enable as `additionalBrowserFeatures`, because the browser reads only one
 * `--enable-features` switch.
 */
export const getBrowserSwitchesForFasterMemoryAllocation = (
  ...additionalBrowserFeatures: string[]
): string[] => [
  `--enable-features=${[
    'PartitionAllocLargeEmptySlotSpanRing',
    'PartitionAllocLargeThreadCacheSize',
    'BlinkUseLargeEmptySlotSpanRingForBufferRoot',
    ...additionalBrowserFeatures,
  ]}`,
  '--js-flags=--min-semi-space-size=16',
];

/**
 * Command-line switches that prevent the browser from asking questions at its first start, updating itself, and
 * connecting to its vendor.
 */
const QUIET_SWITCHES = [
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-quic',
  // Prevents the browser from asking for the password of the desktop's keyring or of the macOS keychain.
  '--password-store=basic',
  '--use-mock-keychain',
  ...getBrowserSwitchesForFasterMemoryAllocation(),
];

const UNUSED_FEATURES = [
  'Translate',
  // Disables a button of the PDF viewer that opens a sign-in window of the browser's vendor.
  'PdfSaveToDrive',
  // Disables the suggestions of the address bar, which load two more pages for each window. Our windows have no address
  // bar.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
];

/**
 * Returns one browser switch that disables the given features and the ones we always disable. They must share a switch,
 * because the browser ignores all but the last one.
 */
export const createBrowserSwitchToDisableFeatures = (...featureNames: string[]): string =>
  `--disable-features=${[...UNUSED_FEATURES, ...featureNames].join(',')}`;

const LONGEST_COMPLAINT = 1000;
/**
 * How long a browser may take to close before it is killed. This takes seconds on a busy computer, and a killed browser
 * may lose cookies, so that users are signed out.
 */
const CLOSING_MS = 20_000;

/**
 * The switches for running the browser as root, where its sandbox can't start. `--test-type` hides the warning about
 * the missing sandbox.
 */
export const SANDBOX_SWITCHES = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : [];

/**
 * Returns the environment variables that the browser needs to read a folder such as "/home/zoë". Without a UTF-8
 * locale, as in containers and over SSH, it can't read such a folder, and its storage would crash repeatedly.
 */
export function getEnvironmentForNonAsciiPath(folder: string): Record<string, string> {
  if (/^[ -~]*$/.test(folder)) return {};
  const { stdout } = spawnSync('locale', ['charmap'], { encoding: 'utf8' });
  return stdout?.trim() === 'UTF-8' ? {} : { LC_ALL: 'C.UTF-8' };
}

/**
 * A running browser with its debugging pipe. The browser ends when the pipe closes, so it never outlives this
 * process.
 */
export class BrowserProcess {
  readonly connection: ProtocolConnection;
  /** The end of the browser's error output, which explains why the browser didn't start. */
  complaint = '';
  private readonly ending: Promise<number | string>;

  private constructor(private readonly child: ChildProcess) {
    this.connection = new ProtocolConnection(
      child.stdio[3] as Writable,
      child.stdio[4] as Readable,
    );
    this.ending = new Promise((resolve) => {
      child.once('error', (error) => resolve(error.message));
      child.once('exit', (code, signal) => resolve(code ?? signal ?? 0));
    });
    child.stderr?.on('data', (text: Buffer) => {
      this.complaint = (this.complaint + text).slice(-LONGEST_COMPLAINT);
    });
  }

  static launch({
    executable,
    profileFolder,
    arguments: extra = [],
    env = {},
  }: BrowserLaunch): BrowserProcess {
    const child = spawn(
      executable,
      [
        '--remote-debugging-pipe',
        `--user-data-dir=${profileFolder}`,
        ...QUIET_SWITCHES,
        ...SANDBOX_SWITCHES,
        ...extra,
      ],
      // Gives the browser its own process group. Signals from the terminal then reach only this process, which closes
      // the browser.
      {
        stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
        detached: true,
        env: { ...env, ...process.env, ...getEnvironmentForNonAsciiPath(profileFolder) },
      },
    );
    return new BrowserProcess(child);
  }

  get pid(): number | undefined {
    return this.child.pid;
  }

  /**
   * Resolves when the browser has ended, with its exit code, the name of the signal that ended it, or the error
   * message if it couldn't start.
   */
  ended(): Promise<number | string> {
    return this.ending;
  }

  /** Asks the browser to close, so that it saves its cookies. Kills it if it takes too long. */
  async close(): Promise<void> {
    const ended = this.ended();
    this.connection.send('Browser.close').catch(() => {});
    const timer = setTimeout(() => this.kill(), CLOSING_MS);
    await ended;
    clearTimeout(timer);
  }

  kill(): void {
    if (this.child.pid === undefined) return;
    try {
      process.kill(-this.child.pid, 'SIGKILL');
    } catch {
      // Ignore the error: `process.kill` throws if the process has already ended.
    }
  }
}
