export type LogSource = 'app' | 'main' | 'renderer' | 'sidecar';
export type LogStream = 'none' | 'stdout' | 'stderr';
export type LogLevel = 'debug' | 'info' | 'warn' | 'error';

/** Writes one log record, without making the caller wait for the disk. */
export type WriteLog = (
  source: LogSource,
  stream: LogStream,
  level: LogLevel,
  message: string,
) => unknown;

/** The maximum size of a record, including its header. */
export const MAX_RAW_RECORD_BYTES = 262_144;

export interface RawLogRecord {
  time: Date;
  launchId: string;
  number: number;
  source: LogSource;
  stream: LogStream;
  level: LogLevel;
  message: string;
}

/** Returns the beginning of a text that fits into the given number of bytes, without cutting a character in half. */
export function truncateUtf8(text: string, maxBytes: number): string {
  // Avoids measuring short texts: each UTF-16 code unit takes at most three bytes in UTF-8.
  if (text.length * 3 <= maxBytes || Buffer.byteLength(text) <= maxBytes) return text;
  const bytes = Buffer.from(text);
  let end = maxBytes;
  while (end > 0 && ((bytes[end] ?? 0) & 0xc0) === 0x80) end -= 1;
  return bytes.toString('utf8', 0, end);
}

/**
 * Formats a log record with its header. Indents further lines of the message, so that only the first line of a record
 * begins with "[".
 */
export function formatRawLogRecord(record: RawLogRecord): string {
  const { time, launchId, number, source, stream, level } = record;
  const header = `[${time.toISOString()}] [launch=${launchId}] [record=${number}] [source=${source}] [stream=${stream}] [level=${level}]`;
  const room = Math.max(0, MAX_RAW_RECORD_BYTES - header.length - 1);
  const message = truncateUtf8(record.message, room);
  const lines = message.includes('\n') ? message.replace(/\r?\n/g, '\n  ') : message;
  return `${header} ${lines}\n`;
}
