import { randomUUID } from 'node:crypto';
import { CleanUps } from '../../../../../base/common/clean-ups';
import type { GuestContents } from '../../../../shell';
import { GUEST_WORLD, PAGE_TOOLS, type PageTools } from '../../contract/page-tools';
import { pageInspectionWithTimeout } from './action-time';
import { BrowserDocumentChangedError, BrowserOperationCancelledError } from './tool-errors';

const DEFAULT_MS = 3000;
const MOST_LOOKS = 5;

interface PageSession {
  /** The document has our scripts. */
  installed: boolean;
  /** Rises whenever the document becomes another one. */
  generation: number;
  revoked: boolean;
  /** What agents have read of in their last looks: the next document may be the same page. */
  names: string[];
  /** Ends the questions that wait for an answer. */
  cancel: Set<(error: Error) => void>;
  /** Calls that may change the page, by their tokens. */
  mutations: Map<string, () => boolean>;
}

type Call<Name extends keyof PageTools> = Parameters<PageTools[Name]>;
type Answer<Name extends keyof PageTools> = Awaited<ReturnType<PageTools[Name]>>;

const changed = () =>
  new BrowserDocumentChangedError('Browser inspection cancelled: document changed.');
const cancelled = (reason = '.') =>
  new BrowserOperationCancelledError(`Browser inspection cancelled${reason}`);

/** Asks pages through our own scripts in them. */
export class BrowserPageRuntime {
  private readonly sessions = new WeakMap<GuestContents, PageSession>();
  private scripts?: Promise<string>;

  /** The engine and the tools as the build has written them; large, and read with the first call. */
  constructor(private readonly readScripts: () => Promise<string>) {}

  revision = (guest: GuestContents): number => this.sessionOf(guest).generation;

  isAvailable = (guest: GuestContents): boolean =>
    !guest.isDestroyed() && !this.sessionOf(guest).revoked;

  keepNames(guest: GuestContents, names: string): void {
    const session = this.sessionOf(guest);
    session.names = [...session.names, names].slice(-MOST_LOOKS);
  }

  /** The guest has lost its tab. */
  cancelGuest(guest: GuestContents): void {
    if (guest.isDestroyed()) return;
    const session = this.sessionOf(guest);
    session.revoked = true;
    this.reset(session, cancelled(': guest was removed.'));
  }

  /** The page asks, while its script waits, whether the call may change it now. */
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
    if (signal?.aborted || !this.isAvailable(guest)) throw cancelled();
    const session = this.sessionOf(guest);
    const { generation } = session;
    const expiresAt = Date.now() + timeoutMs;
    let reject = (_error: Error) => {};
    const interrupted = new Promise<never>((_resolve, end) => {
      reject = end;
      session.cancel.add(end);
    });
    const ask = async () => {
      const scripts = session.installed
        ? ''
        : `${await this.loadScripts()}
  globalThis.${PAGE_TOOLS}.recall(${JSON.stringify(session.names)});`;
      const call = args.map((arg) => JSON.stringify(arg)).join(', ');
      return guest.evaluateIsolated<Answer<Name>>(
        GUEST_WORLD,
        `(() => {
  if (Date.now() > ${expiresAt}) throw new Error('Page inspection expired before execution');
  ${scripts}
  return globalThis.${PAGE_TOOLS}.${tool}(${call});
})()`,
        { userGesture: true },
      );
    };
    try {
      const answer = await pageInspectionWithTimeout(
        Promise.race([ask(), interrupted]),
        timeoutMs,
        signal,
      );
      if (signal?.aborted || guest.isDestroyed()) throw cancelled();
      if (session.generation !== generation) throw changed();
      session.installed = true;
      return answer;
    } finally {
      session.cancel.delete(reject);
    }
  }

  /** For tools that change the page: they ask for leave right before each change. */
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
    // A disk that fails once is asked again.
    scripts.catch(() => {
      this.scripts = undefined;
    });
    return scripts;
  }

  private sessionOf(guest: GuestContents): PageSession {
    const known = this.sessions.get(guest);
    if (known) return known;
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
        this.reset(session, cancelled(': guest was destroyed.'));
        session.mutations.clear();
        subscriptions.run();
      }),
    );
    return session;
  }

  private reset(session: PageSession, error: Error = changed()): void {
    session.installed = false;
    session.generation++;
    for (const reject of Array.from(session.cancel)) reject(error);
  }
}
