import { join } from 'node:path';
import { removeTree } from '../../../../base/node/remove-tree';
import { GuestBrowser } from './guest-browser';
import type { GuestSession } from './guest-session';

export interface GuestBrowsersOptions {
  browserExecutable(): Promise<string>;
  userDataFolder(): string;
}

export interface BrowserLease {
  browser: GuestBrowser;
  /** The guest is gone; twice does nothing. */
  release(): void;
}

interface Entry {
  browser: Promise<GuestBrowser>;
  guests: number;
  idle?: NodeJS.Timeout;
}

/** A browser that nobody uses stays this long: the next guest is often only a click away. */
const IDLE_MS = 60_000;

/** A folder of its own for each partition, whatever its name holds. */
const folderName = (partition: string) => encodeURIComponent(partition).replaceAll('.', '%2E');

/** One browser for each partition that keeps its storage, one for all others, with network or not. */
function browserOf({ partition, isPersistent, hasNetwork }: GuestSession): string {
  const name = isPersistent ? folderName(partition) : 'without-storage';
  return hasNetwork ? name : `${name}-offline`;
}

/** Which browser runs which partition. */
export class GuestBrowsers {
  private readonly entries = new Map<string, Entry>();
  /** Browsers that are still writing their cookies; their folders are not free yet. */
  private readonly closing = new Map<string, Promise<void>>();

  constructor(private readonly options: GuestBrowsersOptions) {}

  /** The session's browser, which runs at least until it is released. */
  async acquire(session: GuestSession): Promise<BrowserLease> {
    const key = browserOf(session);
    const entry = this.entries.get(key) ?? this.begin(key, session.hasNetwork);
    entry.guests++;
    clearTimeout(entry.idle);
    let isHeld = true;
    const release = () => {
      if (!isHeld) return;
      isHeld = false;
      if (--entry.guests > 0 || this.entries.get(key) !== entry) return;
      entry.idle = setTimeout(() => void this.end(key, entry), IDLE_MS).unref();
    };
    try {
      return { browser: await entry.browser, release };
    } catch (error) {
      release();
      throw error;
    }
  }

  /** Ends the partition's browser, whoever uses it, and deletes what its pages have stored. */
  async erase(session: GuestSession): Promise<void> {
    // The others share one, and what they have goes with their last guest.
    if (!session.isPersistent) return;
    const key = browserOf(session);
    const entry = this.entries.get(key);
    await (entry ? this.end(key, entry) : this.closing.get(key));
    // Its helpers end after it, and would make the folder anew.
    await entry?.browser.then((browser) => browser.kill()).catch(() => {});
    await removeTree(this.profileFolder(key), 5);
  }

  async close(): Promise<void> {
    const ending = [...this.entries].map(([key, entry]) => this.end(key, entry));
    await Promise.all([...ending, ...this.closing.values()]);
  }

  private async start(key: string, hasNetwork: boolean): Promise<GuestBrowser> {
    await this.closing.get(key);
    const executable = await this.options.browserExecutable();
    return GuestBrowser.start(executable, this.profileFolder(key), hasNetwork);
  }

  private profileFolder = (key: string) => join(this.options.userDataFolder(), 'guests', key);

  private begin(key: string, hasNetwork: boolean): Entry {
    const entry: Entry = { browser: this.start(key, hasNetwork), guests: 0 };
    this.entries.set(key, entry);
    const forget = () => {
      clearTimeout(entry.idle);
      if (this.entries.get(key) === entry) this.entries.delete(key);
    };
    entry.browser.then((browser) => browser.ended().then(forget), forget);
    return entry;
  }

  private async end(key: string, entry: Entry): Promise<void> {
    clearTimeout(entry.idle);
    if (this.entries.get(key) === entry) this.entries.delete(key);
    const closed = entry.browser.then((browser) => browser.close()).catch(() => {});
    this.closing.set(key, closed);
    await closed;
    if (this.closing.get(key) === closed) this.closing.delete(key);
  }
}
