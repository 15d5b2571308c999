import { join } from 'node:path';
import { CleanUps } from '../../../base/common/clean-ups';
import { type Environment, isDevelopmentRun } from '../../../base/common/setting-names';
import { rendererDiagnosticEvent } from '../../shared/channels/diagnostics';
import { isBenignRendererDiagnosticMessage } from '../../shared/renderer-diagnostics';
import type { ChannelRegistry, ShellWindow } from '../../shell';
import { redactUrl } from '../release-configuration';
import { formatConsoleArguments, formatValue } from './log-value';
import type { LogLevel, LogSource, LogStream, WriteLog } from './raw-log-record';
import { RawLogStore } from './raw-log-store';
import { formatRendererDiagnostic } from './renderer-diagnostic';

/** A destination that receives every log record, in addition to the local log files. */
export interface LogSink {
  capture: WriteLog;
  /** Writes pending records synchronously, because the process ends right after this call. */
  flushNow(): void;
}

const LEVEL_OF_METHOD = {
  log: 'info',
  info: 'info',
  warn: 'warn',
  error: 'error',
  debug: 'debug',
  trace: 'debug',
} as const satisfies Record<string, LogLevel>;
type ConsoleMethod = keyof typeof LEVEL_OF_METHOD;
const METHODS = Object.keys(LEVEL_OF_METHOD) as ConsoleMethod[];

/** Shortens a URL for the log, because its query can contain tokens, and a `data:` URL can contain a whole page. */
const shortenAddress = (url: string) => (url.startsWith('data:') ? 'data:' : redactUrl(url));

/** Returns the current call stack without this function and the console wrapper. */
const callStack = () => new Error().stack?.split('\n').slice(3).join('\n') ?? '';

export const shouldMirrorSidecarLogs = (env: Environment): boolean =>
  isDevelopmentRun(env) || env.VOSTREL_SIDECAR_VERBOSE === 'true';

/** Records the output of the main process, its window and the agent runtime, from the first line on. */
export class DiagnosticsHarness {
  readonly store: RawLogStore;
  private readonly bareConsole: Pick<Console, ConsoleMethod>;
  private readonly cleanUps = new CleanUps();
  private sink: LogSink | null = null;

  constructor(
    diagnosticsFolder: string,
    private readonly output: Pick<Console, ConsoleMethod> = console,
  ) {
    this.store = new RawLogStore({
      rootDir: join(diagnosticsFolder, 'raw'),
      // Must not use the console, because its output is written to the same log.
      onWriteFailure: () => process.stderr.write('[Diagnostics] raw_log_write_failed\n'),
    });
    const { log, info, warn, error, debug, trace } = output;
    this.bareConsole = { log, info, warn, error, debug, trace };
    for (const method of METHODS) this.captureConsole(method);
    this.observeProcess();
    this.writeEntry('app', 'none', 'info', 'Diagnostics harness initialized');
  }

  writeEntry = (source: LogSource, stream: LogStream, level: LogLevel, message: string): void => {
    this.store.write(source, stream, level, message);
    this.sink?.capture(source, stream, level, message);
  };

  setLogSink(sink: LogSink | null): void {
    this.sink = sink;
  }

  registerIpcHandlers(channels: ChannelRegistry): void {
    this.cleanUps.add(
      channels.listen(rendererDiagnosticEvent, (_sender, payload) => {
        const report = formatRendererDiagnostic(payload);
        if (report) this.writeEntry('renderer', 'none', report.level, report.message);
      }),
    );
  }

  attachWindow = ({ contents }: Pick<ShellWindow, 'contents'>): void => {
    const record = (level: LogLevel, message: string) =>
      this.writeEntry('renderer', 'none', level, message);
    contents.on('console-message', ({ level, text, line, source }) => {
      if (isBenignRendererDiagnosticMessage(text)) return;
      const name = level === 3 ? 'error' : level === 2 ? 'warn' : 'info';
      record(name, source ? `${text}\nLocation: ${redactUrl(source)}:${line}` : text);
    });
    contents.on('load-finished', () =>
      record('info', `did-finish-load ${shortenAddress(contents.url())}`),
    );
    contents.on('load-failed', ({ code, description, url, isMainFrame }) =>
      record(
        'error',
        `did-fail-load code=${code} mainFrame=${isMainFrame}\nDescription: ${description}\nURL: ${shortenAddress(url)}`,
      ),
    );
    contents.on('process-gone', (details) =>
      record('error', `render-process-gone ${formatValue(details)}`),
    );
    contents.on('unresponsive', () => record('warn', 'Renderer became unresponsive'));
  };

  captureSidecarLog = (stream: 'stdout' | 'stderr', level: LogLevel, message: string): void =>
    this.writeEntry('sidecar', stream, level, message);

  /** Prints a line of the agent runtime's output, without recording it a second time. */
  mirrorSidecarLogToConsole(level: LogLevel, message: string): void {
    const method = level === 'error' || level === 'warn' ? level : 'debug';
    this.bareConsole[method]('[vostrel-sidecar]', message);
  }

  async dispose(): Promise<void> {
    this.sink = null;
    await this.store.flush();
    this.cleanUps.run();
  }

  private captureConsole(method: ConsoleMethod): void {
    const original = this.bareConsole[method];
    const level = LEVEL_OF_METHOD[method];
    const captured = (...values: unknown[]) => {
      const message = formatConsoleArguments(values);
      const text = method === 'trace' ? `${message}\n${callStack()}` : message;
      this.writeEntry('main', 'none', level, text);
      original.apply(this.output, values);
    };
    this.output[method] = captured;
    this.cleanUps.add(() => {
      // Restores the original method, unless other code has replaced it in the meantime.
      if (this.output[method] === captured) this.output[method] = original;
    });
  }

  private observeProcess(): void {
    const record = (message: string) => this.writeEntry('main', 'none', 'error', message);
    const flushNow = () => {
      this.store.flushNow();
      this.sink?.flushNow();
    };
    const crash = (error: Error, origin: NodeJS.UncaughtExceptionOrigin) => {
      record(`uncaughtExceptionMonitor origin=${origin}\n${formatValue(error)}`);
      flushNow();
    };
    const rejection = (reason: unknown) => record(`unhandledRejection ${formatValue(reason)}`);
    process.on('uncaughtExceptionMonitor', crash);
    process.on('unhandledRejection', rejection);
    process.on('exit', flushNow);
    this.cleanUps.add(() => {
      process.off('uncaughtExceptionMonitor', crash);
      process.off('unhandledRejection', rejection);
      process.off('exit', flushNow);
    });
  }
}
