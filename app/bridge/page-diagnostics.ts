import { rendererDiagnosticEvent } from '../shared/channels/diagnostics';
import {
  isBenignRendererDiagnosticMessage,
  type RendererDiagnosticEvent,
} from '../shared/renderer-diagnostics';
import { type BridgeEndpoint, sendMessage } from './endpoint';

const MIN_REPORTED_TASK_MS = 50;
const MIN_TIME_BETWEEN_REPORTS_MS = 5000;

/** Converts the rejection reason of a promise to text. Returns undefined for `undefined`. */
export function formatRendererDiagnosticValue(value: unknown): string | undefined {
  if (value instanceof Error) return value.stack || `${value.name}: ${value.message}`;
  if (typeof value === 'string') return value;
  try {
    return JSON.stringify(value);
  } catch {
    return String(value);
  }
}

/** Reports uncaught errors, unhandled rejections and long tasks of the page to the main process. */
export function reportPageErrorsAndLongTasks(mainProcess: BridgeEndpoint, page: Window): void {
  const report = (event: RendererDiagnosticEvent) =>
    sendMessage(mainProcess, rendererDiagnosticEvent, event);

  page.addEventListener('error', (event) => {
    if (isBenignRendererDiagnosticMessage(event.message ?? '')) {
      event.preventDefault();
      return;
    }
    const stack = event.error instanceof Error ? event.error.stack : undefined;
    report({
      kind: 'window-error',
      message: event.message || 'Unknown renderer error',
      ...(stack && { stack }),
      ...(event.filename && { source: event.filename }),
      ...(event.lineno && { line: event.lineno }),
      ...(event.colno && { column: event.colno }),
    });
  });

  page.addEventListener('unhandledrejection', ({ reason }) => {
    const error = reason instanceof Error ? reason : null;
    const details = formatRendererDiagnosticValue(reason);
    report({
      kind: 'unhandled-rejection',
      message: error ? error.message : 'Unhandled promise rejection',
      ...(error?.stack && { stack: error.stack }),
      ...(details !== undefined && { details }),
    });
  });

  if (PerformanceObserver?.supportedEntryTypes?.includes('longtask')) {
    const isWorthReporting = createRateLimiterForLongTaskReports();
    new PerformanceObserver((entries) => {
      for (const { duration, startTime } of entries.getEntries()) {
        if (isWorthReporting(duration, startTime)) {
          report({ kind: 'long-task', durationMs: duration, startTimeMs: startTime });
        }
      }
    }).observe({ type: 'longtask' });
  }
}

/**
 * Returns a function that decides whether a long task is reported. At most one is reported every five seconds, so that
 * a slow page doesn't fill the log.
 */
export function createRateLimiterForLongTaskReports(): (
  durationMs: number,
  startTimeMs: number,
) => boolean {
  let lastReportedMs = Number.NEGATIVE_INFINITY;
  return (durationMs, startTimeMs) => {
    if (durationMs < MIN_REPORTED_TASK_MS) return false;
    if (startTimeMs - lastReportedMs < MIN_TIME_BETWEEN_REPORTS_MS) return false;
    lastReportedMs = startTimeMs;
    return true;
  };
}
