import type { GuestContents } from '../../../../shell';

/** How long the window may take to put a guest element into its page. */
const ASKING_MS = 5000;
/** How long the shell may take with it: the first one of a workspace starts a browser. */
export const STARTING_MS = 30_000;

interface Wait {
  workspaceId: string;
  resolve(guest: GuestContents): void;
  reject(error: Error): void;
  timer?: NodeJS.Timeout;
}

/** Those who need a tab's guest before the window has registered one. */
export class GuestWaits {
  private readonly waits = new Map<string, Wait>();
  private readonly promises = new Map<string, Promise<GuestContents>>();
  /** When the shell last began a guest of each workspace. */
  private readonly begunAt = new Map<string, number>();

  /** The shell begins a guest of this workspace. */
  expect(workspaceId: string): void {
    this.begunAt.set(workspaceId, Date.now());
  }

  /** All who wait for one key share one promise. */
  wait(key: string, workspaceId: string, tabId: string): Promise<GuestContents> {
    const known = this.promises.get(key);
    if (known) return known;
    const promise = new Promise<GuestContents>((resolve, reject) => {
      const wait: Wait = { workspaceId, resolve, reject };
      const since = Date.now();
      const check = () => {
        const isStarting = since - (this.begunAt.get(workspaceId) ?? 0) < STARTING_MS;
        const left = since + (isStarting ? STARTING_MS : ASKING_MS) - Date.now();
        if (left > 0) wait.timer = setTimeout(check, left);
        else this.fail(key, `Browser guest registration timed out for tab ${tabId}.`);
      };
      wait.timer = setTimeout(check, ASKING_MS);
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
