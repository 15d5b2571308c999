import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { ProtocolConnection } from './browser-protocol';

export interface BrowserLaunch {
  executable: string;
  /** The browser's own folder; one process at a time. */
  profileFolder: string;
  arguments?: string[];
  /** For what our own environment leaves open. */
  env?: Record<string, string>;
}

/** Lets pages keep memory that they have just used: to get it anew for each frame takes milliseconds. */
export const keepingMemory = (...alsoOn: string[]): string[] => [
  `--enable-features=${[
    'PartitionAllocLargeEmptySlotSpanRing',
    'PartitionAllocLargeThreadCacheSize',
    'BlinkUseLargeEmptySlotSpanRingForBufferRoot',
    ...alsoOn,
  ]}`,
  '--js-flags=--min-semi-space-size=16',
];

/** Keeps the browser from asking, updating and calling its maker. */
const QUIET_SWITCHES = [
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-quic',
  // Else it may ask for the password of the desktop's keyring, or of the Mac's.
  '--password-store=basic',
  '--use-mock-keychain',
  ...keepingMemory(),
];

const UNUSED_FEATURES = [
  'Translate',
  // A button over PDF files that opens a window to sign in at the browser's maker.
  'PdfSaveToDrive',
  // Each window would load two pages more, for the suggestions of an address bar that it lacks.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
];

/** The browser takes the last such switch alone, so all that is to be off stands in one. */
export const withoutFeatures = (...names: string[]): string =>
  `--disable-features=${[...UNUSED_FEATURES, ...names].join(',')}`;

const LONGEST_COMPLAINT = 1000;
/** Several that close at once on a busy computer take seconds; ended before, they lose sign-ins. */
const CLOSING_MS = 20_000;

/** The sandbox refuses to start as root; `--test-type` hides the warning bar about it. */
export const SANDBOX_SWITCHES = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : [];

/**
 * Where no locale has UTF-8, as in containers and over SSH, the browser can't read a folder such as
 * "/home/zoë": its storage would crash again and again.
 */
export function localeFor(folder: string): Record<string, string> {
  if (/^[ -~]*$/.test(folder)) return {};
  const { stdout } = spawnSync('locale', ['charmap'], { encoding: 'utf8' });
  return stdout?.trim() === 'UTF-8' ? {} : { LC_ALL: 'C.UTF-8' };
}

/** A running browser with its debugging pipe; it ends when the pipe closes, so never outlives us. */
export class BrowserProcess {
  readonly connection: ProtocolConnection;
  /** The last that it wrote to its error output, for when it does not start. */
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
      // A process group of its own: a signal to our terminal is for us to hand on.
      {
        stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
        detached: true,
        env: { ...env, ...process.env, ...localeFor(profileFolder) },
      },
    );
    return new BrowserProcess(child);
  }

  get pid(): number | undefined {
    return this.child.pid;
  }

  /** Settles with the exit code, or the name of the signal that ended the process. */
  ended(): Promise<number | string> {
    return this.ending;
  }

  /** Lets the browser write its cookies; ends it hard only when it does not answer. */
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
      // Gone already.
    }
  }
}
