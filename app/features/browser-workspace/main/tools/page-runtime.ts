import { randomUUID } from 'node:crypto';
import { CleanUps } from '../../../../../base/common/clean-ups';
import type { GuestContents } from '../../../../shell';
import { GUEST_WORLD_ID, PAGE_TOOLS_GLOBAL, type PageTools } from '../../contract/page-tools';
import { pageInspectionWithTimeout } from './action-time';
import { BrowserDocumentChangedError, BrowserOperationCancelledError } from './tool-errors';

const DEFAULT_MS = 3000;
const MAX_SNAPSHOTS = 5;

interface PageSession {
  /** Whether the current document already contains the scripts that carry out agents' tool calls. */
  installed: boolean;
  /** Increases whenever the page loads another document. */
  generation: number;
  revoked: boolean;
  /** The elements of recent snapshots. Each string is the JSON text of all elements in one snapshot. */
  names: string[];
  /** Functions that cancel the calls that are waiting for a result from the page. */
  cancel: Set<(error: Error) => void>;
  /** Maps each tool call's token to a function that returns whether the call is still allowed to change the page. */
  mutations: Map<string, () => boolean>;
}

type Call<Name extends keyof PageTools> = Parameters<PageTools[Name]>;
type Answer<Name extends keyof PageTools> = Awaited<ReturnType<PageTools[Name]>>;

const createDocumentChangedError = () =>
  new BrowserDocumentChangedError('Browser inspection cancelled: document changed.');
const createCancelledError = (reason = '.') =>
  new BrowserOperationCancelledError(`Browser inspection cancelled${reason}`);

/** Runs the tools in guest pages and returns their results. */
export class BrowserPageRuntime {
  private readonly sessions = new WeakMap<GuestContents, PageSession>();
  private scripts?: Promise<string>;

  /**
   * `readScripts` loads the bundled scripts that implement the tools. They are large, so they're loaded on the first
   * tool call.
   */
  constructor(private readonly readScripts: () => Promise<string>) {}

  revision = (guest: GuestContents): number => this.sessionOf(guest).generation;

  isAvailable = (guest: GuestContents): boolean =>
    !guest.isDestroyed() && !this.sessionOf(guest).revoked;

  rememberSnapshot(guest: GuestContents, names: string): void {
    const session = this.sessionOf(guest);
    session.names = [...session.names, names].slice(-MAX_SNAPSHOTS);
  }

  /** Cancels all calls, because the guest page was removed from its tab. */
  cancelGuest(guest: GuestContents): void {
    if (guest.isDestroyed()) return;
    const session = this.sessionOf(guest);
    session.revoked = true;
    this.reset(session, createCancelledError(': guest was removed.'));
  }

  /**
   * Returns whether the tool call with this token may change the page now. The page's script waits for the answer.
   */
  authorize(guest: GuestContents, token: unknown): boolean {
    const check = typeof token === 'string' && this.sessions.get(guest)?.mutations.get(token);
    return check ? check() : false;
  }

  async inspect<Name extends keyof PageTools>(
    guest: GuestContents,
    tool: Name,
    args: Call<Name>,
    timeoutMs = DEFAULT_MS,
    signal?: AbortSignal,
  ): Promise<Answer<Name>> {
    if (signal?.aborted || !this.isAvailable(guest)) throw createCancelledError();
    const session = this.sessionOf(guest);
    const { generation } = session;
    const expiresAt = Date.now() + timeoutMs;
    let reject = (_error: Error) => {};
    const interrupted = new Promise<never>((_resolve, rejectPromise) => {
      reject = rejectPromise;
      session.cancel.add(rejectPromise);
    });
    const run = async () => {
      const scripts = session.installed
        ? ''
        : `${await this.loadScripts()}
  globalThis.${PAGE_TOOLS_GLOBAL}.recall(${JSON.stringify(session.names)});`;
      const call = args.map((arg) => JSON.stringify(arg)).join(', ');
      return guest.evaluateIsolated<Answer<Name>>(
        GUEST_WORLD_ID,
        `(() => {
  if (Date.now() > ${expiresAt}) throw new Error('Page inspection expired before execution');
  ${scripts}
  return globalThis.${PAGE_TOOLS_GLOBAL}.${tool}(${call});
})()`,
        { userGesture: true },
      );
    };
    try {
      const result = await pageInspectionWithTimeout(
        Promise.race([run(), interrupted]),
        timeoutMs,
        signal,
      );
      if (signal?.aborted || guest.isDestroyed()) throw createCancelledError();
      if (session.generation !== generation) throw createDocumentChangedError();
      session.installed = true;
      return result;
    } finally {
      session.cancel.delete(reject);
    }
  }

  async inspectMutation<Name extends 'select' | 'setValue' | 'paste'>(
    guest: GuestContents,
    tool: Name,
    request: Omit<Call<Name>[0], 'token'>,
    timeoutMs: number,
    signal?: AbortSignal,
  ): Promise<Answer<Name>> {
    const session = this.sessionOf(guest);
    const { generation } = session;
    const url = guest.url();
    const expiresAt = Date.now() + timeoutMs;
    const token = randomUUID();
    session.mutations.set(
      token,
      () =>
        !signal?.aborted &&
        this.isAvailable(guest) &&
        session.generation === generation &&
        guest.url() === url &&
        Date.now() <= expiresAt,
    );
    try {
      const args = [{ ...request, token }] as unknown as Call<Name>;
      return await this.inspect(guest, tool, args, timeoutMs, signal);
    } finally {
      session.mutations.delete(token);
    }
  }

  private loadScripts(): Promise<string> {
    const scripts = this.scripts ?? this.readScripts();
    this.scripts = scripts;
    // If reading the scripts fails, the next call tries again.
    scripts.catch(() => {
      this.scripts = undefined;
    });
    return scripts;
  }

  private sessionOf(guest: GuestContents): PageSession {
    const existing = this.sessions.get(guest);
    if (existing) return existing;
    const session: PageSession = {
      installed: false,
      generation: 0,
      revoked: guest.isDestroyed(),
      names: [],
      cancel: new Set(),
      mutations: new Map(),
    };
    this.sessions.set(guest, session);
    const subscriptions = new CleanUps();
    subscriptions.add(
      guest.on('navigation-started', ({ isMainFrame, isSameDocument }) => {
        if (isMainFrame && !isSameDocument) this.reset(session);
      }),
      guest.on('document-ready', () => this.reset(session)),
      guest.on('destroyed', () => {
        session.revoked = true;
        this.reset(session, createCancelledError(': guest was destroyed.'));
        session.mutations.clear();
        subscriptions.run();
      }),
    );
    return session;
  }

  private reset(session: PageSession, error: Error = createDocumentChangedError()): void {
    session.installed = false;
    session.generation++;
    for (const reject of Array.from(session.cancel)) reject(error);
  }
}
