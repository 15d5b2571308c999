import { isDeepStrictEqual } from 'node:util';
import { KeyedQueue } from '../../../../../../base/common/keyed-queue';
import { messageOf } from '../../../../../../base/common/message-of';
import type { CommandGuard } from '../../../../../../base/node/command-guard';
import type {
  OperatingSystem,
  PreviewListener,
} from '../../../../../../base/node/system/operating-system';
import { portOf, replacePort, sameLoopbackOrigin } from '../../../../../shared/loopback-url';
import {
  PREVIEW_CHAT_CONFLICT,
  PREVIEW_ENDED_EARLY,
  PREVIEW_PORT_CONFLICT,
  PREVIEW_TIMEOUT,
  type PreviewConfig,
  type PreviewRuntimeRecord,
} from '../../../contract/previews';
import { createDefaultPreviewState } from '../saved-preview';
import { AnnouncedPlace, type SaidPlace, takenPorts } from './announced-place';
import { withPortVariable } from './port-variable';
import type { AttachedPreviewSession, AttachedPreviews } from './preview-attached-session';
import { findOwnPage } from './preview-listener-ownership';
import { LOG_TAIL_LIMIT, type PreviewLogs } from './preview-logs';
import { findPortForEnvironment, reconcilePreviewPort } from './preview-port-reconciliation';
import { type PreviewEnd, PreviewProcess } from './preview-process';
import { reportedPreviewUrl } from './preview-reported-url';
import { readinessTimeoutOf, waitForReady } from './wait-for-ready';

export interface PreviewServerTools {
  system: OperatingSystem;
  attached: AttachedPreviews;
  logs: PreviewLogs;
  /** Ends the servers of this application when it can't do so itself. */
  guard: Pick<CommandGuard, 'begun' | 'ended' | 'environment'>;
  env: Readonly<Record<string, string>>;
  graceMs: number;
  /** Whether the server of another workspace has the port. */
  isOfOther(server: PreviewServer, port: number): Promise<boolean>;
  onStateChanged(workspaceId: string, state: PreviewRuntimeRecord): void;
}

/** A variable of servers that are tried once more: what has to come before them is done. */
export const SECOND_TRY = 'VOSTREL_SECOND_TRY';

const endedEarly = ({ code, startError }: PreviewEnd): Error =>
  startError ?? new Error(`${PREVIEW_ENDED_EARLY}${code === null ? '.' : ` (exit ${code})`}`);

/** The dev server of one workspace: at most one, whoever wants it started or stopped. */
export class PreviewServer {
  environment: Readonly<Record<string, string>> = {};
  private record = createDefaultPreviewState();
  private process: PreviewProcess | null = null;
  /** What the process has of `environment`. */
  private givenEnvironment = this.environment;
  /** Its end is wanted, and no failure. */
  private ending: PreviewProcess | null = null;
  /** Another chat's preview has a port that the process needs beside that of its page. */
  private lacksPort = false;
  private attached: AttachedPreviewSession | null = null;
  private said = new AnnouncedPlace(0);
  /** Where it ran last. The user's tab and what his page has stored belong to that address. */
  private lastUrl: string | null = null;
  private controller = new AbortController();
  /** Rises with each wish to stop: what began before it counts no more. */
  private generation = 0;
  private readonly turns = new KeyedQueue();

  constructor(
    private readonly workspaceId: string,
    private readonly tools: PreviewServerTools,
  ) {}

  get state(): PreviewRuntimeRecord {
    return this.record;
  }

  get ownsProcess(): boolean {
    return this.process !== null;
  }

  async holds(listeners: readonly PreviewListener[]): Promise<boolean> {
    const { pid } = this.process?.child ?? {};
    return pid !== undefined && this.tools.system.ownsListeners(pid, listeners);
  }

  /** Answers what became of it; a server that fails to start is no failure of the call. */
  run(recipe: PreviewConfig): Promise<PreviewRuntimeRecord> {
    const isCurrent = this.fence();
    return this.next(() => this.runNow(recipe, isCurrent));
  }

  stop(): Promise<PreviewRuntimeRecord> {
    this.cancel();
    return this.next(() => this.stopNow());
  }

  restart(recipe: PreviewConfig): Promise<PreviewRuntimeRecord> {
    this.cancel();
    const isCurrent = this.fence();
    return this.next(async () => {
      await this.stopNow();
      return this.runNow(recipe, isCurrent);
    });
  }

  /** Looks whether a server that somebody else has started still answers. */
  async status(recipe: PreviewConfig): Promise<PreviewRuntimeRecord> {
    const { attached } = this;
    if (!attached || this.record.phase !== 'running') return this.record;
    const isCurrent = this.fence();
    const isReady = await this.isAttachedReady(attached, recipe);
    if (isReady || !isCurrent() || this.attached !== attached) return this.record;
    this.attached = null;
    return this.commit({ phase: 'failed', lastError: 'Attached preview is no longer ready.' });
  }

  setState(state: PreviewRuntimeRecord): PreviewRuntimeRecord {
    const logsTail = this.tools.logs.format(this.workspaceId, state.logsTail);
    this.record = { ...state, logsTail };
    this.tools.onStateChanged(this.workspaceId, this.record);
    return this.record;
  }

  private next<Result>(step: () => Promise<Result>): Promise<Result> {
    return this.turns.run('', step);
  }

  /** Tells after each wait whether the start still counts. */
  private fence(): () => boolean {
    const noted = this.generation;
    return () => this.generation === noted;
  }

  private cancel(): void {
    this.generation += 1;
    this.controller.abort();
  }

  private commit(change: Partial<PreviewRuntimeRecord>): PreviewRuntimeRecord {
    this.record = { ...this.record, ...change, updatedAt: new Date().toISOString() };
    if (this.record.phase === 'running') this.lastUrl = this.record.expectedUrl;
    this.tools.onStateChanged(this.workspaceId, this.record);
    return this.record;
  }

  private isAttachedReady(
    session: AttachedPreviewSession,
    recipe: PreviewConfig,
  ): Promise<boolean> {
    return this.tools.attached
      .attachedPreviewReady(session, recipe, this.signalFor(recipe))
      .catch(() => false);
  }

  private signalFor = (recipe: PreviewConfig): AbortSignal =>
    AbortSignal.any([this.controller.signal, AbortSignal.timeout(readinessTimeoutOf(recipe))]);

  private async runNow(
    recipe: PreviewConfig,
    isCurrent: () => boolean,
  ): Promise<PreviewRuntimeRecord> {
    const { expectedUrl } = recipe;
    if (!isCurrent()) {
      const { phase } = this.record;
      return this.commit({
        phase: phase === 'unconfigured' ? 'stopped' : phase,
        expectedUrl: this.record.expectedUrl ?? expectedUrl,
      });
    }
    if (await this.isStillGood(recipe)) return this.record;
    if (!isCurrent()) return this.record;
    this.attached = null;
    if (this.process) await this.stopNow();
    // It could not be ended, and another one would only get in its way.
    if (this.process || !isCurrent()) return this.record;
    return this.start(recipe, isCurrent);
  }

  /** Whether what runs already will do. */
  private async isStillGood(recipe: PreviewConfig): Promise<boolean> {
    if (this.attached) return this.isAttachedReady(this.attached, recipe);
    if (!this.process || this.record.phase !== 'running' || this.lacksPort) return false;
    // The user has typed another value since.
    if (!isDeepStrictEqual(this.givenEnvironment, this.environment)) return false;
    try {
      const url = await this.whenReady(this.process, recipe, () => {
        return { url: this.said.url ?? this.record.expectedUrl };
      });
      if (url !== this.record.expectedUrl) this.commit({ expectedUrl: url });
      return true;
    } catch {
      return false;
    }
  }

  private async start(
    wanted: PreviewConfig,
    isCurrent: () => boolean,
  ): Promise<PreviewRuntimeRecord> {
    this.controller = new AbortController();
    const last = this.lastUrl ?? this.record.expectedUrl;
    this.commit({
      phase: 'starting',
      expectedUrl: wanted.expectedUrl,
      lastError: null,
      lastExitCode: null,
      logsTail: [],
    });
    const session = await this.tools.attached.findAttachedPreview(wanted, this.signalFor(wanted));
    if (!isCurrent()) return this.commit({ phase: 'stopped' });
    if (session) return this.attach(session);

    let recipe = wanted;
    try {
      recipe = await reconcilePreviewPort(wanted, last);
      if (!isCurrent()) return this.commit({ phase: 'stopped' });
      if (recipe.expectedUrl !== wanted.expectedUrl) this.noteOtherPort(recipe.expectedUrl);
      const hasPort = this.environment.PORT !== undefined;
      const first = hasPort ? recipe : await withPortVariable(recipe);
      const url = (await this.open(first)) ?? (await this.openElsewhere(recipe, last, isCurrent));
      const lastError = this.lacksPort ? PREVIEW_CHAT_CONFLICT : null;
      if (isCurrent()) return this.commit({ phase: 'running', expectedUrl: url, lastError });
      return this.commit({ phase: 'stopped', expectedUrl: recipe.expectedUrl });
    } catch (error) {
      return this.fail(recipe, error, isCurrent);
    }
  }

  private noteOtherPort(expectedUrl: string): void {
    this.log([`Preview port occupied; using ${portOf(new URL(expectedUrl))}.`]);
    this.commit({ expectedUrl, lastExitCode: null });
  }

  /** Null where somebody else has the port on which the page was to be. */
  private async open(recipe: PreviewConfig, url: string | null = null): Promise<string | null> {
    const wanted = new URL(recipe.expectedUrl);
    const said = new AnnouncedPlace(portOf(wanted), url);
    this.said = said;
    const process = this.launch(recipe);
    try {
      return await this.whenReady(process, recipe, () => said);
    } catch (error) {
      if (said.isTaken || messageOf(error) === PREVIEW_PORT_CONFLICT) return null;
      // Some frameworks tell only the app that it can't listen, and it ends as if all were well.
      const isSilent = process.child.exitCode === 0 || said.ports.includes(portOf(wanted));
      const { system } = this.tools;
      if (isSilent && (await findOwnPage(system, wanted, process.child.pid)).isTaken) return null;
      throw error;
    }
  }

  /**
   * Many apps read their port from PORT. Most get it only now: beside a page that goes to the next port by
   * itself, an API would take it and be shown in place of the page.
   */
  private async openElsewhere(
    recipe: PreviewConfig,
    last: string | null,
    isCurrent: () => boolean,
  ): Promise<string> {
    const port = await findPortForEnvironment(recipe, last);
    if (port === null) throw new Error(PREVIEW_PORT_CONFLICT);
    this.controller.abort();
    await this.endProcess();
    if (!isCurrent()) throw new Error('Preview start cancelled.');
    this.controller = new AbortController();
    const url = replacePort(new URL(recipe.expectedUrl), port).href;
    this.noteOtherPort(url);
    const env = { ...recipe.env, PORT: String(port), [SECOND_TRY]: 'true' };
    const found = await this.open({ ...recipe, env }, url);
    if (found === null) throw new Error(PREVIEW_PORT_CONFLICT);
    return found;
  }

  private attach(session: AttachedPreviewSession): PreviewRuntimeRecord {
    this.attached = session;
    const { pid } = session.listener;
    this.log([
      `Attached existing preview (PID ${pid}); Stop preview detaches without terminating it.`,
    ]);
    return this.commit({ phase: 'running', expectedUrl: session.url });
  }

  private launch(recipe: PreviewConfig): PreviewProcess {
    const { env, guard, logs } = this.tools;
    const process: PreviewProcess = new PreviewProcess(
      recipe,
      { ...env, ...this.environment, ...guard.environment },
      {
        longestSecret: () => logs.longestSecret(this.workspaceId),
        onLines: (lines) => {
          if (this.process !== process) return;
          this.log(lines);
          void this.noteTakenPorts(process, recipe, lines);
          this.followMove(process, recipe, lines).catch(() => {});
        },
      },
    );
    this.process = process;
    this.lacksPort = false;
    this.givenEnvironment = this.environment;
    if (process.child.pid) guard.begun(process.child.pid);
    void process.ended.then((end) => this.noteEnd(process, recipe, end));
    return process;
  }

  /** With the port of its API in other hands, a page shows the data of another chat. */
  private async noteTakenPorts(
    process: PreviewProcess,
    { expectedUrl }: PreviewConfig,
    lines: string[],
  ): Promise<void> {
    // Without its own port a page goes elsewhere, or the start fails.
    const ports = takenPorts(lines).filter((port) => port !== portOf(new URL(expectedUrl)));
    const areOfOthers = await Promise.all(ports.map((port) => this.tools.isOfOther(this, port)));
    if (this.process !== process || !areOfOthers.includes(true)) return;
    this.lacksPort = true;
    if (this.record.phase === 'running') this.commit({ lastError: PREVIEW_CHAT_CONFLICT });
  }

  /** Some servers begin anew by themselves when their settings change, and then on another port. */
  private async followMove(
    process: PreviewProcess,
    recipe: PreviewConfig,
    lines: string[],
  ): Promise<void> {
    const { phase, expectedUrl } = this.record;
    const reported = phase === 'running' && reportedPreviewUrl(lines);
    if (!reported || !expectedUrl) return;
    const last = new URL(expectedUrl);
    if (sameLoopbackOrigin(new URL(reported), last)) return;
    const url = await this.whenReady(process, recipe, () => ({ url: reported })).catch(() => null);
    // What was taken for the page was beside it, and there first.
    const wasGuess =
      this.said.url === null && !sameLoopbackOrigin(last, new URL(recipe.expectedUrl));
    // Another server beside the first one says where it is in the same words.
    const { own } = await findOwnPage(this.tools.system, last, process.child.pid);
    if (!url || (own && !wasGuess)) return;
    if (this.process !== process || this.record.phase !== 'running') return;
    this.said.url = reported;
    this.commit({ expectedUrl: url });
  }

  /** Fails as soon as the server has ended, and then with what it ended by. */
  private whenReady(
    process: PreviewProcess,
    recipe: PreviewConfig,
    said: () => SaidPlace,
  ): Promise<string> {
    const failure = process.ended.then((end) => Promise.reject(endedEarly(end)));
    const { signal } = this.controller;
    const { system } = this.tools;
    const ready = waitForReady(system, process.child, recipe, signal, said);
    return Promise.race([ready, failure]);
  }

  private async fail(
    { expectedUrl }: PreviewConfig,
    failure: unknown,
    isCurrent: () => boolean,
  ): Promise<PreviewRuntimeRecord> {
    const message = messageOf(failure) || 'Preview failed to start.';
    const hadProcess = this.process !== null;
    this.controller.abort();
    try {
      await this.endProcess();
    } catch (error) {
      const lastError = `${message} ${messageOf(error)}`;
      return this.commit({ phase: 'failed', expectedUrl, lastError });
    }
    if (!isCurrent()) return this.commit({ phase: 'stopped', expectedUrl, lastError: null });
    if (!hadProcess) this.log([message]);
    // After all that the server has said on its way out.
    else if (message === PREVIEW_TIMEOUT) this.log([String((failure as Error).cause)]);
    const lastError = await this.reasonOf(message, expectedUrl);
    return this.commit({ phase: 'failed', expectedUrl, lastError });
  }

  private async reasonOf(message: string, expectedUrl: string): Promise<string> {
    if (!this.said.hasConflict && message !== PREVIEW_PORT_CONFLICT) return message;
    const isOfChat =
      this.lacksPort || (await this.tools.isOfOther(this, portOf(new URL(expectedUrl))));
    return isOfChat ? PREVIEW_CHAT_CONFLICT : PREVIEW_PORT_CONFLICT;
  }

  /** A server that nobody stopped has ended. */
  private noteEnd(
    process: PreviewProcess,
    { expectedUrl }: PreviewConfig,
    { code, startError }: PreviewEnd,
  ): void {
    if (this.process !== process || this.ending === process) return;
    if (startError) this.log([startError.message]);
    this.commit({ lastExitCode: code });
    if (this.record.phase !== 'running') return;
    const how = code === null ? '.' : ` with code ${code}`;
    this.commit({ phase: 'failed', expectedUrl, lastError: `Preview exited unexpectedly${how}` });
    void this.next(async () => {
      // Its own helpers may go on, and keep its port. A start that is before this one in line ends them.
      if (this.process === process) await this.endProcess();
    }).catch(() => {});
  }

  private async stopNow(): Promise<PreviewRuntimeRecord> {
    if (this.attached) {
      this.attached = null;
      this.log(['Detached external preview; its process was left running.']);
    }
    const { phase } = this.record;
    if (!this.process) {
      const lastError = phase === 'failed' ? this.record.lastError : null;
      return this.commit({ phase: phase === 'unconfigured' ? phase : 'stopped', lastError });
    }
    this.controller.abort();
    try {
      await this.endProcess();
    } catch (error) {
      const lastError = messageOf(error) || 'Preview process could not be terminated.';
      return this.commit({ phase: 'failed', lastError });
    }
    return this.commit({ phase: 'stopped', lastError: null });
  }

  /** Fails while any of it goes on; the next try then finds it still here. */
  private async endProcess(): Promise<void> {
    const { process } = this;
    if (!process) return;
    this.ending = process;
    const { system, graceMs, guard } = this.tools;
    await system.terminatePreviewProcessTree(process.child, graceMs);
    process.flush();
    this.process = null;
    if (process.child.pid) guard.ended(process.child.pid);
  }

  private log(raw: string[]): void {
    const isStarting = this.record.phase === 'starting' && this.process !== null;
    // Of a running server only the newest lines are wanted, and some print a lot.
    const texts = isStarting ? raw : raw.filter((line) => line !== '').slice(-LOG_TAIL_LIMIT);
    // A secret may be a part of the address, such as the name of a database's host.
    if (isStarting) this.said.hear(texts);
    const lines = this.tools.logs.format(this.workspaceId, texts);
    if (lines.length === 0) return;
    this.commit({ logsTail: [...this.record.logsTail, ...lines].slice(-LOG_TAIL_LIMIT) });
  }
}
