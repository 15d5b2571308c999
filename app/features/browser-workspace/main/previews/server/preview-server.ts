import { isDeepStrictEqual } from 'node:util';
import { createSignalWithTimeout } from '../../../../../../base/common/deadline';
import { KeyedQueue } from '../../../../../../base/common/keyed-queue';
import { getErrorMessage } from '../../../../../../base/common/message-of';
import type { CommandGuard } from '../../../../../../base/node/command-guard';
import type {
  PreviewListener,
  PreviewProcessManager,
} from '../../../../../../base/node/system/operating-system';
import { getPort, replacePort, sameLoopbackOrigin } from '../../../../../shared/loopback-url';
import {
  PREVIEW_CHAT_CONFLICT,
  PREVIEW_DETACHED,
  PREVIEW_ENDED_EARLY,
  PREVIEW_PORT_CONFLICT,
  PREVIEW_TIMEOUT,
  type PreviewConfig,
  type PreviewRuntimeRecord,
} from '../../../contract/previews';
import { createDefaultPreviewState } from '../read-saved-preview';
import { addPortVariableIfCommandUsesIt } from './port-variable';
import type { AttachedPreviewSession, AttachedPreviews } from './preview-attached-session';
import { checkWhetherProcessListensAtUrl } from './preview-listener-ownership';
import { LOG_TAIL_LIMIT, type PreviewLogs } from './preview-logs';
import { findPortForRestart, reconcilePreviewPort } from './preview-port-conflicts';
import { type PreviewExit, PreviewProcess } from './preview-process';
import { reportedPreviewUrl } from './preview-reported-url';
import {
  findReportedPortsInUse,
  type PrintedAddress,
  PrintedAddressReader,
} from './printed-address';
import { getReadinessTimeoutMs, waitForReady } from './wait-for-ready';

export interface PreviewServerDependencies {
  system: PreviewProcessManager;
  attached: AttachedPreviews;
  logs: PreviewLogs;
  /** Ends the servers if the application crashes or is killed. */
  guard: Pick<CommandGuard, 'begun' | 'ended' | 'environment'>;
  env: Readonly<Record<string, string>>;
  graceMs: number;
  /** Returns whether the server of another workspace uses the port. */
  isUsedByOtherWorkspace(server: PreviewServer, port: number): Promise<boolean>;
  onStateChanged(workspaceId: string, state: PreviewRuntimeRecord): void;
}

/**
 * An environment variable that is set if the server is started again after a failed attempt. The command then doesn't
 * install the packages a second time.
 */
export const SECOND_ATTEMPT_VARIABLE = 'VOSTREL_SECOND_TRY';

/**
 * The time that a start may take if the server has accepted a request but not answered it yet. Many servers build a page
 * when it is first requested, which takes a long time in large projects. An agent's tool call ends after 5 minutes, so
 * all steps of a start share this time.
 */
const SLOW_PAGE_TIMEOUT_MS = 180_000;

/** Tells agents, who receive the log, why the start takes so long. */
const SLOW_PAGE =
  'The app has accepted a request for its page, but not answered it yet. It may still be building the page, so Vostrel waits up to 3 minutes.';

const endedEarly = ({ code, startError }: PreviewExit): Error =>
  startError ?? new Error(`${PREVIEW_ENDED_EARLY}${code === null ? '.' : ` (exit ${code})`}`);

/**
 * Controls the development server of one workspace. Starts and stops are carried out one after another, so that at
 * most one server runs.
 */
export class PreviewServer {
  environment: Readonly<Record<string, string>> = {};
  private record = createDefaultPreviewState();
  private process: PreviewProcess | null = null;
  /** The environment that the running server was started with, to detect later changes. */
  private givenEnvironment = this.environment;
  /** The process that is being ended on purpose, so that its end isn't reported as a failure. */
  private ending: PreviewProcess | null = null;
  /** Whether another chat's preview uses a port that this preview needs for a second server, such as an API. */
  private lacksPort = false;
  private attached: AttachedPreviewSession | null = null;
  private said = new PrintedAddressReader(0);
  /**
   * The last address of the server. It is reused if possible, because the user's tab and the data that the page has
   * stored belong to this address.
   */
  private lastUrl: string | null = null;
  private controller = new AbortController();
  /** The value of `performance.now()` until which the current start may wait for a slow page. */
  private slowPageDeadline = 0;
  /**
   * A counter that increases with each request to stop the server. Such a request cancels all starts that were
   * requested before.
   */
  private generation = 0;
  private readonly turns = new KeyedQueue();

  constructor(
    private readonly workspaceId: string,
    private readonly tools: PreviewServerDependencies,
  ) {}

  get state(): PreviewRuntimeRecord {
    return this.record;
  }

  get ownsProcess(): boolean {
    return this.process !== null;
  }

  async ownsListeners(listeners: readonly PreviewListener[]): Promise<boolean> {
    const { pid } = this.process?.child ?? {};
    return pid !== undefined && this.tools.system.ownsListeners(pid, listeners);
  }

  /**
   * Starts the server and returns the resulting state, which contains the error if the server couldn't be started.
   */
  run(config: PreviewConfig): Promise<PreviewRuntimeRecord> {
    const isCurrent = this.createIsCurrentCheck();
    return this.next(() => this.runNow(config, isCurrent));
  }

  stop(): Promise<PreviewRuntimeRecord> {
    this.cancel();
    return this.next(() => this.stopNow());
  }

  restart(config: PreviewConfig): Promise<PreviewRuntimeRecord> {
    this.cancel();
    const isCurrent = this.createIsCurrentCheck();
    return this.next(async () => {
      await this.stopNow();
      return this.runNow(config, isCurrent);
    });
  }

  /** Checks whether a server that wasn't started by Vostrel still responds. */
  async status(config: PreviewConfig): Promise<PreviewRuntimeRecord> {
    const { attached } = this;
    if (!attached || this.record.phase !== 'running') return this.record;
    const isCurrent = this.createIsCurrentCheck();
    const isReady = await this.isAttachedReady(attached, config);
    if (isReady || !isCurrent() || this.attached !== attached) return this.record;
    this.attached = null;
    return this.commit({ phase: 'failed', lastError: PREVIEW_DETACHED });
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

  /** Returns a function that returns true until `cancel` is called. */
  private createIsCurrentCheck(): () => boolean {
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
    config: PreviewConfig,
  ): Promise<boolean> {
    return this.tools.attached
      .attachedPreviewReady(session, config, this.createSignal(getReadinessTimeoutMs(config)))
      .catch(() => false);
  }

  private createSignal = (timeoutMs: number): AbortSignal =>
    createSignalWithTimeout(this.controller.signal, timeoutMs);

  /**
   * Finds a matching server that is already running. If it is still building its page, waits for it, because a second
   * server would have to build the page, too.
   */
  private async findRunningServer(config: PreviewConfig): Promise<AttachedPreviewSession | null> {
    const timeoutMs = getReadinessTimeoutMs(config);
    const timer = setTimeout(this.reportSlowPage, timeoutMs);
    const signal = this.createSignal(Math.max(timeoutMs, this.getTimeForSlowPage()));
    const session = await this.tools.attached.findAttachedPreview(config, signal);
    clearTimeout(timer);
    return session;
  }

  private getTimeForSlowPage = (): number =>
    Math.max(0, Math.round(this.slowPageDeadline - performance.now()));

  private reportSlowPage = (): void => {
    this.log([SLOW_PAGE]);
    this.commit({ isBuildingPage: true });
  };

  private async runNow(
    config: PreviewConfig,
    isCurrent: () => boolean,
  ): Promise<PreviewRuntimeRecord> {
    const { expectedUrl } = config;
    this.slowPageDeadline = performance.now() + SLOW_PAGE_TIMEOUT_MS;
    if (!isCurrent()) {
      const { phase } = this.record;
      return this.commit({
        phase: phase === 'unconfigured' ? 'stopped' : phase,
        expectedUrl: this.record.expectedUrl ?? expectedUrl,
      });
    }
    if (await this.canReuseServer(config)) return this.record;
    if (!isCurrent()) return this.record;
    this.attached = null;
    if (this.process) await this.stopNow();
    // If the old server couldn't be stopped, no second one is started, because both would use the same port.
    if (this.process || !isCurrent()) return this.record;
    return this.start(config, isCurrent);
  }

  /** Returns whether the running server can be used for this configuration. */
  private async canReuseServer(config: PreviewConfig): Promise<boolean> {
    if (this.attached) return this.isAttachedReady(this.attached, config);
    if (!this.process || this.record.phase !== 'running' || this.lacksPort) return false;
    // A new server is needed if the user has entered other environment values since the current server was started.
    if (!isDeepStrictEqual(this.givenEnvironment, this.environment)) return false;
    try {
      const url = await this.whenReady(this.process, config, () => {
        return { url: this.said.url ?? this.record.expectedUrl };
      });
      if (url !== this.record.expectedUrl) this.commit({ expectedUrl: url });
      return true;
    } catch {
      return false;
    }
  }

  private async start(
    requestedConfig: PreviewConfig,
    isCurrent: () => boolean,
  ): Promise<PreviewRuntimeRecord> {
    this.controller = new AbortController();
    const lastUrl = this.lastUrl ?? this.record.expectedUrl;
    this.commit({
      phase: 'starting',
      expectedUrl: requestedConfig.expectedUrl,
      lastError: null,
      lastExitCode: null,
      isBuildingPage: false,
      logsTail: [],
    });
    const session = await this.findRunningServer(requestedConfig);
    if (!isCurrent()) return this.commit({ phase: 'stopped' });
    if (session) return this.attach(session);

    let config = requestedConfig;
    try {
      config = await reconcilePreviewPort(requestedConfig, lastUrl);
      if (!isCurrent()) return this.commit({ phase: 'stopped' });
      if (config.expectedUrl !== requestedConfig.expectedUrl)
        this.reportOtherPort(config.expectedUrl);
      const hasPort = this.environment.PORT !== undefined;
      const firstConfig = hasPort ? config : await addPortVariableIfCommandUsesIt(config);
      const url =
        (await this.open(firstConfig)) ??
        (await this.restartOnOtherPort(config, lastUrl, isCurrent));
      const lastError = this.lacksPort ? PREVIEW_CHAT_CONFLICT : null;
      if (isCurrent()) return this.commit({ phase: 'running', expectedUrl: url, lastError });
      return this.commit({ phase: 'stopped', expectedUrl: config.expectedUrl });
    } catch (error) {
      return this.fail(config, error, isCurrent);
    }
  }

  private reportOtherPort(expectedUrl: string): void {
    this.log([`Preview port occupied; using ${getPort(new URL(expectedUrl))}.`]);
    this.commit({ expectedUrl, lastExitCode: null });
  }

  /** Starts the server and returns the address of its page, or null if another program uses its port. */
  private async open(config: PreviewConfig, url: string | null = null): Promise<string | null> {
    const expectedUrl = new URL(config.expectedUrl);
    const announced = new PrintedAddressReader(getPort(expectedUrl), url);
    this.said = announced;
    const process = this.launch(config);
    try {
      return await this.whenReady(process, config, () => announced);
    } catch (error) {
      if (announced.isTaken || getErrorMessage(error) === PREVIEW_PORT_CONFLICT) return null;
      // Some servers don't print an error if their port is in use. If the server has ended without an error code, or
      // has printed its port as usual, check whether another process is listening on that port.
      const isSilent =
        process.child.exitCode === 0 || announced.ports.includes(getPort(expectedUrl));
      const { system } = this.tools;
      if (
        isSilent &&
        (await checkWhetherProcessListensAtUrl(system, expectedUrl, process.child.pid)).isPortTaken
      )
        return null;
      throw error;
    }
  }

  private async restartOnOtherPort(
    config: PreviewConfig,
    lastUrl: string | null,
    isCurrent: () => boolean,
  ): Promise<string> {
    const port = await findPortForRestart(config, lastUrl);
    if (port === null) throw new Error(PREVIEW_PORT_CONFLICT);
    this.controller.abort();
    await this.endProcess();
    if (!isCurrent()) throw new Error('Preview start cancelled.');
    this.controller = new AbortController();
    const url = replacePort(new URL(config.expectedUrl), port).href;
    this.reportOtherPort(url);
    const env = { ...config.env, PORT: String(port), [SECOND_ATTEMPT_VARIABLE]: 'true' };
    const pageUrl = await this.open({ ...config, env }, url);
    if (pageUrl === null) throw new Error(PREVIEW_PORT_CONFLICT);
    return pageUrl;
  }

  private attach(session: AttachedPreviewSession): PreviewRuntimeRecord {
    this.attached = session;
    const { pid } = session.listener;
    this.log([
      `Attached existing preview (PID ${pid}); Stop preview detaches without terminating it.`,
    ]);
    return this.commit({ phase: 'running', expectedUrl: session.url });
  }

  private launch(config: PreviewConfig): PreviewProcess {
    const { env, guard, logs } = this.tools;
    const process: PreviewProcess = new PreviewProcess(
      config,
      { ...env, ...this.environment, ...guard.environment },
      {
        longestSecret: () => logs.longestSecret(this.workspaceId),
        onLines: (lines) => {
          if (this.process !== process) return;
          this.log(lines);
          void this.checkPortConflicts(process, config, lines);
          this.updateMovedAddress(process, config, lines).catch(() => {});
        },
      },
    );
    this.process = process;
    this.lacksPort = false;
    this.givenEnvironment = this.environment;
    if (process.child.pid) guard.begun(process.child.pid);
    void process.ended.then((end) => this.handleExit(process, config, end));
    return process;
  }

  /**
   * Checks whether a port that the server couldn't use belongs to another chat's preview. If it does, the page may show
   * data from the other chat's API server.
   */
  private async checkPortConflicts(
    process: PreviewProcess,
    { expectedUrl }: PreviewConfig,
    lines: string[],
  ): Promise<void> {
    const ports = findReportedPortsInUse(lines).filter(
      (port) => port !== getPort(new URL(expectedUrl)),
    );
    const areOfOthers = await Promise.all(
      ports.map((port) => this.tools.isUsedByOtherWorkspace(this, port)),
    );
    if (this.process !== process || !areOfOthers.includes(true)) return;
    this.lacksPort = true;
    if (this.record.phase === 'running') this.commit({ lastError: PREVIEW_CHAT_CONFLICT });
  }

  /**
   * Updates the preview's address if its running server has moved to another port, as some do when their settings
   * change.
   */
  private async updateMovedAddress(
    process: PreviewProcess,
    config: PreviewConfig,
    lines: string[],
  ): Promise<void> {
    const { phase, expectedUrl } = this.record;
    const reported = phase === 'running' && reportedPreviewUrl(lines);
    if (!reported || !expectedUrl) return;
    const previousUrl = new URL(expectedUrl);
    if (sameLoopbackOrigin(new URL(reported), previousUrl)) return;
    const url = await this.whenReady(process, config, () => ({ url: reported })).catch(() => null);
    const wasGuess =
      this.said.url === null && !sameLoopbackOrigin(previousUrl, new URL(config.expectedUrl));
    const { ownUrl } = await checkWhetherProcessListensAtUrl(
      this.tools.system,
      previousUrl,
      process.child.pid,
    );
    if (!url || (ownUrl && !wasGuess)) return;
    if (this.process !== process || this.record.phase !== 'running') return;
    this.said.url = reported;
    this.commit({ expectedUrl: url });
  }

  /** Waits until the server's page is ready, and returns its address. Throws an error as soon as the server ends. */
  private whenReady(
    process: PreviewProcess,
    config: PreviewConfig,
    said: () => PrintedAddress,
  ): Promise<string> {
    const failure = process.ended.then((end) => Promise.reject(endedEarly(end)));
    const { signal } = this.controller;
    const { system } = this.tools;
    const ready = waitForReady(system, process.child, config, signal, said, {
      timeoutMs: this.getTimeForSlowPage(),
      onDetected: this.reportSlowPage,
    });
    return Promise.race([ready, failure]);
  }

  private async fail(
    { expectedUrl }: PreviewConfig,
    failure: unknown,
    isCurrent: () => boolean,
  ): Promise<PreviewRuntimeRecord> {
    const message = getErrorMessage(failure) || 'Preview failed to start.';
    const hadProcess = this.process !== null;
    this.controller.abort();
    try {
      await this.endProcess();
    } catch (error) {
      const lastError = `${message} ${getErrorMessage(error)}`;
      return this.commit({ phase: 'failed', expectedUrl, lastError });
    }
    if (!isCurrent()) return this.commit({ phase: 'stopped', expectedUrl, lastError: null });
    if (!hadProcess) this.log([message]);
    // Adds the reason for the timeout to the log, after the last output of the server.
    else if (message === PREVIEW_TIMEOUT) this.log([String((failure as Error).cause)]);
    const lastError = await this.getFailureReason(message, expectedUrl);
    return this.commit({ phase: 'failed', expectedUrl, lastError });
  }

  private async getFailureReason(message: string, expectedUrl: string): Promise<string> {
    if (!this.said.hasConflict && message !== PREVIEW_PORT_CONFLICT) return message;
    const isOfChat =
      this.lacksPort ||
      (await this.tools.isUsedByOtherWorkspace(this, getPort(new URL(expectedUrl))));
    return isOfChat ? PREVIEW_CHAT_CONFLICT : PREVIEW_PORT_CONFLICT;
  }

  /** Records the end of a server that wasn't stopped on purpose. */
  private handleExit(
    process: PreviewProcess,
    { expectedUrl }: PreviewConfig,
    { code, startError }: PreviewExit,
  ): void {
    if (this.process !== process || this.ending === process) return;
    if (startError) this.log([startError.message]);
    this.commit({ lastExitCode: code });
    if (this.record.phase !== 'running') return;
    const how = code === null ? '.' : ` with code ${code}`;
    this.commit({ phase: 'failed', expectedUrl, lastError: `Preview exited unexpectedly${how}` });
    void this.next(async () => {
      // Ends child processes that may still use the server's port.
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
      const lastError = getErrorMessage(error) || 'Preview process could not be terminated.';
      return this.commit({ phase: 'failed', lastError });
    }
    return this.commit({ phase: 'stopped', lastError: null });
  }

  /**
   * Ends the process and its child processes. If some of them are still running, throws an error and keeps
   * `this.process`, so that the next attempt can end them.
   */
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

  private log(allLines: string[]): void {
    const isStarting = this.record.phase === 'starting' && this.process !== null;
    // After the start, keeps only the latest lines, because some servers print a lot.
    const texts = isStarting
      ? allLines
      : allLines.filter((line) => line !== '').slice(-LOG_TAIL_LIMIT);
    // Reads the server's address before secrets are removed from the output, because the address may contain a secret.
    if (isStarting) this.said.readLines(texts);
    const lines = this.tools.logs.format(this.workspaceId, texts);
    if (lines.length === 0) return;
    this.commit({ logsTail: [...this.record.logsTail, ...lines].slice(-LOG_TAIL_LIMIT) });
  }
}
