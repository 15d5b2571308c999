import { join } from 'node:path';
import { deleteFileOrFolder } from '../../../../base/node/remove-tree';
import { GuestBrowser } from './guest-browser';
import type { GuestSession } from './guest-session';

export interface GuestBrowsersOptions {
  browserExecutable(): Promise<string>;
  userDataFolder(): string;
}

export interface BrowserLease {
  browser: GuestBrowser;
  /** Must be called when the guest page has closed, so that an unused browser can be ended. Further calls do nothing. */
  release(): void;
}

interface Entry {
  browser: Promise<GuestBrowser>;
  guests: number;
  idle?: NodeJS.Timeout;
}

/**
 * How long an unused browser keeps running. It isn't closed at once, because the user often opens the next guest page
 * soon.
 */
const IDLE_MS = 60_000;

/** Returns a valid folder name that is different for each partition. */
const folderName = (partition: string) => encodeURIComponent(partition).replaceAll('.', '%2E');

/**
 * Returns the map key of the browser for a session. Each persistent partition has its own browser, and all temporary
 * sessions share one. Sessions without network access never share a browser with the others.
 */
function getBrowserKey({ partition, isPersistent, hasNetwork }: GuestSession): string {
  const name = isPersistent ? folderName(partition) : 'without-storage';
  return hasNetwork ? name : `${name}-offline`;
}

/** Starts browsers for guest pages, and ends those that are no longer used. */
export class GuestBrowsers {
  private readonly entries = new Map<string, Entry>();
  /**
   * The browsers that are closing, by their keys. A new browser can't use the same profile folder until the old one has
   * saved its cookies.
   */
  private readonly closing = new Map<string, Promise<void>>();

  constructor(private readonly options: GuestBrowsersOptions) {}

  /** Returns a lease of the session's browser. The browser keeps running while any lease is held. */
  async acquire(session: GuestSession): Promise<BrowserLease> {
    const key = getBrowserKey(session);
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

  /** Ends a partition's browser, even if it is in use, and deletes the data that its pages have stored. */
  async erase(session: GuestSession): Promise<void> {
    if (!session.isPersistent) return;
    const key = getBrowserKey(session);
    const entry = this.entries.get(key);
    await (entry ? this.end(key, entry) : this.closing.get(key));
    // Kills child processes of the browser that are still running, because they could create the profile folder again
    // after it is deleted.
    await entry?.browser.then((browser) => browser.kill()).catch(() => {});
    await deleteFileOrFolder(this.profileFolder(key), 5);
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
