import type { GuestContents } from '../../../../shell';

/**
 * When a browser page is requested, the window has this much time to begin creating the page. After that, the main
 * process stops waiting for the page.
 */
const CREATION_START_TIMEOUT_MS = 5000;
/**
 * The maximum time until a guest page that is being created is ready. It is long, because the first guest page of a
 * workspace has to start a browser.
 */
export const STARTING_MS = 30_000;

interface Wait {
  workspaceId: string;
  resolve(guest: GuestContents): void;
  reject(error: Error): void;
  timer?: NodeJS.Timeout;
}

/** Manages the calls that wait until the window has registered a tab's guest page. */
export class GuestWaits {
  private readonly waits = new Map<string, Wait>();
  private readonly promises = new Map<string, Promise<GuestContents>>();
  /** For each workspace, when the creation of its most recent guest page began. */
  private readonly begunAt = new Map<string, number>();

  /** Records that a guest page of this workspace is being created. */
  onGuestRequested(workspaceId: string): void {
    this.begunAt.set(workspaceId, Date.now());
  }

  /** Returns a promise for the guest page. All calls with the same key share one promise. */
  wait(key: string, workspaceId: string, tabId: string): Promise<GuestContents> {
    const existing = this.promises.get(key);
    if (existing) return existing;
    const promise = new Promise<GuestContents>((resolve, reject) => {
      const wait: Wait = { workspaceId, resolve, reject };
      const startedAt = Date.now();
      const checkTimeout = () => {
        const isStarting = startedAt - (this.begunAt.get(workspaceId) ?? 0) < STARTING_MS;
        const remainingMs =
          startedAt + (isStarting ? STARTING_MS : CREATION_START_TIMEOUT_MS) - Date.now();
        if (remainingMs > 0) wait.timer = setTimeout(checkTimeout, remainingMs);
        else this.fail(key, `Browser guest registration timed out for tab ${tabId}.`);
      };
      wait.timer = setTimeout(checkTimeout, CREATION_START_TIMEOUT_MS);
      this.waits.set(key, wait);
    });
    this.promises.set(key, promise);
    return promise;
  }

  settle(key: string, guest: GuestContents): void {
    this.take(key)?.resolve(guest);
  }

  fail(key: string, message: string): void {
    this.take(key)?.reject(new Error(message));
  }

  failWorkspace(workspaceId: string, message: string): void {
    this.begunAt.delete(workspaceId);
    for (const [key, wait] of Array.from(this.waits)) {
      if (wait.workspaceId === workspaceId) this.fail(key, message);
    }
  }

  failAll(message: string): void {
    for (const key of Array.from(this.waits.keys())) this.fail(key, message);
  }

  private take(key: string): Wait | undefined {
    const wait = this.waits.get(key);
    clearTimeout(wait?.timer);
    this.waits.delete(key);
    this.promises.delete(key);
    return wait;
  }
}
