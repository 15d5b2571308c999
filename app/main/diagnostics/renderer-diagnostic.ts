/*
 * Validates an untyped report from the page and turns it into a kind, a level and a message. Long
 * tasks become one-line warnings, while errors and rejections become multi-line error records.
 * Every check that fails ends in null instead of an exception.
 */
import { isRecord } from '../../../base/common/is-record';
import {
  isBenignRendererDiagnosticMessage,
  type RendererDiagnosticEvent,
} from '../../shared/renderer-diagnostics';
import type { LogLevel } from './raw-log-record';

const LONGEST_TASK_MS = 120_000;

/**
 * NaN fails both comparisons and is rejected like a negative number. Fractions pass, which is why
 * the times are rounded later.
 */
const isNumberUpTo = (value: unknown, most: number): value is number =>
  typeof value === 'number' && value >= 0 && value <= most;
const isCount = (value: unknown): value is number => isNumberUpTo(value, Number.MAX_SAFE_INTEGER);
const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';

function formatLocation({ source, line, column }: Record<string, unknown>): string | null {
  if (!isText(source)) return null;
  return [source, ...[line, column].filter(isCount)].join(':');
}

/** Converts a report from the window's page to a log record. Returns null if the report is malformed or unimportant. */
export function formatRendererDiagnostic(payload: unknown): {
  kind: RendererDiagnosticEvent['kind'];
  level: LogLevel;
  message: string;
} | null {
  if (!isRecord(payload)) return null;
  const { kind, message, details, stack, durationMs, startTimeMs } = payload;
  if (kind === 'long-task') {
    if (!isNumberUpTo(durationMs, LONGEST_TASK_MS) || !isCount(startTimeMs)) return null;
    const times = `duration_ms=${Math.round(durationMs)} start_time_ms=${Math.round(startTimeMs)}`;
    return { kind, level: 'warn', message: `[renderer] Long task ${times}` };
  }
  if (kind !== 'window-error' && kind !== 'unhandled-rejection') return null;
  if (!isText(message) || isBenignRendererDiagnosticMessage(message)) return null;
  const location = formatLocation(payload);
  // Absent parts become null or false here, and the `isText` filter below removes them before
  // joining.
  const lines = [
    `[${kind}] ${message}`,
    location && `Location: ${location}`,
    typeof details === 'string' && `Details: ${details}`,
    isText(stack) && stack,
  ];
  return { kind, level: 'error', message: lines.filter(isText).join('\n') };
}
